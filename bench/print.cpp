// What does a print cost its thread? Beside it, in the same run: a line of the same text through spdlog's
// synchronous file logger.
//
// The prints go into a log domain as an application's do; a thread takes them out again as the consumer does.
#define FMT_HEADER_ONLY
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaFile.h"
#include "AaMem.h"
#include "AaSysLog.h"
#include <atomic>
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

static double nanoseconds(int threads, int count, const std::function<void(int)>& work)
{
    std::atomic<int> ready{0};
    std::vector<std::thread> all;
    std::vector<double> times(static_cast<size_t>(threads));
    for (int t = 0; t < threads; ++t)
        all.emplace_back([&, t] {
            work(0);
            ++ready;
            while (ready < threads) {
            }
            auto start = Clock::now();
            for (int i = 0; i < count; ++i)
                work(i);
            times[size_t(t)] = std::chrono::duration<double, std::nano>(Clock::now() - start).count() / count;
        });
    double sum = 0;
    for (int t = 0; t < threads; ++t) {
        all[size_t(t)].join();
        sum += times[size_t(t)];
    }
    return sum / threads;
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
