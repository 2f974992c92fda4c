/*
 * Puts one listener in front of those that pooled memory already has, and uses its events to feed
 * the block trace and the list of attached pools. Init saves the old listeners, eventListener()
 * passes events other than frees on to them, and Uninit puts them back. The pool list lives in the
 * locked state shared with the rest of the adapter, where attachedPools() reads it.
 */
#include "Pools.h"
#include "AaMemSys.h"
#include "AaTagValues.h"
#include "Trace/Tracing.h"
#include "Trace/Walks.h"

namespace aamemadapter {
namespace {

constexpr char listenerTag[] = "qox.service.aamemadapter.listener.enable";
constexpr u32 listenerDefault = 3;

constinit std::atomic<bool> isInstalled{false};
constinit std::atomic<TAaMemEventListener> oldListeners[EAaMemEvent_NbrOf];

void tell(const char* step, const char* what, const SAaMemEvent& event)
{
    print.inf("%s: Pool [%s] %i (0x%X) %s at (%s:%i)", step, event.pool->name, event.pool->poolId,
              event.pool->poolId, what, event.file ? event.file : "(null)", event.line);
}

void attach(i32 poolId)
{
    const LockedState locked;
    // A pool that is already attached stays untouched. One that comes back starts afresh but keeps
    // its high-water mark.
    if (PoolInfo& pool = locked->pools[poolId]; !pool.isAttached)
        pool = {.isAttached = true, .highWaterMark = pool.highWaterMark};
}

void detach(i32 poolId)
{
    // The temporary lock ends with this condition, so the check and the cleanup below run without
    // it. The exchange makes a second detach of the same pool return here.
    if (!std::exchange(LockedState()->pools[poolId].isAttached, false) || activeMode() != Mode::AaMem)
        return;
    Sink sink = logSink();
    AaMemAdapter_TracePool_aamem_CheckPool(sink, poolId);
    AaMemAdapter_TracePool_aamem_CleanupPool(poolId);
}

i32 eventListener(const SAaMemEvent* event, ...)
{
    const bool isTracing = activeMode() == Mode::AaMem;
    // A free ends here and isn't passed on. The result is nonzero only if tracing is on and
    // pooledBlockFreed() returns true.
    if (event->event == EAaMemEvent_Free) {
        const bool isKept = isTracing && pooledBlockFreed(*event);
        keepFrame();
        return isKept;
    }
    if (event->event == EAaMemEvent_Alloc && isTracing) {
        pooledBlockAllocated(*event);
    } else if (event->event == EAaMemEvent_PoolAttach && isRunning()) {
        tell("AaMemAdapter_PoolInfoTable_Attach", "attached", *event);
        attach(i32(event->pool->poolId));
    } else if (event->event == EAaMemEvent_PoolDetach && isRunning()) {
        tell("AaMemAdapter_PoolInfoTable_Detach", "detached", *event);
        // The event still counts the attachment that is going away, so 1 means the last one. At 2
        // the pool stays in the list.
        if (event->pool->attachCount == 1)
            detach(i32(event->pool->poolId));
    }
    const TAaMemEventListener previous = oldListeners[event->event];
    if (!previous)
        return 0;
    // The old listener takes variable arguments, so the header is passed only for events that have
    // one. Otherwise the pool comes first.
    return event->header ? previous(event, event->header, event->pool, event->file, event->line)
                         : previous(event, event->pool, event->file, event->line);
}

} // namespace

void AaMemAdapter_TracePool_aamem_EE_Init()
{
    for (const u32 poolId : {AAMEM_POOL_BDM, AAMEM_POOL_SDM, AAMEM_POOL_MDM})
        attach(i32(poolId));
    const u32 setting = aaTagU32(listenerTag).value_or(listenerDefault);
    print.inf("%s: config tag %s is set to %u", __func__, listenerTag, setting);
    // Zero leaves the old listeners in place, though the three pools above are already listed. A
    // missing tag counts as 3 and installs the listener.
    if (setting == 0)
        return;
    for (u32 event = 0; event < EAaMemEvent_NbrOf; ++event)
        oldListeners[event] = AaMemEventListenerSet(event, eventListener);
    isInstalled = true;
    // Needs oldListeners to be filled, because it keeps allocation events on if an old listener
    // wants them.
    listenToBlocks(false);
    print.inf("Pool trace - heap trace event listener enabled");
}

void AaMemAdapter_TracePool_aamem_EE_Uninit()
{
    // Does nothing if the listener was never installed or is already removed, so empty entries
    // can't overwrite the listeners in place.
    if (!isInstalled.exchange(false))
        return;
    for (u32 event = 0; event < EAaMemEvent_NbrOf; ++event)
        AaMemEventListenerSet(event, oldListeners[event]);
    print.inf("Pool trace - heap trace event listener disabled");
}

bool AaMemAdapter_TracePool_aamem_IsListenerEnabled()
{
    return isInstalled;
}

void listenToBlocks(bool isWanted)
{
    const auto restUnless = [](EAaMemEvent event, bool isNeeded) {
        aaMemListenerRest(event, isNeeded ? nullptr : eventListener);
    };
    // Old listeners don't matter here, since eventListener() doesn't pass frees on.
    restUnless(EAaMemEvent_Free, isWanted);
    restUnless(EAaMemEvent_Alloc, isWanted || oldListeners[EAaMemEvent_Alloc].load());
    restUnless(EAaMemEvent_Ref, oldListeners[EAaMemEvent_Ref].load());
    restUnless(EAaMemEvent_UnRef, oldListeners[EAaMemEvent_UnRef].load());
}

// Returns a copy of the ids, so callers can work through the pools without the lock.
// dumpPoolStatistics() takes it again for each pool.
std::vector<i32> attachedPools()
{
    std::vector<i32> ids;
    const LockedState locked;
    for (const auto& [id, pool] : locked->pools)
        if (pool.isAttached)
            ids.push_back(id);
    return ids;
}

} // namespace aamemadapter
