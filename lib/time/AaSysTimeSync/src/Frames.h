// What the tasks share: the parts of a BCN, and the reference frame in the node's block.
#pragma once
#include "AaSysTimePrint.h"
#include "AaSysTimeShared.h"
#include "AaSysTimeSync.h"

namespace frames {

using Block = SAaSysTimeSyncBlock;
using Long = unsigned long long;

constexpr u32 sfnCount = 4096;
constexpr u32 positionBits = 24;
constexpr u64 positionMask = (1 << positionBits) - 1;
constexpr u32 poll = 0, synchronise = 1; // a request's syncBcn

constexpr u64 frameOf(u64 bcn)
{
    return bcn >> positionBits;
}
constexpr u32 sfnOf(u64 bcn)
{
    return u32(frameOf(bcn) % sfnCount);
}
constexpr u64 wrapsOf(u64 bcn)
{
    return frameOf(bcn) / sfnCount;
}
// To the nearest frame of that number; negative when it has passed.
constexpr i32 stepsTo(u64 bcn, u32 sfn)
{
    return i32((sfn - sfnOf(bcn) + sfnCount / 2) % sfnCount) - i32(sfnCount / 2);
}
constexpr u64 bcnOf(SAaSysTimeBcnWords words)
{
    return u64(words.high) << 32 | words.low;
}
constexpr SAaSysTimeBcnWords wordsOf(u64 bcn)
{
    return {u32(bcn >> 32), u32(bcn)};
}

constexpr bool hasDate(const SAaTime& time)
{
    return time.year && time.month && time.day;
}
// The frame that has just begun: of those with the number sfn, the nearest to the time since the last
// reference. The frame task may have been held up for many frames, and the frame clock may have been set
// back.
u64 currentFrame(const Block& block, u32 sfn);

// By that many frames; by one when the count is not believable.
void advance(SAaTime& time, u64 frames);

// An unsupported call reports itself and gives 0. A task that needs it every frame reports once.
template <auto call, class... Arguments>
u64 callOnce(Arguments... arguments)
{
    static thread_local bool isReported;
    if (isReported)
        return 0;
    isReported = true;
    return call(arguments...);
}

// After a frame start. Returns when the frame task has dealt with that frame, and so leaves the block alone
// until the next one. Without such a task it makes the reference anew. Gives the frames by which that lags.
u32 catchUp(Block& block, u32 sfn, const char* function);
// Whether it is still the frame that the frame task dealt with at those ticks, or there is no such task.
bool isFrameOf(const Block& block, u64 lastFrame);

int becomeRealTime(); // 0, or the error
bool pinToCore();     // to the one on which the CE started
u32 appStatus();

extern std::atomic<u32> spuriousSFNIrqs; // frames less than 2 ms after the one before

} // namespace frames
