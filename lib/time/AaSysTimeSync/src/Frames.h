// Shared by the tasks: the parts of a BCN, and the reference frame in the node's block.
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
constexpr u32 poll = 0, synchronise = 1; // values of syncBcn in a request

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
// Returns the steps to the nearest frame with this number; negative when it has passed.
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

bool hasFrameTask(const Block& block); // it ran within the last second

// Returns the frame that has just begun: the one with the number sfn that is nearest to the time since the
// last reference. The frame task may have been delayed for many frames, or the frame clock set back. If that
// time is unknown (refTicks64 is 0), it is the first one with this number.
u64 currentFrame(const Block& block, u32 sfn);

// Adds this number of frames, or one frame if the number is implausible.
void advance(SAaTime& time, u64 frames);

// Calls an unsupported function only once in each thread, because it reports an error. Then returns 0.
template <auto call, class... Arguments>
u64 callOnce(Arguments... arguments)
{
    static thread_local bool isReported;
    if (isReported)
        return 0;
    isReported = true;
    return call(arguments...);
}

// Call it after a frame start. Returns when the frame task has handled this frame; the block then doesn't
// change until the next one. Without a frame task, it renews the reference itself. Returns by how many frames
// the renewal was late.
u32 catchUp(Block& block, u32 sfn, const char* function);
// Returns true if the frame task has not run since lastFrame, or if there is none.
bool isFrameOf(const Block& block, u64 lastFrame);

int becomeRealTime(); // returns 0 or the error
bool pinToCore();     // the core on which the CE started
u32 appStatus();

extern std::atomic<u32> spuriousSFNIrqs; // frames that came less than 2 ms after the last one

} // namespace frames
