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
    // Two extra pools follow an odd number of heap pools: one for mappings, one for frees without a record.
    static constexpr u32 extraPools = 2;

    u32 mode = modeOff;
    u32 poolMemoryQuota = 0;
    u32 poolCount = 0; // includes the extra pools
    u32 compressedPoolMemoryQuota = 0;
    u32 callStackDepth = 0;
    bool allocationTimestampEnabled = false;
    std::string fileLocation = "/ram/";
    time_t startTime = 0;

    // Reads each number from its R&D parameter, or from its tag if the parameter has its default value.
    EAaAllocationTraceRet readConfiguration();
    // Returns the number of records for each pool, or 0 when the quota is too small.
    u32 poolCapacity() const;

private:
    void configurePath();
};

} // namespace aaallocationtrace
