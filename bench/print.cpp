// What does a print cost the thread of an application in a running node? For comparison, the same run writes
// the same line with spdlog's synchronous file logger, on the same volume.
//
//     python3 bench/print.py build
//
// The first figures are for threads that only print: the median and, in brackets, the best tenth of many
// rounds, because other work on the machine disturbs some of them. The others are the times of single prints
// in threads that work in between, which would show a lock that is only fast in a flood of prints. The log
// has room for all prints, and the node's logging service reads them meanwhile.
#define FMT_HEADER_ONLY
#include "../node/QoxApplication.h"
#include "AaFile.h"
#include "AaMem.h"
#include "AaSysLog.h"
#include <algorithm>
#include <atomic>
#include <barrier>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <pthread.h>
#include <random>
#include <spdlog/sinks/basic_file_sink.h>
#include <spdlog/spdlog.h>
#include <thread>
#include <unistd.h>
#include <vector>

using Clock = std::chrono::steady_clock;
using Print = std::function<void(int)>;

static double nanoseconds(Clock::duration time)
{
    return std::chrono::duration<double, std::nano>(time).count();
}

// Nanoseconds for each print, in rounds that all threads begin together.
static void showCost(int threads, int count, const Print& work)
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
                rounds.push_back(nanoseconds(std::ranges::max(end) - std::ranges::min(begin)) / perRound);
        }
    };
    {
        std::vector<std::jthread> running;
        for (size_t thread = 0; thread < all; ++thread)
            running.emplace_back(print, thread);
    }
    std::ranges::sort(rounds);
    std::printf("   %8.1f (%6.1f)     ", rounds[rounds.size() / 2], rounds[rounds.size() / 10]);
}

struct Company {
    const char* name;
    int working;  // threads that work 10 us on average for each print; their prints are timed
    int flooding; // threads that only print
    bool realTime;
    int lines = 1; // prints in a row, timed together
};

static void showDelays(const Company& company, const Print& work)
{
    const size_t count = (company.flooding ? 10000 : 20000) / size_t(company.lines);
    std::vector<double> delays(count * size_t(company.working));
    std::atomic<int> working = company.working;
    std::atomic<bool> refused = false;
    std::barrier together(company.working + company.flooding);
    auto print = [&](int thread) {
        together.arrive_and_wait();
        const sched_param priority{10};
        if (company.realTime && pthread_setschedparam(pthread_self(), SCHED_FIFO, &priority) != 0)
            refused = true;
        if (thread >= company.working) {
            for (int i = 0; i < 300000 && working > 0; ++i)
                work(i % 500);
            return;
        }
        std::mt19937 random(thread);
        for (size_t i = 0; i < count; ++i) {
            auto begin = Clock::now();
            for (auto due = begin + std::chrono::nanoseconds(random() % 20000) * company.lines; begin < due;)
                begin = Clock::now();
            for (int line = 0; line < company.lines; ++line)
                work(int(i % 500));
            delays[size_t(thread) * count + i] = nanoseconds(Clock::now() - begin);
        }
        --working;
    };
    {
        std::vector<std::jthread> running;
        for (int thread = 0; thread < company.working + company.flooding; ++thread)
            running.emplace_back(print, thread);
    }
    std::ranges::sort(delays);
    if (refused)
        std::printf("   %22s", "not permitted");
    else
        std::printf("   %6.1f %7.1f %7.1f", delays[delays.size() / 2] / 1000,
                    delays[delays.size() * 99 / 100] / 1000, delays[delays.size() * 999 / 1000] / 1000);
}

int main()
{
    qoxApplicationStart();
    constexpr u32 feature = 0x23000A;
    const char* name = "the cooling unit of the second cabinet";
    auto print = [=](int i) {
        AaSysLogPrintE(EAaSysLogSeverityLevel_Inf, feature, "alarm %d raised again by %s, 3 lines", i, name);
    };
    auto off = [=](int i) {
        AaSysLogPrintE(EAaSysLogSeverityLevel_Dbg, feature, "alarm %d raised by %s", i, name);
    };

    void* file = AaFileGetAbsPath("/rpram/spdlog.log"); // on the volume that holds the node's log
    auto logger = spdlog::basic_logger_mt("file", static_cast<const char*>(file));
    auto line = [&](int i) {
        logger->info("EXTLOG/ClimateControl, alarm {} raised again by {}, 3 lines", i, name);
    };
    auto lineOff = [&](int i) { logger->debug("alarm {} raised by {}", i, name); };

    auto row = [](const char* title, const Print& ours, const Print& theirs, auto show) {
        std::printf("%-38s", title);
        show(ours);
        show(theirs);
        std::puts("");
        std::fflush(stdout);
    };
    std::printf("%-38s   %-22s   %s\n", "ns per print", "  libQOX", "  spdlog");
    row("stored, 1 thread", print, line, [](const Print& work) { showCost(1, 150000, work); });
    row("stored, 4 threads", print, line, [](const Print& work) { showCost(4, 150000, work); });
    row("debug, switched off", off, lineOff, [](const Print& work) { showCost(1, 10000000, work); });

    std::puts("\nus for one print: median, 99 %, 99.9 %");
    for (const Company& company :
         {Company{"4 threads that work", 4, 0, false}, Company{"  real-time", 4, 0, true},
          Company{"  real-time, 10 prints in a row", 4, 0, true, 10},
          Company{"1 that works beside 3 that flood", 1, 3, false}, Company{"  real-time", 1, 3, true},
          Company{"  real-time, 10 prints in a row", 1, 3, true, 10}})
        row(company.name, print, line, [&](const Print& work) { showDelays(company, work); });
    const u32 used = AaSysLogGetLogUtilization();
    const bool allKept = used > 0 && used < 70;
    if (!allKept)
        std::printf("the log is %u %% full: these figures are not those of stored prints\n", used);
    std::filesystem::remove(static_cast<const char*>(file));
    AaMemUnRef(&file);
    qoxApplicationStop();
    return allKept ? 0 : 1;
}
