// Pool 0, the process heap. Its operations are inline, so that the fast path needs no call. A guard byte
// after the payload shows whether a caller wrote beyond the end.
#pragma once
#include "AaMem.h"

#include <cstdlib>

constexpr u8 aaMemHeapGuard = 'P';
constexpr size_t aaMemHeapGuardRoom = 4;

inline void* aaMemHeapAlloc(void*, u32 total, u32)
{
    auto* block = static_cast<u8*>(malloc(size_t(total) + aaMemHeapGuardRoom));
    if (__builtin_expect(block != nullptr, 1))
        block[total] = aaMemHeapGuard;
    return block;
}

inline u32 aaMemHeapCheck(void*, SAaMemBlockHeader* header)
{
    return reinterpret_cast<u8*>(header + 1)[header->size] == aaMemHeapGuard ? EAaMemRet_Ok
                                                                             : EAaMemRet_InvalidBlock;
}

inline void aaMemHeapFree(SAaMemBlockHeader** header)
{
    free(*header);
}
