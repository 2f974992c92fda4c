#include "AaProLoad.h"
#include "AaProLoadServices.h"
#include "AaSysComAsk.h"
#include "CpuMemoryLogLine.h"
#include "MemorySupervision.h"
#include "SysComNode.h"
#include "Tasks.h"
#include <unistd.h>

TEST(AaProLoad, ATaskNameDoesNotShiftTheFields)
{
    AaTaskStat stat;
    std::string line = "42 (a) b (c) S 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 -5 9";
    for (int field = 21; field <= 39; ++field)
        line += " 0";
    ASSERT_TRUE(aaParseTaskStat((line + " 7 2\n").c_str(), stat));
    const CpuLoad::TaskCpu task = CpuLoad::taskOf(stat);
    EXPECT_EQ("tid=42,threadName=(a) b (c),tgid=0,processName=,num_threads=9", CpuLoad::toText(task.id));
    EXPECT_EQ(11u, task.utime);
    EXPECT_EQ(12u, task.stime);
    EXPECT_EQ("taskId={" + CpuLoad::toText(task.id) +
                  "},type=NORMAL,policy=SCHED_RR,nice=N/A,rt_priority=7,user=1,system=2",
              CpuLoad::toText(task, 1, 2));
    EXPECT_TRUE(aaParseTaskStat("42 (short) S 1", stat));
    EXPECT_FALSE(aaParseTaskStat("42 short", stat));

    CpuLoad::TaskCpuMap tasks;
    ASSERT_TRUE(CpuLoad::readTasks(tasks));
    EXPECT_EQ(getpid(), tasks.at(gettid()).id.tgid);
}

// The effects of a running supervision are tested in tests/health_test.py.
TEST(AaProLoad, MemoryUseIsSmoothed)
{
    MemorySupervision supervision(1, {100, 1});
    for (const u32 expected : {54, 76, 84, 88}) {
        supervision.evaluate({1000, 50, 30, 20, 10, 5, 5});
        EXPECT_EQ(expected, supervision.usage());
    }
    EXPECT_EQ(0u, (Mem::NodeMem{1000, 50, 0, 0, 0, 100, 0}.available())); // files take more than is free
}

TEST(AaProLoad, SamplesMakeOneLine)
{
    CpuMemoryLogLine line;
    const SAaTime time{2026, 1, 2, 3, 7, 5, 42};
    line.add(CpuLogData{23, 20, 1, time});
    line.add(CpuLogData{25, 22, 1, {}});
    EXPECT_EQ("MCU_STATS: Mem[kB](used|free): (NO_DATA), CPU Loads[%](tot|norm|irq): "
              "[TS:7:05.042](23|20|1),(25|22|1)",
              line.take());
    line.add(MemoryLogData{812, 344, time});
    EXPECT_EQ("MCU_STATS: Mem[kB](used|free): [TS:7:05.042](812|344), CPU Loads[%](tot|norm|irq): (NO_DATA)",
              line.take());
    for (int sample = 0; sample < 3; ++sample) // the third one prints
        line.add(MemoryLogData{1, 2, time});
    EXPECT_EQ("MCU_STATS: Mem[kB](used|free): (NO_DATA), CPU Loads[%](tot|norm|irq): (NO_DATA)", line.take());
}

TEST(AaProLoad, CountersMayStepBack)
{
    const CpuTicks before{10, 0, 0, 100, 7}, now{15, 0, 0, 105, 6};
    EXPECT_EQ(50u, busyPercent(now, before));
}

TEST_F(SysComTest, TheMeasurementServiceGetsTheFirstRequest)
{
    constexpr TAaSysComSicad service = aaSysComAddress(AAPRO_CPULOAD_MEASUREMENT_CPID, testNid);
    const AaAsker client;
    AaProCpuLoadMeasurementInit();
    client.send(AaMessage::create(AAPRO_CPULOAD_MEASUREMENT_START_MSG, 0, service));
    EXPECT_TRUE(client.ask(AaMessage::create(AAPRO_CPULOAD_MEASUREMENT_REQ_MSG, 0, service), 10'000'000));
}
