// The tasks that wake at the start of every frame or second.
#include "AaPEXO.h"
#include "Frames.h"
#include <optional>
#include <utility>

using namespace frames;

namespace {

// Troubles are counted and printed together after this many waits, about 10 s at 10 ms a frame, so
// that a lasting fault doesn't flood the log.
constexpr u32 cyclesBetweenWarnings = 1000;

void sleepMs(u32 milliseconds)
{
    AaSysTimeSleep(milliseconds, EAaSysTimeScale_Milliseconds);
}

// Prints nothing for a count of 0, and resets the count, so each warning covers only the time
// since the last one.
void warnOf(const char* trouble, u32& count)
{
    if (count)
        bcnPrint.wrn("%s occured %d times", trouble, std::exchange(count, 0));
}

// The loop shared by both frame tasks. A follower provides its task name, onFrame for each frame
// that was received, and warn for its own counts. Failing to pin the thread is only logged.
template <class Follower>
[[noreturn]] void followFrames(Follower follower)
{
    if (!pinToCore())
        bcnPrint.dbg("%s: failed to set core affinity (cpuCore: %d)", Follower::task, aaSysTimeCpuCore);
    void* clock;
    while (!(clock = AaPEXO_clk_open())) {
        sleepMs(500);
        bcnPrint.wrn("AaPEXO_clk_open returned GLO_NULL");
    }
    for (u32 errors = 0;;) {
        for (u32 cycle = 0; cycle < cyclesBetweenWarnings; ++cycle) {
            if (u32 sfn = 0; AaPEXO_sfn_waitNext(clock, &sfn) != EAaPEXORet_Ok) {
                ++errors;
                // Keeps a wait that fails at once from taking the whole core.
                sleepMs(10);
            } else if (Block* block = aaSysTimeShared.sync) {
                // The block is looked up anew in each cycle, so the follower starts working as
                // soon as it exists.
                follower.onFrame(*block, sfn);
            } else {
                bcnPrint.dbg("%s(): SysTime shared memory not initialized!", "AaSysTimeSyncCb1");
            }
        }
        follower.warn();
        warnOf("AaPEXO_sfn_waitForNext return error", errors);
    }
}

// Moves refBcn, utcAtRef and the tick values of the block to each new frame. Until the node is
// synchronised, refBcn stays 0 and only the UTC and the tick values move on.
class Master {
public:
    static constexpr auto* task = "api_sfn_int_master_task";

    void onFrame(Block& block, u32 sfn)
    {
        callOnce<CalculateGpsTime>(sfn);
        // A repeated number is the same frame and must not advance the UTC twice. The optional is
        // empty at first, so the first frame counts even if its number is 0.
        if (std::exchange(lastSfn_, sfn) == sfn)
            return;
        const u64 old = block.refBcn, reference = referenceAt(block, old, sfn);
        if (!block.utcFromOsClock && hasDate(block.utcAtRef)) {
            // Without an old reference the distance is unknown and counts as one frame. If the
            // reference went back, the negative difference becomes a huge unsigned number, which
            // advance also takes as one frame.
            const i64 frames = old ? i64(frameOf(reference) - frameOf(old)) : 1;
            if (frames >= 2)
                bcnPrint.inf("%s(): skipped %d frames)", task, int(frames));
            advance(block.utcAtRef, u64(frames));
        }
        block.refBcn = reference;
        block.refTicks = AaTicksGet();
        // Starting from 0, frame 100 brings the counter to exactly 1000000, which isn't enough.
        // Frame 101 makes it 1010000, so 10000 remains and one second is counted; from then on a
        // second is counted every 100 frames.
        if (block.secondsCounterEnabled == 1 && (block.microsecondsCounter += 10000) > 1000000) {
            block.microsecondsCounter -= 1000000;
            ++block.secondsCounter;
        }
        block.refTicks64 = AaTicks64Get(); // set last, because catchUp relies on it
    }
    // Needed because followFrames calls it on any follower; this one has nothing to count.
    void warn() {}

private:
    static u64 referenceAt(Block& block, u64 old, u32 sfn)
    {
        if (block.nodeSynchronised)
            return currentFrame(block, sfn) << positionBits;
        // The master's synchronisation task refuses requests until this flag is 1. The exchange
        // makes sure that the start is printed only once.
        if (old == 0 && !block.masterFrameIrqReceived.exchange(1))
            bcnPrint.inf("%s(): Master mode started.", task);
        return callOnce<AaSysTimeCreateBcnFromSfn>(sfn);
    }

    std::optional<u32> lastSfn_;
};

// Moves the reference only once the BCN task has set one, and counts jumps and repeats of the
// frame number for the periodic warnings.
class Slave {
public:
    static constexpr auto* task = "api_sfn_int_slave_task";

    void onFrame(Block& block, u32 sfn)
    {
        // The unsigned difference stays right when the SFN wraps: from 4095 to 0 it gives 1.
        // Before isSynchronised_ is set, steps are not judged, as lastSfn_ may still be its
        // initial 0.
        const u32 step = (sfn - std::exchange(lastSfn_, sfn)) % sfnCount;
        if (isSynchronised_ && step == 0)
            ++repeats_;
        if (isSynchronised_ && step > 1) {
            ++jumps_;
            callOnce<AaSysTimeSyncCb>();
        }
        // Read before the work below, so that the time this work takes doesn't distort the
        // intervals.
        const u64 now = AaTicks64Get();
        if (const u64 before = block.refTicks64)
            measure(now - before, sfn, block.refBcn);
        if (block.refBcn != 0)
            follow(block, sfn);
        block.refTicks64 = now; // set last, because catchUp relies on it
    }

    void warn()
    {
        warnOf("SFN jumped by more than one step", jumps_);
        warnOf("SFN is same as previous", repeats_);
    }

private:
    void follow(Block& block, u32 sfn)
    {
        // The numbers are equal if the BCN task has already set the reference to this frame.
        // Moving it again would be wrong then.
        if (sfn != sfnOf(block.refBcn))
            moveReference(block, sfn);
        // Done once, at the first frame that follows a reference. It gives the number of the
        // coming frame, so 4095 leads to 0.
        if (!std::exchange(isSynchronised_, true)) {
            const u32 next = (sfnOf(block.refBcn) + 1) % sfnCount;
            if (const EAaPEXORet error = AaPEXO_sfn_set(next))
                bcnPrint.wrn("AaPEXO_sfn_set return error ret=%d sfnToSet=%d", error, next);
        }
    }

    static void moveReference(Block& block, u32 sfn)
    {
        // currentFrame needs the ticks of the previous frame, so onFrame must not store the new
        // ones before this. With the old frame 4095 and sfn 0, the new frame is 4096, and the UTC
        // moves on by 10 ms.
        const u64 old = block.refBcn, frame = currentFrame(block, sfn);
        if (frame / sfnCount > wrapsOf(old))
            bcnPrint.dbg("%s(): incrementing bcnOverSfn = 0x%llx, longFrameNr = 0x%llx, bcnSfn = 0x%llx",
                         task, Long(frame / sfnCount), Long(frameOf(old)), Long(sfnOf(old)));
        block.refBcn = frame << positionBits;
        advance(block.utcAtRef, frame - frameOf(old));
        block.refTicks = AaTicksGet();
    }

    void measure(u64 ticks, u32 sfn, u64 reference)
    {
        constexpr u32 framesBetweenPrints = 100;
        constexpr u64 shortestFrameUs = 2000;
        // The count is shared with the master's synchronisation task, which prints and clears it.
        if (AaTickResolutionGet() &&
            AaSysTime64ScaleToLogicalTime(ticks, EAaSysTimeScale_Microseconds) < shortestFrameUs)
            ++spuriousSFNIrqs;
        Intervals& i = intervals_;
        // The mean is a running one that favours recent intervals: 100, 200 and 200 give 100, then
        // 150, then 175. The right side is complete before it is assigned, so it uses only old
        // values.
        i = {std::min(i.least, ticks), std::max(i.most, ticks), i.count ? (i.mean + ticks) / 2 : ticks,
             i.count + 1};
        if (i.count < framesBetweenPrints)
            return;
        bcnPrint.dbg("%s(): ticksDiff_min = 0x%x, ticksDiff_max = 0x%x, ticksDiff_avg = 0x%x, sfn = 0x%x, "
                     "old_BCN = 0x%llx",
                     task, u32(i.least), u32(i.most), u32(i.mean), sfn, Long(reference));
        i = {};
    }

    struct Intervals {
        u64 least = ~u64(0), most = 0, mean = 0;
        u32 count = 0;
    } intervals_;
    bool isSynchronised_ = false;
    u32 lastSfn_ = 0, jumps_ = 0, repeats_ = 0;
};

} // namespace

u32 api_sfn_int_master_task(void*)
{
    followFrames(Master());
}

u32 api_sfn_int_slave_task(void*)
{
    followFrames(Slave());
}

u32 AaSysTime_pps_polling_task(void*)
{
    constexpr SAaPEXOTimeout patience = {2, 500000};
    bcnPrint.inf("%s:Entering AaSysTime_pps_polling_task", __func__);
    void* channel = nullptr;
    // Without a channel there is nothing to wait for, so the task ends.
    if (const EAaPEXORet error = AaPEXO_event_start_receive_PPS(&channel)) {
        bcnPrint.err("%s:AaPEXO_event_start_receive_PPS() returned error: %d", __func__, error);
        return EAaSysTimeRetVal_Error;
    }
    for (u32 cycle = 0;; ++cycle) {
        // After a failed or timed-out wait it pauses for a second and tries again, without end.
        if (AaPEXO_event_wait(channel, &patience) != EAaPEXORet_Ok) {
            sleepMs(1000);
            continue;
        }
        // A failure is printed only if it falls on a cycle divisible by 10. Failed waits count as
        // cycles too.
        const EAaPEXORet event = AaPEXO_event_last_PPS_get(channel);
        if (event == EAaPEXORet_PpsEvent)
            callOnce<AaSysTimeSyncCb>();
        else if (event == EAaPEXORet_Failure && cycle % 10 == 0)
            bcnPrint.err("%s: AaPEXO_event_last_PPS_get() returned an error: %d", __func__, event);
        AaPEXO_event_last_PPS_get(channel);
    }
}
