#include "CBipBuffer.h"

#include <algorithm>
#include <cstring>

static_assert(sizeof(CBipBuffer) == 28);

static CBipBuffer* header(void* buffer)
{
    return static_cast<CBipBuffer*>(buffer);
}
static u8* data(CBipBuffer* b)
{
    return reinterpret_cast<u8*>(b + 1);
}

static u8* reserve(CBipBuffer* b, u32 start, u32 size)
{
    b->startReserved = start;
    b->reserved = size;
    return data(b) + start;
}

// Clears memory, but writes only where it is not zero already. New memory and new files are zero, and each
// written page would cost memory or disk traffic.
static void clear(u8* bytes, u32 size)
{
    static constexpr u8 zeroes[4096] = {};
    for (u32 at = 0, step; at < size; at += step) {
        step = std::min(size - at, u32(sizeof zeroes));
        if (memcmp(bytes + at, zeroes, step) != 0)
            memset(bytes + at, 0, step);
    }
}

i32 CBipBuffer_Construct(void* buffer, u32 total)
{
    CBipBuffer* b = header(buffer);
    *b = {};
    b->dataSize = total > sizeof *b ? total - u32(sizeof *b) : 0;
    clear(data(b), b->dataSize);
    return 0;
}

void CBipBuffer_Destroy(void* buffer)
{
    *header(buffer) = {};
}

u8* CBipBuffer_Reserve(void* buffer, u32 size)
{
    CBipBuffer* b = header(buffer);
    if (b->sizeB != 0) {
        const u32 room = b->startA - b->startB - b->sizeB;
        return room != 0 && room >= size ? reserve(b, b->startB + b->sizeB, size) : nullptr;
    }
    const u32 roomBehind = b->dataSize - b->startA - b->sizeA;
    if (roomBehind != 0 && roomBehind >= size)
        return reserve(b, b->startA + b->sizeA, size);
    if (b->startA == 0 || b->dataSize < size || (b->sizeA != 0 && b->startA < size))
        return nullptr;
    if (b->sizeA == 0)
        b->startA = 0;
    return reserve(b, 0, size);
}

u8* CBipBuffer_ReserveVariable(void* buffer, u32 max, u32* got)
{
    CBipBuffer* b = header(buffer);
    const u32 end = b->sizeB != 0 ? b->startB + b->sizeB : 0;
    const u32 size = std::min(max, b->startA - end);
    *got = size;
    return size != 0 ? reserve(b, end, size) : nullptr;
}

void CBipBuffer_Commit(void* buffer, u32 size)
{
    CBipBuffer* b = header(buffer);
    const u32 committed = std::min(size, b->reserved);
    if (committed != 0) {
        if (b->sizeA == 0 && b->sizeB == 0) {
            b->startA = b->startReserved;
            b->sizeA = committed;
        } else if (b->startReserved == b->startA + b->sizeA) {
            b->sizeA += committed;
        } else {
            if (b->sizeB == 0) // otherwise startB has no meaning, and may be damaged in a file
                b->startB = b->startReserved;
            b->sizeB += committed;
        }
    }
    b->startReserved = b->reserved = 0;
}

u8* CBipBuffer_Get(void* buffer, u32* size)
{
    CBipBuffer* b = header(buffer);
    *size = b->sizeA;
    return b->sizeA != 0 ? data(b) + b->startA : nullptr;
}

void CBipBuffer_Decommit(void* buffer, u32 size)
{
    CBipBuffer* b = header(buffer);
    if (size >= b->sizeA && b->sizeB != 0) {
        b->startA = b->startB;
        b->sizeA = b->sizeB;
        b->startB = b->sizeB = 0;
    } else {
        size = std::min(size, b->sizeA);
        b->sizeA -= size;
        b->startA += size;
    }
}

u32 CBipBuffer_HowMuchData(const void* buffer)
{
    auto* b = static_cast<const CBipBuffer*>(buffer);
    return b->sizeA + b->sizeB;
}

void CBipBuffer_GetStatistics(const void* buffer, SBipBufferStatistics* statistics)
{
    auto* b = static_cast<const CBipBuffer*>(buffer);
    const u32 behind = b->dataSize - b->startA - b->sizeA;
    *statistics = b->sizeB != 0
                      ? SBipBufferStatistics{b->sizeA + b->sizeB, b->startA - b->startB - b->sizeB, behind}
                      : SBipBufferStatistics{b->sizeA, behind, 0};
}
