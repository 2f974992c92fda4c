// Threads that use a storage at the same time.
#include "AaSeverity.h"
#include "SyslogNode.h"
#include "Storage/Turns.h"
#include <array>
#include <barrier>
#include <gtest/gtest.h>
#include <thread>

TEST(AaSysLogTurns, OnlyAFloodHasToWaitAndNeverLong)
{
    constexpr u64 us = 1000;
    const struct {
        const char* story; // of one thread; each step ends at its next collision
        // The expected waits grow by 1 us per print: 5, then 5 + 20 = 25, up to 200 for the flood.
        // A step of 50 us with one print clears the sum, so the last row expects 2 and not 3.
        u64 prints, took, mayWait;
    } steps[] = {
        {"its first print", 0, 5'000'000 * us, 0},
        {"works between its prints", 1000, 10'000 * us, 0},
        {"prints a few lines in a row", 5, 2 * us, 5 * us},
        {"goes on; its waiting was no pause", 20, 4 * us, 25 * us},
        {"floods", 1'000'000, 100'000 * us, 200 * us},
        {"comes back after a pause", 1, 50 * us, 0},
        {"its flood is forgotten", 2, 1 * us, 2 * us},
    };
    PrintFlood flood;
    u64 now = 0;
    for (auto& step : steps) {
        for (u64 i = 0; i < step.prints; ++i)
            flood.printed();
        // The clock is moved by hand. The 300 us between a collision and resumed() are waiting
        // time and must not count as a pause.
        EXPECT_EQ(step.mayWait, flood.collided(now += step.took)) << step.story;
        flood.resumed(now += 300 * us);
    }
}

TEST(AaSysLogTurns, FloodsLoseNothing)
{
    constexpr int threads = 4, count = 10000; // all fit into the log
    SyslogNode node;
    std::barrier together(threads);
    std::array<std::jthread, threads> printers;
    for (int t = 0; t < threads; ++t)
        printers[t] = std::jthread([&, t] {
            together.arrive_and_wait();
            errno = EDOM; // callers may print an error and read errno afterwards
            for (int n = 0; n < count; ++n)
                if (t == 0)
                    AaSysLogPrintETmo(Err, TEST_FEATURE, 60000, "%d %d", t, n);
                else
                    AaSysLogPrintE(Err, TEST_FEATURE, "%d %d", t, n);
            EXPECT_EQ(EDOM, errno);
        });
    // Overwriting a running jthread joins it, so all prints are done before the log is read.
    printers = {};

    std::array<int, threads> next{};
    u64 previous = 0;
    for (const std::string& line : node.drain()) {
        const u64 number = std::stoul(line, nullptr, 16);
        // Line numbers run from 1 to 255 and start again: after 254 comes 255 % 255 + 1 = 1 only
        // once 255 itself was seen. The first line may have any number.
        ASSERT_TRUE(previous == 0 || number == previous % 255 + 1) << line;
        previous = number;
        if (int t, n; sscanf(textOf(line).c_str(), "EXTLOG/Feature, %d %d", &t, &n) == 2) {
            // Threads may mix, but the lines of one thread must keep their order without a gap.
            ASSERT_EQ(next.at(t)++, n) << line;
        }
    }
    for (int stored : next)
        EXPECT_EQ(count, stored);
}
