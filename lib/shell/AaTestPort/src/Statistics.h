// Measures the time and the size of a connection's sends or receives, and prints them block by block.
#pragma once
#include "TestPort.h"

namespace testPort {
// These two R&D parameters have no names.
inline bool statisticsAreOn()
{
    return AaConfigRadGetValue(0x3F001C) != 0;
}
inline u32 statisticsBlockSize()
{
    return std::clamp(AaConfigRadGetValue(0x3F001D), 100u, 1000u);
}

struct Extremes {
    u32 leastBytes = 0, mostBytes = 0;
    u64 leastTime = 0, mostTime = 0; // nanoseconds

    void include(const Extremes& other)
    {
        *this = {std::min(leastBytes, other.leastBytes), std::max(mostBytes, other.mostBytes),
                 std::min(leastTime, other.leastTime), std::max(mostTime, other.mostTime)};
    }
};
constexpr Extremes noTransferYet{8192, 0, 1'000'000'000, 0};

class StatisticsBlock {
public:
    // Returns true when the block is full.
    bool add(u32 bytes, u64 time, u32 capacity)
    {
        const Extremes sample{bytes, bytes, time, time};
        if (count_++)
            extremes_.include(sample);
        else
            extremes_ = sample;
        bytes_ += bytes;
        time_ += time;
        return count_ >= capacity;
    }
    // Prints the block and starts the next one.
    Extremes finish(const char* direction, const char* name)
    {
        using Long = unsigned long long;
        print.dbg("%s(): Stats for last %u '%s' for %s : Max bytes = %u, Min bytes = %u, Avg bytes = %u, max "
                  "time = %llu nanoSec, min time = %llu nanoSec, Avg time = %llu nanoSec",
                  "aaTestPortRB_printStats", count_, direction, name, extremes_.mostBytes,
                  extremes_.leastBytes, u32(bytes_ / count_), Long(extremes_.mostTime),
                  Long(extremes_.leastTime), Long(time_ / count_));
        return std::exchange(*this, {}).extremes_;
    }

private:
    Extremes extremes_;
    u32 count_ = 0;
    u64 bytes_ = 0, time_ = 0;
};
} // namespace testPort
