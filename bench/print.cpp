// What does a print cost its thread? Beside it, in the same run: a line of the same text through spdlog's
// synchronous file logger.
//
// The prints go into a log domain as an application's do. It is large enough to keep them all.
#define FMT_HEADER_ONLY
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaFile.h"
#include "AaMem.h"
#include "AaSysLog.h"
#include <algorithm>
#include <barrier>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <spdlog/sinks/basic_file_sink.h>
#include <spdlog/spdlog.h>
#include <thread>
#include <unistd.h>
#include <vector>

using Clock = std::chrono::steady_clock;

// Per print, in rounds that all threads begin together: the best tenth of the rounds, because other work on
// the machine disturbs some of them.
static double nanoseconds(int threads, int count, const std::function<void(int)>& work)
{
    constexpr int perRound = 500;
    const auto all = size_t(threads);
    std::barrier together(threads);
    std::vector<Clock::time_point> begin(all), end(all);
    std::vector<double> rounds;
    auto print = [&](size_t thread) {
        for (int round = 0; round < count / perRound; ++round) {
            together.arrive_and_wait();
            begin[thread] = Clock::now();
            for (int i = 0; i < perRound; ++i)
                work(i);
            end[thread] = Clock::now();
            together.arrive_and_wait();
            if (thread == 0)
                rounds.push_back(
                    std::chrono::duration<double, std::nano>(std::ranges::max(end) - std::ranges::min(begin))
                        .count() /
                    perRound);
        }
    };
    {
        std::vector<std::jthread> running;
        for (size_t thread = 0; thread < all; ++thread)
            running.emplace_back(print, thread);
    }
    std::ranges::sort(rounds);
    return rounds[rounds.size() / 10];
}

int main()
{
    std::string folder = std::filesystem::path("/dev/shm") / ("qox-bench-" + std::to_string(getpid()));
    std::filesystem::create_directories(folder);
    std::string ceName = "-b" + std::to_string(getpid());
    setenv("QOX_CE_NAME", ceName.c_str() + 1, 1);
    setenv("QOX_EARLY_LOGFILE", "/dev/null", 1);
    setenv("QOX_SHUTDOWN_LOGFILE", "/dev/null", 1);
    static u32 values[4];
    static const char* names[] = {"Nothing", "Feature", "Other", nullptr};
    AaMemCeInit();
    AaMemEeInit();
    AaConfigTagSetString("sys.fs.rpram.path", (folder + "/").c_str());
    AaFileCeStartup();
    AaFileEeStartup();
    AaConfigTagSetU32("qox.service.aasyslog.runtimelogsize", 0x8000000);
    AaConfigRadSetMaxDomainCount(105);
    AaConfigRadSetDomain(0x23, "EXTLOG", values, 4, names);
    AaSysLogInitCe();
    AaSysLogInitEe();

    const char* name = "the cooling unit of the second cabinet";
    auto print = [=](int i) {
        AaSysLogPrintE(EAaSysLogSeverityLevel_Err, 0x230001, "alarm %d raised again by %s, 3 lines", i, name);
    };
    auto off = [=](int i) {
        AaSysLogPrintE(EAaSysLogSeverityLevel_Dbg, 0x230001, "alarm %d raised by %s", i, name);
    };

    auto logger = spdlog::basic_logger_mt("file", folder + "/spdlog.log");
    auto line = [&](int i) {
        logger->error("EXTLOG/Feature, alarm {} raised again by {}, 3 lines", i, name);
    };

    std::printf("%-34s %8s %8s\n", "ns per print", "libQOX", "spdlog");
    for (int threads : {1, 4})
        std::printf("stored, %d thread%s                 %8.0f %8.0f\n", threads, threads > 1 ? "s" : " ",
                    nanoseconds(threads, 150000, print), nanoseconds(threads, 150000, line));
    logger->set_level(spdlog::level::info);
    std::printf("debug, switched off               %9.1f %8.1f\n", nanoseconds(1, 10000000, off),
                nanoseconds(1, 10000000, [&](int i) { logger->debug("alarm {} raised by {}", i, name); }));
    AaSysLogUninitEe();
    std::filesystem::remove_all(folder);
    for (auto& entry : std::filesystem::directory_iterator("/dev/shm"))
        if (entry.path().filename().string().ends_with(ceName))
            std::filesystem::remove(entry.path());
    std::filesystem::remove("/dev/shm/none");
}
