// The table of attached pools. It is read without a lock, because a pool is attached before any thread can
// have one of its blocks.
#pragma once
#include "AaMemSys.h"

constexpr u32 aaMemGroups = 10, aaMemPoolsPerGroup = 27;
extern SAaMemPrivPoolHndlr aaMemPools[aaMemGroups][aaMemPoolsPerGroup];

// Returns nullptr for an impossible id.
inline SAaMemPrivPoolHndlr* aaMemPool(u32 poolId)
{
    const u32 group = poolId >> 16, index = poolId & 0xFFFF;
    return group < aaMemGroups && index < aaMemPoolsPerGroup ? &aaMemPools[group][index] : nullptr;
}

inline bool aaMemPoolAttached(const SAaMemPrivPoolHndlr* pool)
{
    return __atomic_load_n(&pool->attachCount, __ATOMIC_ACQUIRE) != 0;
}

void aaMemPoolsClear();

extern TAaMemEventListener aaMemListeners[EAaMemEvent_NbrOf];

inline bool aaMemListens(u32 event)
{
    return __atomic_load_n(&aaMemListeners[event], __ATOMIC_RELAXED) != nullptr;
}

inline i32 aaMemBlockEvent(u32 event, SAaMemBlockHeader* header, SAaMemPrivPoolHndlr* pool)
{
    return __builtin_expect(aaMemListens(event), 0) ? AaMemBlockEventHandle(event, header, pool, nullptr, 0)
                                                    : 0;
}
