/*
 * Checks tick scaling, sleeping, calendar conversion, setting of the time and the clock number
 * against real clocks and the system's own calendar. The fixture points the global shared data at
 * its own members, and each test that needs a tick rate publishes one through
 * aaSysTimeSetResolution, as if the CPU counter ran at that rate. The tests therefore depend on
 * the order of steps: what they expect before setRate differs from what they expect after it.
 */
#include "AaClock.h"
#include "AaSysTime.h"
#include "AaSysTimeShared.h"
#include <csignal>
#include <gtest/gtest.h>
#include <random>
#include <sys/time.h>

namespace {

// The shared data of a node that has just started.
class TimeBase : public testing::Test {
protected:
    void SetUp() override
    {
        // Differs from the 0x13A92A expected in the last test, so that test fails if setRate
        // leaves the factor alone.
        sync.bcnScaleFactor = 0x100000;
        aaSysTimeShared.sync = &sync;
        aaSysTimeShared.resolution = &resolution;
    }
    void TearDown() override
    {
        // Must come before the pointers are cleared, because without a resolution word the call
        // returns early.
        setRate(0);
        aaSysTimeShared = {};
    }
    void setRate(u32 rate) { aaSysTimeSetResolution("qox.service.aasystime.resolution", &rate, sizeof rate); }

    SAaSysTimeSyncBlock sync{};
    AaSysTimeSharedWord resolution{0};
};

} // namespace

TEST_F(TimeBase, TicksScaleOnceTheRateIsKnown)
{
    EXPECT_EQ(0u, AaTickResolutionGet());
    EXPECT_EQ(EAaSysTimeRetVal_Error, AaSysTimeSleep(1, EAaSysTimeScale_Ticks));
    setRate(1000000000);
    EXPECT_EQ(1000000000u, AaTickResolutionGet());
    // At 1 GHz, 2500000000 ticks are 2500 milliseconds. The next line shows that 2.999999999
    // seconds are cut to 2, and the one after it that an unknown scale returns its input.
    EXPECT_EQ(2500u, AaSysTime64ScaleToLogicalTime(2500000000, 3));
    EXPECT_EQ(2u, AaSysTimeScaleToLogicalTime(2999999999, 4));
    EXPECT_EQ(77u, AaSysTimeScaleToLogicalTime(77, 9));

    u32 last = AaTicksGet() + 0x80000000u; // as if the counter had wrapped
    EXPECT_GE(AaSysTimeSinceGet(&last, 0), 0x80000000u);
    // The call before has moved last to the current count, so only the few ticks between the two
    // calls remain.
    EXPECT_LT(AaSysTimeSinceGet(&last, 0), 0x80000000u);
    u64 last64 = AaTicks64Get() - 5000000000;
    EXPECT_EQ(5u, AaSysTime64SinceGet(&last64, 4));
}

TEST_F(TimeBase, SignalsDoNotShortenASleep)
{
    // Without a handler, SIGALRM would end the process.
    signal(SIGALRM, [](int) {});
    // A signal every 5 milliseconds interrupts the sleep of 60 milliseconds about 12 times.
    const itimerval often = {{0, 5000}, {0, 5000}}, off = {};
    setitimer(ITIMER_REAL, &often, nullptr);
    const u64 start = aaNow();
    EXPECT_EQ(0u, AaSysTimeSleep(60000, EAaSysTimeScale_Microseconds)); // must end although signals arrive
    const u64 slept = aaNow() - start;
    setitimer(ITIMER_REAL, &off, nullptr);
    EXPECT_GE(slept, 60000000u);
    // 5 is one above the scale for seconds. Sleeping rejects it, whereas scaling would return the
    // ticks unchanged.
    EXPECT_EQ(EAaSysTimeRetVal_InvalidParameter, AaSysTimeSleep(5, 5));
}

TEST_F(TimeBase, CalendarAgreesWithTheSystem)
{
    // The fixed seed makes a failure repeatable.
    std::mt19937_64 random(1);
    std::uniform_int_distribution<i64> seconds(0, 4102444799); // 1970 to 2099
    for (int i = 0; i < 20000; ++i) {
        const time_t when = i % 2 ? seconds(random) : 951782400 + i; // also around 29 February 2000
        tm expected;
        gmtime_r(&when, &expected);
        SAaTimeOptimized t;
        ASSERT_EQ(0u, AaSysTimeConvertSecondsToTimeOptimized(when, &t));
        // Set by hand, because the input has whole seconds only; the way back must add it to the
        // result.
        t.microsecond = 123456;
        ASSERT_EQ(expected.tm_year + 1900, t.year);
        ASSERT_EQ(expected.tm_mon + 1, t.month);
        ASSERT_EQ(expected.tm_mday, t.day);
        ASSERT_EQ(expected.tm_hour * 3600 + expected.tm_min * 60 + expected.tm_sec,
                  t.hour * 3600 + t.minute * 60 + t.second);
        u64 back;
        ASSERT_EQ(0u, AaUtcTimeMicrosecondsToUnixTime(t, &back));
        ASSERT_EQ(u64(when) * 1000000 + 123456, back);
    }
    tm t;
    // One second before 1970 is reported with 1, yet the fields are filled in: 31 December.
    EXPECT_EQ(1u, AaSysTime_gmtime_r_optimized(-1, &t));
    EXPECT_EQ(31, t.tm_mday);
    EXPECT_EQ(0u, AaSysTime_gmtime_r_optimized(INT64_MAX, &t));
    u64 unused;
    EXPECT_NE(0u, AaUtcTimeMicrosecondsToUnixTime({2000, 13, 1, 0, 0, 0, 0}, &unused));
}

TEST_F(TimeBase, RefusesTimesThatNoCalendarHas)
{
    const u64 before = AaSysTimeGetOsTimeInMicroseconds();
    // Each row has one field out of range, so no row can be refused for another reason.
    const SAaTime impossible[] = {{2026, 2, 31, 0, 0, 0, 0},   {2026, 1, 1, 24, 0, 0, 0},
                                  {2026, 1, 1, 0, 0, 0, 1000}, {2038, 1, 1, 0, 0, 0, 0},
                                  {2026, 0, 1, 0, 0, 0, 0},    {2026, 1, 0, 0, 0, 0, 0}};
    for (const SAaTime& time : impossible)
        EXPECT_EQ(1u, AaUtcTimeSet(&time));
    EXPECT_EQ(2u, AaUtcTimeSet(nullptr));
    // The clock must not have been set. A step backwards also fails, because the unsigned
    // difference becomes huge.
    EXPECT_LT(AaSysTimeGetOsTimeInMicroseconds() - before, 60000000u);
}

TEST_F(TimeBase, ClockNumberGoesOnFromTheLastFrame)
{
    EXPECT_EQ(0u, AaSysTimeBcnGetFromSw());
    setRate(1000000000);
    EXPECT_EQ(0x13A92Au, sync.bcnScaleFactor);
    sync.refBcn = u64(5) << 36 | u64(0x123) << 24;
    sync.refTicks = AaTicksGet() - 5000000; // half a frame ago
    const u64 bcn = AaSysTimeBcnGetFromSw();
    // 5 << 36 and 0x123 << 24, shifted right by 24, give 0x5000 + 0x123. Half a frame later this
    // part must not have changed.
    EXPECT_EQ(0x5123u, bcn >> 24);
    // The lower 24 bits must have advanced by at least half of 0xBB8000; the 1 allows for rounding
    // down.
    EXPECT_GE(bcn & 0xFFFFFF, 0xBB8000u / 2 - 1);
}
