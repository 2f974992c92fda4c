// What do streams on volumes cost compared with stdio, compressed streams compared with the xz and gzip
// programs, and copies compared with cp?
#include "AaConfigTag.h"
#include "AaFile.h"
#include "AaFileCopy.h"
#include "AaFileGz.h"
#include "AaFileXz.h"
#include "AaMem.h"
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <thread>
#include <sys/resource.h>
#include <unistd.h>
#include <vector>

// Processor time of this process and its ended children, without other processes of the machine.
static double processorTime()
{
    double sum = 0;
    // RUSAGE_CHILDREN counts a child only once it has ended and been waited for. system() waits
    // for its shell, so the programs started below are included when it returns.
    for (int who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
        rusage usage;
        getrusage(who, &usage);
        for (const timeval& time : {usage.ru_utime, usage.ru_stime})
            sum += double(time.tv_sec) + 1e-6 * double(time.tv_usec);
    }
    return sum;
}

// Unlike the function of this name in Measure.h, it counts processor time and not elapsed time.
// Sleeping or waiting for a device adds nothing, while work in other threads of this process does.
template <class F>
static double seconds(F&& f)
{
    const double start = processorTime();
    f();
    return processorTime() - start;
}

// Runs both several times, in turn, and keeps the best round of each.
template <class Own, class Other>
static void compare(const std::string& what, double unit, const char* unitName, int rounds, Own&& own,
                    Other&& other)
{
    // Larger than any real round, so the first round replaces both.
    double best[] = {1e9, 1e9};
    for (int i = 0; i < rounds; ++i) {
        best[0] = std::min(best[0], seconds(own));
        best[1] = std::min(best[1], seconds(other));
    }
    // unit is the number of seconds that one printed unit stands for, summed over the calls of a
    // round. The percentage is negative if the own side is cheaper: 8 beside 10 gives -20 %.
    printf("%-32s %9.1f %-5s beside %9.1f, %+5.1f %%\n", what.c_str(), best[0] / unit, unitName,
           best[1] / unit, (best[0] / best[1] - 1) * 100);
}

// Each size is written before it is read, and both start at offset 0 with the same number of
// calls. So the reads find all their bytes and do not run into the end of the file.
static void streams(const std::string& folder)
{
    SAaFileStream* stream = AaFileOpen("/ram/own", "w+");
    FILE* file = fopen((folder + "other").c_str(), "wb+");
    std::vector<char> data(65536, 'x');
    for (size_t size : {1, 16, 100, 1000, 4096, 65536}) {
        // At most a million calls, and at most 64 MiB in a round: 16 bytes give 1,000,000 calls,
        // 100 bytes 671,088 and 65,536 bytes 1,024.
        const size_t calls = std::min<size_t>(1000000, (64u << 20) / size);
        const double unit = 1e-9 * double(calls);
        compare(
            "write " + std::to_string(size) + " bytes", unit, "ns", 9,
            [&] {
                // Going back to the start makes each round overwrite the same range instead of
                // growing the file.
                AaFileSeek(stream, 0, AAFILE_SEEK_SET);
                for (size_t i = 0; i < calls; ++i)
                    AaFileWrite(data.data(), 1, size, stream);
            },
            [&] {
                // The seek also does what stdio demands of a stream opened for both directions: a
                // change between writing and reading needs a positioning call.
                fseek(file, 0, SEEK_SET);
                for (size_t i = 0; i < calls; ++i)
                    fwrite(data.data(), 1, size, file);
            });
        compare(
            "read " + std::to_string(size) + " bytes", unit, "ns", 9,
            [&] {
                AaFileSeek(stream, 0, AAFILE_SEEK_SET);
                for (size_t i = 0; i < calls; ++i)
                    AaFileRead(data.data(), 1, size, stream);
            },
            [&] {
                fseek(file, 0, SEEK_SET);
                // The negation counts as a use of the result; a plain cast to void does not
                // silence GCC's warning about an ignored result.
                for (size_t i = 0; i < calls; ++i)
                    (void)!fread(data.data(), 1, size, file);
            });
    }
    AaFileClose(stream);
    fclose(file);
    // A round has ten cycles, so a unit of 1e-5 s gives microseconds for one cycle: 0.0002 s are
    // printed as 20.
    compare(
        "open, write 100 bytes, close", 1e-5, "us", 9,
        [&] {
            for (int i = 0; i < 10; ++i) {
                SAaFileStream* small = AaFileOpen("/ram/small", "w");
                AaFileWrite(data.data(), 1, 100, small);
                AaFileClose(small);
            }
        },
        [&] {
            for (int i = 0; i < 10; ++i) {
                FILE* small = fopen((folder + "small").c_str(), "wb");
                fwrite(data.data(), 1, 100, small);
                // fsync knows only what the kernel has, so stdio's buffer must be handed over
                // first.
                fflush(small);
                fsync(fileno(small));
                fclose(small);
            }
        });
}

// Leaves its result in /ram/own, which decompress reads, so it has to run first for the same
// format. The program writes to another file and does not disturb that.
template <class Open, class Write, class Close>
static void compress(const std::string& folder, const std::string& program, int level,
                     const std::string& data, Open open, Write write, Close close)
{
    const std::string command =
        program + " -" + std::to_string(level) + " -c " + folder + "data > " + folder + "other";
    compare(
        program + " -" + std::to_string(level) + ", compress", 1e-3, "ms", 3,
        [&] {
            auto* stream = open("/ram/own", "w");
            // The last piece is shorter unless the size is a multiple of 65,536.
            for (size_t at = 0; at < data.size(); at += 65536)
                write(data.data() + at, u32(std::min<size_t>(65536, data.size() - at)), stream);
            close(stream);
        },
        [&] { (void)!system(command.c_str()); });
}

template <class Open, class Read, class Close>
static void decompress(const std::string& folder, const std::string& program, Open open, Read read,
                       Close close)
{
    // The program reads the file that the own writer made, so both sides unpack identical input.
    const std::string command = program + " -dc < " + folder + "own > /dev/null";
    compare(
        program + ", decompress", 1e-3, "ms", 5,
        [&] {
            std::vector<char> buffer(65536);
            auto* stream = open("/ram/own", "r");
            // A result of 0 ends the loop.
            while (read(buffer.data(), u32(buffer.size()), stream))
                ;
            close(stream);
        },
        [&] { (void)!system(command.c_str()); });
}

static void copies(const std::string& folder)
{
    // The temporary stream is destroyed at the end of the statement, which flushes and closes the
    // file before it is copied.
    std::ofstream(folder + "big") << std::string(64u << 20, 'x');
    std::filesystem::create_directory(folder + "tree");
    for (int i = 0; i < 2000; ++i)
        std::ofstream(folder + "tree/" + std::to_string(i)) << std::string(4096, 'x');
    // The cd lets the commands use short names, whatever the working directory of this process is.
    auto run = [&](const char* command) { (void)!system(("cd " + folder + "; " + command).c_str()); };
    compare(
        "copy 64 MiB", 1e-3, "ms", 5, [] { AaFileCopy("/ram/big", "/ram/own"); },
        [&] { run("cp big other"); });
    // With -T, othertree itself is the target. Without it, cp would put a new folder inside
    // othertree from the second round on, as it exists by then.
    compare(
        "copy 2000 files of 4 KiB", 1e-3, "ms", 5, [] { AaFileCopyDir("/ram/tree", "/ram/owntree"); },
        [&] { run("cp -rT tree othertree"); });
}

// Returns the bytes of this program, followed by log lines.
static std::string sample()
{
    std::ifstream self("/proc/self/exe", std::ios::binary);
    std::string data(std::istreambuf_iterator<char>(self), {});
    // The lines share most of their text but differ in two numbers: i = 1 gives 7919 and 56132.
    // They fill the sample up to 4 MiB; a program that is already larger gets none.
    for (u32 i = 0; data.size() < 4u << 20; ++i)
        data += "<2026-12-26T08:30:42." + std::to_string(i * 7919u % 1000000) + "Z> INF/QOX/AaFile, line " +
                std::to_string(i * 2654435761u % 100003) + " of many\r\n";
    return data;
}

int main()
{
    setvbuf(stdout, nullptr, _IOLBF, 0);
    const std::string folder = "/dev/shm/qox-bench-" + std::to_string(getpid()) + "/";
    std::filesystem::create_directory(folder);
    // Must be set before the memory is initialized. The name contains the process number, by which
    // the end of main finds the objects to remove from /dev/shm.
    setenv("QOX_CE_NAME", ("bench" + std::to_string(getpid())).c_str(), 1);
    AaMemEeInit();
    // Set before the file startup. From here on the benchmark counts on /ram and this folder being
    // the same place: files are made under one name and opened under the other.
    AaConfigTagSetString("sys.fs.temp.path", folder.c_str());
    AaFileCeStartup();
    AaFileEeStartup();
    std::thread([] { pause(); }).detach(); // makes stdio lock its streams, as in an application

    streams(folder);
    copies(folder);
    const std::string data = sample();
    std::ofstream(folder + "data", std::ios::binary) << data;
    // Both steps belong in the loop, because each level overwrites /ram/own.
    for (int level : {0, 6}) {
        compress(
            folder, "xz", level, data,
            [=](const char* path, const char* mode) {
                return AaFileXzOpenExt(path, mode, 65536, u32(level));
            },
            AaFileXzWrite, AaFileXzClose);
        decompress(folder, "xz", AaFileXzOpen, AaFileXzRead, AaFileXzClose);
    }
    compress(folder, "gzip", 6, data, AaFileGzOpen, AaFileGzWrite, AaFileGzClose);
    decompress(folder, "gzip", AaFileGzOpen, AaFileGzRead, AaFileGzClose);
    // -k keeps the input for the second round and the own side; -f overwrites the data.xz of the
    // round before.
    compare(
        "xz -6, whole file", 1e-3, "ms", 2, [] { AaFileXzCompress("/ram/data", "/ram/own"); },
        [&] { (void)!system(("xz -6 -kf " + folder + "data").c_str()); });

    std::filesystem::remove_all(folder);
    AaFileEeShutdown();
    for (const auto& entry : std::filesystem::directory_iterator("/dev/shm"))
        if (entry.path().string().ends_with("-bench" + std::to_string(getpid())))
            std::filesystem::remove(entry.path());
}
