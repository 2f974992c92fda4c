// Limits a warning that may repeat: the first one is printed at once, then one in ten seconds (or another
// pause) with the number of events since.
//
//     if (const u32 count = lost_.count())
//         print.wrn("%u message(s) lost, the last ...", count, ...);
#pragma once
#include "AaClock.h"
#include <atomic>

class AaRarely {
public:
    // Counts one event. Returns the number of events to report now, or 0 if it is too early.
    u32 count(u64 pause = 10 * aaSecond)
    {
        ++unreported_;
        const u64 now = aaNow();
        u64 due = next_;
        return now >= due && next_.compare_exchange_strong(due, now + pause) ? unreported_.exchange(0) : 0;
    }

private:
    std::atomic<u64> next_{0};
    std::atomic<u32> unreported_{0};
};

// Limits a warning separately for each subject, such as a receiver. If there are many subjects, some share
// one of the 256 limits. A forked child may use it, too, because it takes no lock and allocates nothing.
class AaRarelyEach {
public:
    u32 count(u64 subject, u64 pause = 10 * aaSecond)
    {
        return limits_[subject * 0x9E3779B97F4A7C15 >> 56].count(pause);
    }

private:
    AaRarely limits_[256];
};
