// For a warning about what may happen again and again: the first time at once, then one for all of ten
// seconds, or of another pause.
//
//     if (const u32 count = lost_.count())
//         print.wrn("%u message(s) lost, the last ...", count, ...);
#pragma once
#include "AaClock.h"
#include <atomic>

class AaRarely {
public:
    // How many are to be told now; 0: not yet.
    u32 count(u64 pause = 10 * aaSecond)
    {
        ++untold_;
        const u64 now = aaNow();
        u64 due = next_;
        return now >= due && next_.compare_exchange_strong(due, now + pause) ? untold_.exchange(0) : 0;
    }

private:
    std::atomic<u64> next_{0};
    std::atomic<u32> untold_{0};
};
