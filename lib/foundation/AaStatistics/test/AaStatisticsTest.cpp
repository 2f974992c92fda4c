/*
 * Tests counters, durations and histograms through their public functions: sharing by name,
 * aliases, copies and the choice of a bin. The fixture sets up memory and a tick rate in the test
 * process. Registries last as long as the process, so names left behind by one test would be
 * visible to the next.
 */
#include "AaMem.h"
#include "AaStatistics.h"
#include "AaSysTimeShared.h"
#include "TestProcess.h"

#include <chrono>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

namespace {

class StatisticsTest : public testing::Test {
protected:
    StatisticsTest()
    {
        setenv("QOX_EARLY_LOGFILE", (node_.folder() + "/log").c_str(), 1);
        AaMemCeInit();
        AaMemEeInit();
        // At this rate one tick is one nanosecond. The variable is static because aaSysTimeShared
        // keeps its address after the fixture is gone.
        static std::atomic<u32> nanoseconds{1000000000};
        aaSysTimeShared.resolution = &nanoseconds;
    }
    TestNodeName node_;
};

// Turns a listing into one string with the count first, such as "2:a,b,", so one comparison checks
// number, names and order. The order is fixed because the registry is a sorted map.
std::string names(u32 (*list)(const char*, AaGpuLinkedQueue**), char* (*next)(AaGpuLinkedQueue*),
                  const char* prefix)
{
    AaGpuLinkedQueue* set = nullptr;
    u32 count = list(prefix, &set);
    std::string all = std::to_string(count) + ":";
    // A popped name belongs to the caller, who releases it once it is appended.
    for (char* name; (name = next(set)); AaMemUnRef(&name))
        all += std::string(name) + ",";
    AaMemUnRef(&set);
    return all;
}

} // namespace

TEST_F(StatisticsTest, CountersAreSharedByName)
{
    AaGpuCount* first = AaGpuCountAlloc("x.one");
    AaGpuCount* second = AaGpuCountAlloc("x.one");
    AaGpuCount* unnamed = AaGpuCountAlloc(nullptr);
    ASSERT_NE(first, second);
    std::vector<std::thread> threads;
    // Four threads with 10000 increments each must give exactly 40000; a lost update would show as
    // less.
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int n = 0; n < 10000; ++n)
                AaGpuCountIncrease(first);
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(40000, AaGpuCountGetValue(second));
    EXPECT_EQ(0u, AaGpuCountAddAlias(second, "x.other"));
    EXPECT_EQ(0u, AaGpuCountAddAlias(unnamed, "x.third"));
    auto list = [] { return names(AaGpuCountGetChildNameSet, AaGpuCountGetNextChildName, "x."); };
    EXPECT_EQ("3:x.one,x.other,x.third,", list());

    AaGpuCount* copy = AaGpuCountGetCopy("x.other");
    AaGpuCountFree(copy); // refused
    // The copy is still usable after the refused free, and it rejects changes with 2.
    EXPECT_EQ(2u, AaGpuCountIncrease(copy));
    AaGpuCountFree(first);
    // The second handle still holds a reference, so the counter lives on.
    EXPECT_EQ(40000, AaGpuCountGetValue(second));
    AaGpuCountFree(second);
    AaGpuCountFree(unnamed);
    // Unlike a named histogram, a counter leaves the registry with its last handle, and its
    // aliases go too.
    EXPECT_EQ("0:", list());
    EXPECT_EQ(40000, AaGpuCountGetValue(copy));
    EXPECT_STREQ("x.one", AaGpuCountGetName(copy));
    AaGpuCountCopyFree(copy);
    EXPECT_EQ(nullptr, AaGpuCountGetCopy("x.one"));
}

TEST_F(StatisticsTest, AnAliasReplacesTheEntryOfItsName)
{
    AaGpuCount* old = AaGpuCountAlloc("x.taken");
    AaGpuCount* counted = AaGpuCountAlloc("x.new");
    AaGpuCountIncrease(counted);
    EXPECT_EQ(0u, AaGpuCountAddAlias(counted, "x.taken"));
    AaGpuCountFree(old); // the name no longer belongs to old
    AaGpuCount* copy = AaGpuCountGetCopy("x.taken");
    // Only counted was increased, so the value 1 shows that the name now leads to it.
    EXPECT_EQ(1, AaGpuCountGetValue(copy));
    AaGpuCountCopyFree(copy);
    AaGpuCountFree(counted);
}

TEST_F(StatisticsTest, DurationsLeaveOutPauses)
{
    using namespace std::chrono_literals;
    AaGpuDur* duration = AaGpuDurAlloc("d");
    AaGpuDurStop(duration); // never started
    EXPECT_EQ(0u, AaGpuDurGetAvgMicros(duration));
    AaGpuDurStart(duration);
    AaGpuDurPause(duration);
    std::this_thread::sleep_for(100ms);
    AaGpuDurResume(duration);
    std::this_thread::sleep_for(2ms);
    AaGpuDurStop(duration);
    // The 2 ms sleep must be included and the 100 ms pause left out; the wide gap between the
    // limits tolerates a slow machine.
    EXPECT_LE(2000u, AaGpuDurGetLastMicros(duration));
    EXPECT_GT(100000u, AaGpuDurGetLastMicros(duration));
    AaGpuDur* copy = AaGpuDurGetCopy("d");
    AaGpuDurFree(duration);
    EXPECT_STREQ("d", AaGpuDurGetName(copy));
    AaGpuDurCopyFree(copy);
    EXPECT_EQ("0:", names(AaGpuDurGetChildNameSet, AaGpuDurGetNextName, ""));
}

TEST_F(StatisticsTest, HistogramsFindTheBin)
{
    const u32 edges[] = {0, 10, 20, 30};
    // Equal edges must select equal bins, whether by search or by division.
    for (bool linear : {false, true}) {
        AaGpuHistogram* h = AaGpuHistogramAlloc(nullptr, 3);
        EXPECT_EQ(0u,
                  linear ? AaGpuHistogramSetRangesLinear(h, 0, 30) : AaGpuHistogramSetRanges(h, edges, 4));
        // 100 does not divide by 3, and the refusal must leave the earlier edges in force for the
        // increments below.
        EXPECT_EQ(1u, AaGpuHistogramSetRangesLinear(h, 0, 100));
        // 10 and 19 belong to bin 1 and 29 to bin 2, so bin 1 is the fullest and the sum is 3.
        for (u32 value : {10u, 19u, 29u})
            EXPECT_EQ(0u, AaGpuHistogramIncrement(h, value));
        // 30 is the last edge, within the range but in no bin, while 31 is outside the range.
        EXPECT_EQ(3u, AaGpuHistogramIncrement(h, 30));
        EXPECT_EQ(1u, AaGpuHistogramIncrement(h, 31));
        u32 bin = 9, count = 9;
        EXPECT_EQ(0u, AaGpuHistogramGetMaxBin(h, &bin));
        EXPECT_EQ(1u, bin);
        EXPECT_EQ(0u, AaGpuHistogramGetSum(h, &count));
        EXPECT_EQ(3u, count);
        AaGpuHistogramFree(h);
    }
    AaGpuHistogram* named = AaGpuHistogramAlloc("h", 2);
    AaGpuHistogramSetRangesLinear(named, 0, 2);
    AaGpuHistogramIncrement(named, 1);
    AaGpuHistogramFree(named);
    // Finds the histogram with 2 bins again; its edges are 0, 1, 2, so the value 1 was counted in
    // bin 1.
    named = AaGpuHistogramAlloc("h", 5);
    u32 count = 0;
    EXPECT_EQ(0u, AaGpuHistogramGetBin(named, 1, &count));
    EXPECT_EQ(1u, count) << "a named histogram stays";
    AaGpuHistogramFree(named);
}
