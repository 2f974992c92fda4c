// Attaches and detaches pools. A pool id stays reserved for its name while the process has the pool attached,
// so that the same name gets the same id.
#include "Pools.h"
#include "AaGuards.h"
#include "AaWire.h"

#include <algorithm>
#include <cstring>
#include <iterator>

SAaMemPrivPoolHndlr aaMemPools[aaMemGroups][aaMemPoolsPerGroup];
TAaMemEventListener aaMemListeners[EAaMemEvent_NbrOf];

namespace {
constexpr u32 nameSize = sizeof(SAaMemPrivPoolHndlr::name);

struct Reservation {
    u32 poolId;
    i32 count; // 0 if the entry is free
    char name[nameSize];
};
Reservation reservations[27];

// Guards the tables of this process; nothing is printed under it.
constinit std::mutex lock;

TAaMemEventListener installedListeners[EAaMemEvent_NbrOf], restingListeners[EAaMemEvent_NbrOf];

void publishListener(u32 event)
{
    const TAaMemEventListener listener = installedListeners[event];
    __atomic_store_n(&aaMemListeners[event], listener != restingListeners[event] ? listener : nullptr,
                     __ATOMIC_RELEASE);
}

bool sameName(const char* stored, const char* name)
{
    return strncmp(stored, name, nameSize - 1) == 0;
}

Reservation* findReservation(u32 poolId)
{
    auto* end = std::end(reservations);
    auto* found = std::find_if(reservations, end, [&](auto& r) { return r.count > 0 && r.poolId == poolId; });
    return found != end ? found : nullptr;
}

u32 queryFreePoolId(const char* name)
{
    if (name != nullptr)
        for (const Reservation& r : reservations)
            if (r.count > 0 && sameName(r.name, name))
                return r.poolId;
    for (u32 id = 0x10000; (id & 0xFFFF) != 0xFFFF; ++id)
        if (findReservation(id) == nullptr)
            return id;
    return AAMEM_INVALID_POOL_ID;
}

EAaMemRet reserve(u32 poolId, const char* name)
{
    if (Reservation* live = findReservation(poolId)) {
        if (name != nullptr && !sameName(live->name, name))
            return EAaMemRet_NameMismatch;
        ++live->count;
        return EAaMemRet_Ok;
    }
    for (Reservation& r : reservations) {
        if (r.count > 0)
            continue;
        r = {poolId, 1, {}};
        if (name != nullptr)
            aaCopyText(r.name, name);
        return EAaMemRet_Ok;
    }
    return EAaMemRet_NoPoolId;
}

void dropReservation(Reservation* reservation)
{
    if (--reservation->count == 0)
        *reservation = {};
}

EAaMemRet attach(u32& poolId, const char* name, const SAaMemPoolHandler& handler)
{
    if (poolId == 0 || (poolId & 0xFFFF) == 0xFFFF) {
        poolId = queryFreePoolId(name);
        if (poolId == AAMEM_INVALID_POOL_ID)
            return EAaMemRet_NoPoolId;
    } else if ((poolId & 0xFFFF) == 0xFFFE) {
        poolId = 0;
    }
    SAaMemPrivPoolHndlr* pool = aaMemPool(poolId);
    if (pool == nullptr)
        return EAaMemRet_InvalidPool;
    const EAaMemRet result = reserve(poolId, name);
    if (result != EAaMemRet_Ok)
        return result;
    if (pool->name[0] == '\0' && name != nullptr)
        aaCopyText(pool->name, name);
    pool->poolId = poolId;
    if (pool->attachCount == 0)
        pool->handler = handler;
    __atomic_store_n(&pool->attachCount, pool->attachCount + 1, __ATOMIC_RELEASE);
    return EAaMemRet_Ok;
}
} // namespace

void aaMemPoolsClear()
{
    AaMutexLock critical(lock);
    memset(aaMemPools, 0, sizeof aaMemPools);
    memset(reservations, 0, sizeof reservations);
}

u32 AaMemSysGetPrivPoolHndlr(u32 poolId, SAaMemPrivPoolHndlr** record)
{
    *record = aaMemPool(poolId);
    return *record != nullptr ? EAaMemRet_Ok : EAaMemRet_InvalidPool;
}

EAaMemRet AaMemPoolAttach(u32* poolId, const char* name, const SAaMemPoolHandler* handler)
{
    if (poolId == nullptr || handler == nullptr) {
        AaMemSysExceptionRaise(
            0, nullptr, 0, "AaMemPoolAttach - NULL pointer (poolId = 0x%X, poolHndlr = 0x%X)",
            u32(reinterpret_cast<uintptr_t>(poolId)), u32(reinterpret_cast<uintptr_t>(handler)));
        return EAaMemRet_NullPointer;
    }
    EAaMemRet result;
    {
        AaMutexLock critical(lock);
        result = attach(*poolId, name, *handler);
    }
    if (result != EAaMemRet_Ok)
        AaMemSysExceptionRaise(1, nullptr, 0, "AaMemPoolAttach - Pool '%s' allocation failed",
                               name != nullptr ? name : "unnamed");
    AaMemPoolEventHandle(EAaMemEvent_PoolAttach, aaMemPool(*poolId), nullptr, 0);
    return result;
}

EAaMemRet AaMemPoolDetach(u32 poolId)
{
    SAaMemPrivPoolHndlr* pool = aaMemPool(poolId);
    if (poolId <= AAMEM_POOL_MDM || pool == nullptr)
        return EAaMemRet_InvalidPool;
    AaMemPoolEventHandle(EAaMemEvent_PoolDetach, pool, nullptr, 0);
    AaMutexLock critical(lock);
    Reservation* reservation = findReservation(poolId);
    if (reservation == nullptr)
        return EAaMemRet_InvalidPool;
    dropReservation(reservation);
    __atomic_store_n(&pool->attachCount, pool->attachCount - 1, __ATOMIC_RELEASE);
    if (pool->attachCount == 0)
        pool->name[0] = '\0';
    return EAaMemRet_Ok;
}

EAaMemRet AaMemPoolInfoGet(u32 poolId, SAaMemPoolInfo* info)
{
    if (info == nullptr) {
        AaMemSysExceptionRaise(0, nullptr, 0, "AaMemPoolInfoGet - NULL pointer (poolInfo = 0x%X)", 0);
        return EAaMemRet_NullPointer;
    }
    *info = {};
    const SAaMemPrivPoolHndlr* pool = aaMemPool(poolId);
    if (pool == nullptr) {
        AaMemSysExceptionRaise(0, nullptr, 0, "AaMemPoolInfoGet - Defined pool %i not found", i32(poolId));
        return EAaMemRet_InvalidPool;
    }
    const SAaMemPoolHandler& handler = pool->handler;
    const u32 result = handler.info != nullptr ? handler.info(handler.opaque, info) : u32(EAaMemRet_Ok);
    memcpy(info->name, pool->name, nameSize);
    info->poolId = poolId;
    info->mode = handler.mode;
    info->kind = handler.kind;
    return EAaMemRet(result);
}

TAaMemEventListener AaMemEventListenerSet(u32 event, TAaMemEventListener listener)
{
    if (event >= EAaMemEvent_NbrOf)
        return nullptr;
    AaMutexLock critical(lock);
    const TAaMemEventListener previous = std::exchange(installedListeners[event], listener);
    publishListener(event);
    return previous;
}

void aaMemListenerRest(EAaMemEvent event, TAaMemEventListener listener)
{
    AaMutexLock critical(lock);
    restingListeners[event] = listener;
    publishListener(event);
}

static TAaMemEventListener listenerOf(u32 event)
{
    return event < EAaMemEvent_NbrOf ? __atomic_load_n(&aaMemListeners[event], __ATOMIC_ACQUIRE) : nullptr;
}

i32 AaMemBlockEventHandle(u32 event, SAaMemBlockHeader* header, SAaMemPrivPoolHndlr* pool, const char* file,
                          u32 line)
{
    const TAaMemEventListener listener = listenerOf(event);
    if (listener == nullptr || header == nullptr || pool == nullptr)
        return 0;
    const SAaMemEvent record = {event, file, line, header, pool};
    return listener(&record, header, pool, file, line);
}

i32 AaMemPoolEventHandle(u32 event, SAaMemPrivPoolHndlr* pool, const char* file, u32 line)
{
    const TAaMemEventListener listener = listenerOf(event);
    if (listener == nullptr || pool == nullptr)
        return 0;
    const SAaMemEvent record = {event, file, line, nullptr, pool};
    return listener(&record, pool, file, line);
}
