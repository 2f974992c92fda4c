// Pool 0, the process heap. Its operations stand here so that the common road takes them without a call. A
// block ends with a byte behind its payload that tells whether somebody wrote too far.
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
