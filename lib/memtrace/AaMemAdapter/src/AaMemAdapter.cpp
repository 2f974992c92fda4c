/*
 * Starts and stops the adapter, and answers dumps and status queries. Start and stop depend on the
 * order of their steps, because the EUs can switch tracing on while they run. Dumps and queries
 * are refused unless the adapter runs. A dump writes through the functions of the caller's sink;
 * the queries convert the pool information of the memory system to status records.
 */
#include "AaConfigTagLock.h"
#include "AaMemSys.h"
#include "AaReport.h"
#include "AaTagValues.h"
#include "Eu/Eus.h"
#include "Pools.h"
#include "Switch.h"
#include "Trace/Tracing.h"
#include "Trace/Walks.h"

// The controller copies these records byte by byte into its answer, so their size is part of the
// message format: 9 fields of 4 bytes.
static_assert(sizeof(SAaMemAdapterPoolStatus) == 36);

using namespace aamemadapter;

namespace {

u32 refuseNull(const char* what)
{
    char text[80];
    snprintf(text, sizeof text, "User passed a null pointer for %s!", what);
    aaReport(aaCodeMemInvalid, text);
    return EAaMemAdapterRet_Refused;
}

// Returns false and leaves status unchanged if the pool doesn't exist.
bool readStatus(i32 poolId, SAaMemAdapterPoolStatus& status)
{
    SAaMemPoolInfo info;
    if (AaMemPoolInfoGet(u32(poolId), &info) == EAaMemRet_InvalidPool)
        return false;
    // The order must match the fields of the struct. The free size relates to the maximum, not to
    // the current size: with a maximum of 1000, a current size of 400 and 300 in use, it is 700.
    status = {u32(poolId),
              u32(info.currentSize),
              u32(info.maximumSize),
              u32(info.maximumSize - info.used),
              u32(info.biggestBlock),
              u32(info.peakUsed),
              u32(info.biggestFree),
              u32(info.allocations),
              u32(info.requested)};
    return true;
}

} // namespace

u32 AaMemAdapterCeInit(void)
{
    print.inf("Starting up at CE level ...");
    markAsMasterEe();
    return 0;
}

u32 AaMemAdapterEeInit(void)
{
    print.inf("Starting up at EE level ...");
    // A missing tag counts as 0, so the adapter is off by default.
    if (!aaTagU32(aaTagMemAdapterEnabled).value_or(0)) {
        print.inf("Disabled via config tags - set '%s' to 1 to enable", aaTagMemAdapterEnabled);
        return 0;
    }
    if (isRunning())
        return 0;
    startTracePool();
    AaMemAdapter_TracePool_aamem_EE_Init();
    // The EUs start last, because the controller can switch tracing on as soon as it runs.
    startEus();
    AaConfigTagSetU32("sys.mem.trace.online", 1);
    print.inf("... Up and Running at EE level");
    return 0;
}

u32 AaMemAdapterEeUninit(void)
{
    print.inf("Shutting down at EE level ...");
    if (!isRunning()) {
        print.inf("AaMemAdapter disabled - no need to shutdown");
        return 0;
    }
    // Goes first, so that the controller doesn't handle further messages or the end of its delay
    // during the shutdown.
    stopEus();
    {
        const AaConfigTagLock lock; // prevents another thread from switching tracing on
        stopTracePool();
    }
    Sink sink = logSink();
    // Must come before switchOff(), while the mode and the records are still those of the running
    // trace.
    if (activeMode() == Mode::AaMem)
        for (const i32 poolId : attachedPools())
            AaMemAdapter_TracePool_aamem_CheckPool(sink, poolId);
    switchOff();
    // Last: the free of a block that still has a record must be seen.
    AaMemAdapter_TracePool_aamem_EE_Uninit();
    print.inf("... Shutdown at EE level completed");
    return 0;
}

u32 AaMemAdapterDump(u32 dumpType, i32 poolId, SAaMemAdapterDumpConfig* config)
{
    if (!config)
        return refuseNull("dump configuration");
    // For the log and the file, this replaces the functions that the caller may have set. A user
    // sink must bring all three itself.
    if (config->kind == EAaMemAdapterDumpSink_SysLog)
        AaMemAdapter_DumpSysLogInit(config);
    else if (config->kind == EAaMemAdapterDumpSink_File)
        AaMemAdapter_DumpFileInit(config);
    else if (config->kind != EAaMemAdapterDumpSink_User || !config->open || !config->close || !config->write)
        return EAaMemAdapterRet_Refused;
    if (!isRunning())
        return EAaMemAdapterRet_Refused;
    u32 result = EAaMemAdapterRet_Ok;
    // From here on there is no early return, so the sink is closed even if the dump type is
    // refused.
    config->open(config, dumpType, poolId);
    if (!hasDump())
        config->write(config, "No allocation traces available (allocation tracing is disabled at dump time)");
    else if (dumpType == 0 || dumpType == AAMEMADAPTER_DUMP_TYPE_ALLOCATIONS)
        dumpTraces(*config, poolId);
    else
        result = EAaMemAdapterRet_Refused;
    config->close(config);
    return result;
}

u32 AaMemAdapterQuery(i32 poolId, SAaMemAdapterPoolStatus** statusArray, size_t* poolCount)
{
    if (!statusArray || !poolCount)
        return refuseNull(!statusArray ? "status array reference" : "pool count reference");
    *statusArray = nullptr;
    *poolCount = 0;
    if (!isRunning())
        return EAaMemAdapterRet_Refused;
    // A single pool id gets Ok with a NULL array and a count of 0.
    if (poolId != AAMEMADAPTER_ALL_POOLS)
        return EAaMemAdapterRet_Ok;
    const std::vector<i32> ids = attachedPools();
    *statusArray = static_cast<SAaMemAdapterPoolStatus*>(
        AaMemAlloc(AAMEM_POOL_BDM, u32(ids.size() * sizeof(SAaMemAdapterPoolStatus))));
    if (!*statusArray)
        return EAaMemAdapterRet_NoMemory;
    // The count is also the position for the next record. If a pool has vanished since the list
    // was made, it adds 0 and its place is used again: with ids 3, 5 and 9, of which 5 is gone,
    // the records of 3 and 9 land at 0 and 1.
    for (const i32 id : ids)
        *poolCount += readStatus(id, (*statusArray)[*poolCount]);
    return EAaMemAdapterRet_Ok;
}

// Unlike the query above, this one leaves both outputs unchanged if it fails.
u32 AaMemAdapterOnePoolQuery(i32 poolId, SAaMemAdapterPoolStatus* status, size_t* poolCount)
{
    if (!status || !poolCount)
        return refuseNull(!status ? "status reference" : "pool count reference");
    if (!isRunning())
        return EAaMemAdapterRet_Refused;
    if (!readStatus(poolId, *status))
        return EAaMemAdapterRet_NoSuchPool;
    *poolCount = attachedPools().size();
    return EAaMemAdapterRet_Ok;
}
