/*
 * Times spans of work with the CPU time base and gathers the last, shortest, longest and average
 * time. The stopwatch state lives in the handle, and the results live in a Duration that handles
 * of the same name share through the registry. A measurement runs from Start through optional
 * Pause and Resume pairs to Stop, which adds the net time to the Duration. Values stay in ticks
 * until a getter converts them to microseconds. The registry's lock covers lookup, registration
 * and reference counts.
 */
#include "AaAssert.h"
#include "AaCpu.h"
#include "AaMem.h"
#include "AaReport.h"
#include "AaStatistics.h"
#include "NamedObjects.h"
#include <algorithm>
#include <new>

namespace {

// Durations are in ticks. The accumulator holds the average at the last fold(), plus everything measured
// since.
struct Duration {
    u64 count = 0;
    u64 last = 0;
    // Starts at the largest value so that the first measurement replaces it.
    u64 min = UINT64_MAX;
    u64 max = 0;
    u64 accumulator = 0;
    u32 references = 1; // protected by the registry's lock
    static constexpr u32 aliases = 0;
    bool readOnly = false;
    bool named = false;
    std::string name;

    // Keeps last, so the latest measurement can still be read after a reset.
    void reset()
    {
        count = accumulator = max = 0;
        min = UINT64_MAX;
    }
    void fold()
    {
        // Avoids a division by zero when nothing was measured since the last fold. Times of 10, 20
        // and 30 give 60 / 3 = 20.
        if (count != 0)
            accumulator /= count;
        count = 0;
    }
};

NamedObjects<Duration>& durations()
{
    return registry<Duration>();
}

u64 elapsed(u64 from, u64 to)
{
    return to >= from ? to - from : to + (UINT64_MAX - from);
}

u64 micros(u64 ticks)
{
    u64 resolution = AaTickResolutionGet();
    // Multiplies before dividing, because integer division would lose short times: 100 ticks at
    // 50000000 per second give 100000000 / 50000000 = 2, while 100 / 50000000 would be 0. An
    // unknown resolution of 0 gives 0.
    return resolution ? ticks * 1000000 / resolution : 0;
}

void release(Duration* duration)
{
    auto lock = durations().lock();
    if (--duration->references != 0)
        return;
    // An unnamed duration was never registered, so there is nothing to remove.
    if (duration->named)
        durations().remove(duration);
    delete duration;
}

} // namespace

// Each handle has its own stopwatch, so two handles of one name can time overlapping spans.
struct AaGpuDur {
    Duration* duration;
    u64 start = 0;
    u64 paused = 0; // start of the pause; 0 while running
    u64 pausedTotal = 0;
    u64 stop = 0;

    bool writable() const { return !duration->readOnly; }
};

AaGpuDur* AaGpuDurAlloc(const char* name)
{
    Duration* duration;
    {
        // Held from the lookup to the registration, so that two threads cannot both create the
        // same name.
        auto lock = durations().lock();
        duration = name ? durations().find(name) : nullptr;
        if (duration) {
            ++duration->references;
        } else {
            auto* counter = new (std::nothrow) Duration;
            AA_ASSERT(counter != GLO_NULL);
            duration = counter;
            if (name) {
                duration->name = name;
                duration->named = true;
                durations().add(name, duration);
            }
        }
    }
    auto* handle = new (std::nothrow) AaGpuDur{duration};
    // Without a handle nobody could free the reference taken above, so it is given back here.
    if (!handle)
        release(duration);
    return handle;
}

void AaGpuDurFree(AaGpuDur* handle)
{
    if (!handle || !handle->writable())
        return;
    release(handle->duration);
    delete handle;
}

void AaGpuDurStart(AaGpuDur* handle)
{
    if (!handle || !handle->writable())
        return;
    // Pauses of an earlier run must not be deducted from the new one.
    handle->paused = handle->pausedTotal = handle->stop = 0;
    handle->start = AaCpuTimeBaseGet();
}

void AaGpuDurPause(AaGpuDur* handle)
{
    if (handle && handle->writable())
        handle->paused = AaCpuTimeBaseGet();
}

void AaGpuDurResume(AaGpuDur* handle)
{
    // Without a recorded pause, the whole time base value would be taken as paused time.
    if (handle && handle->writable() && handle->paused != 0)
        handle->pausedTotal += elapsed(handle->paused, AaCpuTimeBaseGet());
}

void AaGpuDurStop(AaGpuDur* handle)
{
    // A start of 0 means that the handle was never started or was reset, so there is nothing to
    // measure.
    if (!handle || !handle->writable() || handle->start == 0)
        return;
    handle->stop = AaCpuTimeBaseGet();
    // Start at 100, pause at 130, resume at 150 and stop at 200 give 100 - 20 = 80 ticks.
    u64 time = elapsed(handle->start, handle->stop) - handle->pausedTotal;
    Duration& d = *handle->duration;
    d.accumulator += time;
    ++d.count;
    d.last = time;
    // Folding above 2^63 keeps later additions from overflowing the 64-bit sum.
    if (d.accumulator > u64(1) << 63)
        d.fold();
    d.min = std::min(d.min, time);
    d.max = std::max(d.max, time);
}

u64 AaGpuDurGetLastMicros(const AaGpuDur* handle)
{
    return handle ? micros(handle->duration->last) : 0;
}
u64 AaGpuDurGetMinMicros(const AaGpuDur* handle)
{
    return handle ? micros(handle->duration->min) : 0;
}
u64 AaGpuDurGetMaxMicros(const AaGpuDur* handle)
{
    return handle ? micros(handle->duration->max) : 0;
}

u64 AaGpuDurGetAvgMicros(AaGpuDur* handle)
{
    if (!handle)
        return 0;
    // Changes the shared Duration, which is why this getter takes a non-const handle. It works on
    // copies too.
    handle->duration->fold();
    return micros(handle->duration->accumulator);
}

u32 AaGpuDurReset(AaGpuDur* handle)
{
    if (!handle || !handle->writable())
        return 1;
    // Also clears this handle's stopwatch, so a Stop without a new Start is ignored.
    handle->start = handle->paused = handle->pausedTotal = handle->stop = 0;
    handle->duration->reset();
    return 0;
}

u32 AaGpuDurResetByName(const char* name)
{
    if (!name)
        return 1;
    // Resets only the shared results. Stopwatches already running in handles go on, and their next
    // Stop is counted.
    auto lock = durations().lock();
    if (Duration* duration = durations().find(name))
        duration->reset();
    return 0;
}

// The text belongs to the Duration, so it must not be used after the handle is freed.
const char* AaGpuDurGetName(const AaGpuDur* handle)
{
    return handle && handle->duration->named ? handle->duration->name.c_str() : nullptr;
}

// The copy has its own name, because it may outlive the original.
AaGpuDur* AaGpuDurGetCopy(const char* name)
{
    if (!name)
        return nullptr;
    auto lock = durations().lock();
    const Duration* duration = durations().find(name);
    // Clones all fields under the lock, including the reference count, and leaves the clone out of
    // the registry.
    auto* copy = duration ? new (std::nothrow) Duration(*duration) : nullptr;
    if (!copy)
        return nullptr;
    copy->readOnly = true;
    auto* handle = new (std::nothrow) AaGpuDur{copy};
    if (!handle)
        delete copy;
    return handle;
}

void AaGpuDurCopyFree(AaGpuDur* handle)
{
    if (!handle)
        return aaReport(aaCodeDurationInvalid, "Handle is null.");
    if (handle->writable())
        return aaReport(aaCodeDurationInvalid, "Provided handle not handle to counter copy.");
    // Deleted directly, since the cloned reference count says nothing about the copy's own handle.
    delete handle->duration;
    delete handle;
}

u32 AaGpuDurGetChildNameSet(const char* prefix, AaGpuLinkedQueue** set)
{
    return prefix && set ? durations().names(prefix, set) : 0;
}

char* AaGpuDurGetNextName(AaGpuLinkedQueue* set)
{
    return static_cast<char*>(AaGpuLinkedQueuePopFront(set));
}

void AaGpuDurFreeChildNameSet(AaGpuLinkedQueue* set)
{
    if (set)
        AaMemUnRef(&set);
}

// Durations need no preparation or clean-up at start and stop, so these four steps are empty.
void AaGpuDurCeInit() {}
void AaGpuDurEeInit() {}
void AaGpuDurEeUnInit() {}
void AaGpuDurCeUnInit() {}
