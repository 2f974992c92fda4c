/*
 * Does the frame arithmetic that the node's tasks share, and tells them when they may change the
 * reference in the shared block. A task calls catchUp right after a frame start, sets its values,
 * and then asks isFrameOf whether the frame task came in between. All of this rests on refTicks64,
 * which the frame task writes last in each frame. The SFN alone repeats every 4096 frames, so
 * currentFrame combines it with the time that has passed. The rest sets up threads, corrects the
 * system clock and answers for functions that this platform lacks.
 */
#include "Frames.h"
#include "AaClock.h"
#include "AaFormat.h"
#include "AaPro.h"
#include <pthread.h>

namespace frames {

std::atomic<u32> spuriousSFNIrqs;

// Estimates the frame from the elapsed time, then moves to the nearest one with the number sfn.
// From frame 5000, 30 ms lead to 5003, whose SFN is 907; if sfn is 908, the result is 5004.
u64 currentFrame(const Block& block, u32 sfn)
{
    constexpr u64 frameMs = 10;
    const u64 last = block.refTicks64, ticks = AaTicks64Get() - last;
    // Half a cycle is assumed if the time is unknown. As stepsTo yields -2048 to 2047, the result
    // then lies 0 to 4095 frames after the reference.
    const u64 passed =
        last ? AaSysTime64ScaleToLogicalTime(ticks, EAaSysTimeScale_Milliseconds) / frameMs : sfnCount / 2;
    const u64 due = frameOf(block.refBcn) + passed;
    const i64 nearest = i64(due) + stepsTo(due << positionBits, sfn);
    // Near the start the nearest match can lie before frame 0. With 3 due and sfn 4090, the steps
    // are -9, and -6 + 4096 gives 4090.
    return u64(nearest < 0 ? nearest + sfnCount : nearest);
}

void advance(SAaTime& time, u64 frames)
{
    // A count of 4096 or more, which includes negative differences made unsigned, is taken as one
    // frame. From 995 ms, one frame gives 1005: 5 ms remain and one second is carried, for which
    // the date is worked out anew.
    const u64 milliseconds = time.millisecond + 10 * (frames < sfnCount ? frames : 1);
    time.millisecond = u32(milliseconds % 1000);
    if (milliseconds >= 1000)
        AaSysTimeConvertSecondsToTime(aaUnixSeconds(time) + i64(milliseconds / 1000), &time);
}

bool hasFrameTask(const Block& block)
{
    // Copied once, so that the test and the subtraction use the same value even if the frame task
    // writes in between.
    const u64 lastFrame = block.refTicks64;
    return lastFrame && AaTicks64Get() - lastFrame < AaTickResolutionGet();
}

// Waits until the frame task has run. It wakes at the same frame start as the caller, which has a higher
// priority. Then the caller can use the block alone until the next frame.
static void awaitFrameTask(const Block& block)
{
    // With 100 microseconds each, the looks last about 2 ms at least if the frame task doesn't
    // run; then the caller goes on without it.
    constexpr int looks = 20;
    // The resolution is in ticks per second, so this is 5 ms. A younger refTicks64 belongs to the
    // present frame, an older one to the frame before.
    const u64 halfFrame = AaTickResolutionGet() / 200;
    for (int look = 0; look < looks && AaTicks64Get() - block.refTicks64 > halfFrame; ++look)
        AaSysTimeSleep(100, EAaSysTimeScale_Microseconds);
}

// An unchanged refTicks64 isn't enough, because the frame task itself may be late. So less than
// one frame, 10 ms, must have passed as well.
bool isFrameOf(const Block& block, u64 lastFrame)
{
    const u64 frame = AaTickResolutionGet() / 100;
    return !hasFrameTask(block) || (block.refTicks64 == lastFrame && AaTicks64Get() - lastFrame < frame);
}

u32 catchUp(Block& block, u32 sfn, const char* function)
{
    // Decided before waiting, and used for both the wait and the way the lag is found.
    const bool isKept = hasFrameTask(block);
    if (isKept)
        awaitFrameTask(block);
    if (block.refBcn == 0)
        return 0;
    if (isKept) // a new reference would lose the number of SFN wraps
        return u32(std::max(stepsTo(block.refBcn, sfn), 0));
    // The difference returned below is unsigned. After a wrap from 4095 to 0 it is 4294963201,
    // which advance takes as one frame.
    const u32 known = sfnOf(block.refBcn);
    if (known != sfn) {
        bcnPrint.dbg("%s(): Updating sfn (0x%03x -->0x%llx)", function, known, Long(sfn));
        block.refBcn = callOnce<AaSysTimeCreateBcnFromSfn>(sfn);
    }
    return sfn - known;
}

// The result is the error number itself, as pthread functions don't report through errno.
int becomeRealTime()
{
    const sched_param priority = {20};
    return pthread_setschedparam(pthread_self(), SCHED_FIFO, &priority);
}

bool pinToCore()
{
    if (aaSysTimeCpuCore < 0)
        return false;
    cpu_set_t core;
    CPU_ZERO(&core);
    CPU_SET(aaSysTimeCpuCore, &core);
    return pthread_setaffinity_np(pthread_self(), sizeof core, &core) == 0;
}

u32 appStatus()
{
    return AaProEuSupervisionStatus() != 0;
}

} // namespace frames

using namespace frames;

// The 0 fits the result type of each caller below. The tasks go through callOnce, so this report
// doesn't come in every frame.
static u32 notSupported(const char* function)
{
    aaReport(aaCodeTime, aaFormat("%s: Function is not supported on this release.", function).c_str());
    return 0;
}

u64 AaSysTimeCreateBcnFromSfn(u32)
{
    return notSupported(__func__);
}
u32 CalculateGpsTime(u32)
{
    return notSupported(__func__);
}
u32 AaSysTimeRtcSync(void)
{
    return notSupported(__func__);
}
u32 AaSysTimeSetHwClock(void)
{
    return notSupported(__func__);
}
u32 AaSysTimeSyncCb(void)
{
    return notSupported(__func__);
}

void btsRtcAdd10ms(SAaTime* time)
{
    if (time)
        advance(*time, 1);
}

u32 AaSysTimeOsTimeSyncImp(void)
{
    constexpr u64 tolerance = 200 * aaMillisecond;
    bcnPrint.dbg("%s(): Checking the OS RTC", __func__);
    // Read the clock before and after, so that an interruption of this thread isn't taken for a difference.
    const u64 before = aaNow(CLOCK_REALTIME);
    SAaTime utc;
    if (AaUtcTimeGet(&utc) != EAaSysTimeRetVal_NoError)
        return EAaSysTimeRetVal_Error;
    const u64 after = aaNow(CLOCK_REALTIME);
    // Both clock readings and this value are nanoseconds since 1970, so they can be compared
    // directly.
    const u64 wanted = u64(aaUnixSeconds(utc)) * aaSecond + utc.millisecond * aaMillisecond;
    // The tolerance is added on either side instead of subtracted, as the values are unsigned. min
    // and max cover a clock that was set back between the two readings.
    if (wanted + tolerance >= std::min(before, after) && wanted <= std::max(before, after) + tolerance)
        return EAaSysTimeRetVal_NoError;
    bcnPrint.dbg("%s(): Syncronizing the OS RTC", __func__);
    if (const timespec time = aaTimespec(wanted); clock_settime(CLOCK_REALTIME, &time) != 0)
        aaFail(aaCodeTime, aaFormat("clock_settime failed: %d", errno).c_str());
    return EAaSysTimeRetVal_NoError;
}

u64 AaSysTimeSfnInitializationTimeGet(void)
{
    constexpr u64 gpsEpochInNtp = 2524953600;
    // Prints a step and returns it unchanged, so that calls can be nested. The function name is
    // captured because __func__ inside the lambda would name the lambda's own operator.
    const auto shown = [function = __func__](const char* name, u64 value) {
        bcnPrint.dbg("%s(): %s = 0x%llx", function, name, Long(value));
        return value;
    };
    const u64 wraps = shown("bcn_over_sfn", wrapsOf(shown("bcn", AaSysTimeBcnGet())));
    u64 seconds = shown("sfnInitializationTimeSeconds1", wraps / 100);
    seconds = shown("sfnInitializationTimeSeconds2", seconds + gpsEpochInNtp);
    // Turns the hundredths left over into a 32-bit binary fraction: 25 becomes 25 * 2^32 / 100 =
    // 0x40000000. An NTP time stamp has the seconds in its upper half and this fraction in its
    // lower half.
    u64 fraction = shown("sfnInitializationTimeFraction1", wraps % 100);
    fraction = shown("sfnInitializationTimeFraction2", fraction << 32);
    fraction = shown("sfnInitializationTimeFraction3", fraction / 100);
    return shown("sfnInitializationTime", seconds << 32 | fraction);
}
