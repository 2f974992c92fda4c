/*
 * Reads the tracer's settings from R&D parameters and tags, and works out how many records fit
 * into each pool. A table describes the numeric settings with their tags and limits;
 * readConfiguration() fetches all parameters in one call and then takes the values in table order.
 * The capacity follows from these values, so it has to be asked for after a successful read.
 */
#include "Config.h"
#include "AaConfigRad.h"
#include "AaFile.h"
#include "AaSysCom.h"
#include "AaTagValues.h"

namespace aaallocationtrace {
namespace {

struct Setting {
    u32 key;
    const char* tag;
    u32 least, most; // for other values, the default applies
};
constexpr u32 any = 0xFFFFFFFF;
// The order must match the calls of next() in readConfiguration(). A new entry in the middle would
// shift all later values into the wrong fields.
constexpr Setting settings[] = {
    {aaRadKey("AaAllocationTraceMode"), "qox.service.aaallocationtrace.trace.mode", 0, modeHeapProfile},
    {aaRadKey("AaAllocationTracePoolMemoryQuota"), "qox.service.aaallocationtrace.pool.memory.quota",
     0x100000, any},
    {aaRadKey("AaAllocationTracePoolCount"), "qox.service.aaallocationtrace.pools.count", 1, any},
    {aaRadKey("AaAllocationTraceCompressedPoolMemoryQuota"),
     "qox.service.aaallocationtrace.compressed.pools.memory.quota", 0, any},
    {aaRadKey("AaAllocationTraceCallStackDepth"), "qox.service.aaallocationtrace.call.stack.depth", 0,
     maxCallStackDepth},
    {aaRadKey("AllocationTimestampEnabled"), "qox.service.aaallocationtrace.allocation.timestamp.enabled", 0,
     1}};
constexpr u32 settingCount = std::size(settings);

// A parameter that was set wins over the tag, and the tag wins over the parameter's current value.
// The default isn't checked against the limits.
u32 valueOf(const Setting& setting, const SAaConfigRadParamData& parameter)
{
    const u32 value =
        parameter.setMask ? parameter.currentValue : aaTagU32(setting.tag).value_or(parameter.currentValue);
    return value >= setting.least && value <= setting.most ? value : parameter.defaultValue;
}

} // namespace

EAaAllocationTraceRet Config::readConfiguration()
{
    SAaConfigRadParamData parameters[settingCount] = {};
    // The low half of a key selects the parameter. The high half is the domain, which is requested
    // once for all of them.
    for (u32 i = 0; i < settingCount; ++i)
        parameters[i].tag = settings[i].key & 0xFFFF;
    u32 count = settingCount;
    SAaConfigRadParamData* records = parameters;
    if (const u32 result =
            AaConfigRadGetLocalValues(print.featureId >> 16, AASYSCOM_NODE_LOCAL, &count, &records)) {
        print.err("%s(): Failed to read configuration (ret = %u)!", __func__, result);
        return EAaAllocationTraceRet_ConfError;
    }
    auto next = [&, i = -1]() mutable { return ++i, valueOf(settings[i], parameters[i]); };
    mode = next();
    poolMemoryQuota = next();
    // Setting the lowest bit makes the number of heap pools odd: 4 becomes 5, and 7 with the extra
    // pools. The limit keeps the sum from overflowing: 0xFFFFFFFD + 2 just fits.
    poolCount = (std::min(next(), any - extraPools) | 1) + extraPools;
    compressedPoolMemoryQuota = next();
    callStackDepth = std::min(next(), maxCallStackDepth); // the default may be too large as well
    // In a heap profile, only the time shows that a block was freed.
    allocationTimestampEnabled = next() != 0 || mode == modeHeapProfile;
    configurePath();
    if (mode == modeOff) {
        print.wrn("%s(): Allocation trace mode is set to disabled!", __func__);
        return EAaAllocationTraceRet_ConfError;
    }
    startTime = time(nullptr);
    return EAaAllocationTraceRet_Ok;
}

void Config::configurePath()
{
    const auto path = aaTagText(fileLocationTag);
    if (path && AaFileDirExists(path->c_str()))
        fileLocation = *path;
    else if (path)
        print.wrn("%s(): Allocation trace path tag is incorrect, using default %s", __func__,
                  fileLocation.c_str());
}

u32 Config::poolCapacity() const
{
    // The bytes that count towards the quota.
    constexpr u64 tracer = 320, pool = 120, slot = 40, times = 16, frame = 8;
    const u64 fixed = tracer + pool * poolCount;
    if (fixed >= poolMemoryQuota)
        return 0;
    const u64 record = slot + frame * callStackDepth + (allocationTimestampEnabled ? times : 0);
    // With a quota of 0x100000, 7 pools, depth 10 and timestamps, fixed is 320 + 840 = 1160 and a
    // record takes 40 + 80 + 16 = 136 bytes. 1047416 / 952 gives 1100, which is even, so the
    // result is 1099. If not even one record per pool fits, it stays 0.
    const u32 capacity = u32((poolMemoryQuota - fixed) / (poolCount * record));
    return capacity != 0 && capacity % 2 == 0 ? capacity - 1 : capacity;
}

} // namespace aaallocationtrace
