#pragma once
#include "AaAllocationTrace.h"
#include "AaFeaturePrint.h"
#include <ctime>
#include <string>

namespace aaallocationtrace {

constexpr AaFeaturePrint print{aaRadKey("AaAllocationTrace")};
constexpr u32 maxCallStackDepth = 100;
constexpr char fileLocationTag[] = "qox.service.aaallocationtrace.file.location";

enum TraceMode : u32 { modeOff = 0, modeLeakDetect = 1, modeHeapProfile = 2 };

struct Config {
    // The pools of mappings and of frees without a record follow an odd number of heap pools.
    static constexpr u32 extraPools = 2;

    u32 mode = modeOff;
    u32 poolMemoryQuota = 0;
    u32 poolCount = 0; // with the extra pools
    u32 compressedPoolMemoryQuota = 0;
    u32 callStackDepth = 0;
    bool allocationTimestampEnabled = false;
    std::string fileLocation = "/ram/";
    time_t startTime = 0;

    // Each number is its R&D parameter or, while that is at its default, its tag.
    EAaAllocationTraceRet readConfiguration();
    // Records for each pool; 0 when the quota is too small for so many pools.
    u32 poolCapacity() const;

private:
    void configurePath();
};

} // namespace aaallocationtrace
