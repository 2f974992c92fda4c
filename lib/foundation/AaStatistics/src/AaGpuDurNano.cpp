/*
 * Measures intervals on the monotonic clock and keeps them as a list of nanosecond differences. A
 * successful stop() appends the time since the last start(); minimum, maximum, average and total
 * are computed from that list on request. getTimeFromStart() reads the clock again and leaves the
 * list alone.
 */
#include "AaFeaturePrint.h"
#include "AaStatistics.h"
#include <algorithm>
#include <cerrno>
#include <numeric>

static constexpr AaFeaturePrint print{aaRadKey("Statistics")};

static bool readClock(timespec& time, const char* caller)
{
    if (clock_gettime(CLOCK_MONOTONIC, &time) == 0)
        return true;
    print.err("%s: clock_gettime failed, errno = %d", caller, errno);
    return false;
}

static u64 nanoseconds(const timespec& from, const timespec& to)
{
    // The nanosecond part may be negative and the seconds make up for it: 1.9 s to 2.1 s gives
    // 1000000000 + 100000000 - 900000000 = 200000000.
    return u64((to.tv_sec - from.tv_sec) * 1000000000 + to.tv_nsec - from.tv_nsec);
}

static u64 scaled(u64 time, EAaSysTimeScale scale, const char* caller)
{
    static constexpr u64 divisors[] = {0, 1, 1000, 1000000, 1000000000};
    // Keeps the index inside the table and away from entry 0, which would divide by zero; ticks
    // are therefore refused.
    if (scale >= EAaSysTimeScale_Nanoseconds && scale <= EAaSysTimeScale_Seconds)
        return time / divisors[scale];
    print.err("%s: FAILED invalid scale=%d", caller, scale);
    return 0;
}

bool AaGpuDurNano::storedAny(const char* caller) const
{
    if (!differences_.empty())
        return true;
    print.err("%s: called when no time diffs stored", caller);
    return false;
}

bool AaGpuDurNano::start()
{
    if (readClock(start_, "start"))
        return true;
    start_ = {};
    return false;
}

bool AaGpuDurNano::stop()
{
    if (!readClock(stop_, "stop")) {
        // Leaves an empty interval and stores nothing, so a failed read does not enter the
        // statistics.
        stop_ = start_;
        return false;
    }
    differences_.push_back(nanoseconds(start_, stop_));
    return true;
}

u64 AaGpuDurNano::getMin() const
{
    return storedAny("getMin") ? std::ranges::min(differences_) : 0;
}
u64 AaGpuDurNano::getMax() const
{
    return storedAny("getMax") ? std::ranges::max(differences_) : 0;
}

u64 AaGpuDurNano::getAvg() const
{
    return storedAny("getAvg")
               ? std::accumulate(differences_.begin(), differences_.end(), u64(0)) / differences_.size()
               : 0;
}

u64 AaGpuDurNano::getTimeFromStart(EAaSysTimeScale scale) const
{
    timespec now;
    // UINT64_MAX means that the clock could not be read; 0 can be a refused scale or a time below
    // one unit.
    return readClock(now, "getTimeFromStart") ? scaled(nanoseconds(start_, now), scale, "getTimeFromStart")
                                              : UINT64_MAX;
}

u64 AaGpuDurNano::getTime(EAaSysTimeScale scale) const
{
    return storedAny("getTime")
               ? scaled(std::accumulate(differences_.begin(), differences_.end(), u64(0)), scale, "getTime")
               : 0;
}
