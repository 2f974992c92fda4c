// Slabs of equal slots. A released slot goes to the end of the free list, so that a stale pointer to it stays
// harmless as long as possible.
#include "AaMemHeaps.h"
#include "AaMemSys.h"
#include "AaSemLock.h"

#include <cstddef>

#define FILE_NAME "IfAaMemPoolImpl_Slab"

using Link = SAaMemSlabLink;
static_assert(sizeof(AaMemSlab) == 40 && offsetof(AaMemSyncSlab, control) == 16);

static void report(const char* text, i32 line)
{
    AaMemSysExceptionRaise(0, FILE_NAME, line, "%s", text);
}

static void append(Link* list, Link* slot)
{
    slot->prev = list->prev;
    slot->next = list;
    list->prev->next = slot;
    list->prev = slot;
}

static void remove(Link* slot)
{
    slot->prev->next = slot->next;
    slot->next->prev = slot->prev;
}

// The distance between slots, which start at multiples of 4.
static u64 strideOf(u32 dataSize)
{
    return (u64(dataSize) + 3) / 4 * 4 + sizeof(Link);
}

static u32 addSlots(AaMemSlab* slab, void* area, u32 size)
{
    const u64 stride = strideOf(slab->dataSize);
    u8* slot = static_cast<u8*>(area);
    for (u64 left = size / stride; left > 0; --left, slot += stride)
        append(&slab->free, reinterpret_cast<Link*>(slot));
    return size < stride;
}

u32 AaMemSlabPoolInit(AaMemSlab* slab, u32 areaSize, u32 dataSize)
{
    if (areaSize < sizeof *slab || areaSize - sizeof *slab < strideOf(dataSize))
        return 1;
    *slab = {{&slab->free, &slab->free}, {&slab->used, &slab->used}, dataSize, 0};
    return addSlots(slab, slab + 1, areaSize - u32(sizeof *slab));
}

u32 AaMemSlabPoolExtend(AaMemSlab* slab, void* area, u32 size)
{
    return addSlots(slab, area, size);
}

void* AaMemSlabPoolAlloc(AaMemSlab* slab)
{
    Link* slot = slab->free.next;
    if (slot == &slab->free)
        return nullptr;
    remove(slot);
    append(&slab->used, slot);
    return slot + 1;
}

void AaMemSlabPoolFree(AaMemSlab* slab, void* data)
{
    Link* slot = static_cast<Link*>(data) - 1;
    remove(slot);
    append(&slab->free, slot);
}

u32 AaMemSyncSlabPoolInit(AaMemSyncSlab* slab, u32 areaSize, u32 dataSize, SAaSem* semaphore)
{
    constexpr u32 headSize = offsetof(AaMemSyncSlab, control);
    if (areaSize < headSize)
        return 1;
    slab->slab = &slab->control;
    slab->semaphore = semaphore;
    return AaMemSlabPoolInit(&slab->control, areaSize - headSize, dataSize);
}

u32 AaMemSyncSlabPoolExtend(AaMemSyncSlab* slab, void* area, u32 size)
{
    AaSemLock locked(slab->semaphore);
    return AaMemSlabPoolExtend(slab->slab, area, size);
}

void* AaMemSyncSlabPoolAlloc(AaMemSyncSlab* slab)
{
    AaSemLock locked(slab->semaphore);
    return AaMemSlabPoolAlloc(slab->slab);
}

void AaMemSyncSlabPoolFree(AaMemSyncSlab* slab, void* data)
{
    AaSemLock locked(slab->semaphore);
    AaMemSlabPoolFree(slab->slab, data);
}

Link* AaMemSyncSlabPoolGetLinkListFirstElementAddr(AaMemSyncSlab* slab)
{
    return slab->slab->used.prev;
}

Link* AaMemSyncSlabPoolLastElementGet(AaMemSyncSlab* slab)
{
    return &slab->slab->used;
}

namespace {
struct SlabPool {
    AaMemSlab* slab;
    u32 areaSize;
    u32 elementSize;
    u32 slots;
    u32 inUse;
};
static_assert(sizeof(SlabPool) == 24);

constexpr u32 blockOverhead = sizeof(SAaMemBlockHeader), guardRoom = 4;
constexpr u8 guardByte = 'P';

SlabPool* poolOf(void* pool)
{
    return static_cast<SlabPool*>(pool);
}
u8* guardOf(const SlabPool* pool, void* header)
{
    return static_cast<u8*>(header) + blockOverhead + pool->elementSize;
}
} // namespace

u32 AaMemPoolInit_Slab(void* area, u32 areaSize, u32 elementSize)
{
    if (area == nullptr) {
        report("user passed null to pool pointer", __LINE__);
        return 0;
    }
    const u64 dataSize = u64(blockOverhead) + elementSize + guardRoom;
    SlabPool* pool = poolOf(area);
    auto* slab = reinterpret_cast<AaMemSlab*>(pool + 1);
    if (areaSize < sizeof *pool || elementSize == 0 || dataSize > 0xFFFFFFFF ||
        AaMemSlabPoolInit(slab, areaSize - u32(sizeof *pool), u32(dataSize)) != 0) {
        report("pool size and slab size are mismatching", __LINE__);
        return 0;
    }
    const u32 slots = u32((areaSize - sizeof *pool - sizeof *slab) / strideOf(u32(dataSize)));
    *pool = {slab, areaSize, elementSize, slots, 0};
    return 1;
}

void* AaMemAllocator_Slab(void* area, u32 size, u32)
{
    if (area == nullptr) {
        report("user passed null to pool pointer", __LINE__);
        return nullptr;
    }
    SlabPool* pool = poolOf(area);
    void* header =
        size <= blockOverhead + guardRoom + pool->elementSize ? AaMemSlabPoolAlloc(pool->slab) : nullptr;
    if (header != nullptr) {
        ++pool->inUse;
        *guardOf(pool, header) = guardByte;
    }
    return header;
}

void* AaMemSafeAllocator_Slab(void* area, u32 size, u32 callerId)
{
    if (area == nullptr)
        AaMemSysExceptionRaise(1, FILE_NAME, __LINE__, "user passed null to pool pointer");
    void* header = AaMemAllocator_Slab(area, size, callerId);
    if (header == nullptr)
        AaMemSysExceptionRaise(1, FILE_NAME, __LINE__, "safe slab allocation failed");
    return header;
}

void AaMemUnAllocator_Slab(SAaMemBlockHeader** header)
{
    if (header == nullptr || *header == nullptr) {
        report("user passed null to block pointer address)", __LINE__);
        return;
    }
    SlabPool* pool = poolOf(AaMemPoolOpaqueGet(*header));
    AaMemSlabPoolFree(pool->slab, *header);
    --pool->inUse;
    *header = nullptr;
}

u32 AaMemValidityChecker_Slab(void* area, SAaMemBlockHeader* header)
{
    if (area == nullptr || header == nullptr) {
        report("user passed null to pool or block pointer", __LINE__);
        return 1;
    }
    return *guardOf(poolOf(area), header) == guardByte ? EAaMemRet_Ok : EAaMemRet_InvalidBlock;
}

u32 AaMemPoolInfoReader_Slab(void* area, SAaMemPoolInfo* info)
{
    if (area == nullptr || info == nullptr) {
        report("user passed null to pool or info pointer", __LINE__);
        return 1;
    }
    const SlabPool* pool = poolOf(area);
    info->currentSize = info->maximumSize = pool->slots;
    info->allocations = pool->inUse;
    info->used = u64(blockOverhead + guardRoom + pool->elementSize) * pool->inUse;
    info->biggestBlock = info->biggestFree = pool->elementSize;
    info->requested = info->peakUsed = 0;
    return 0;
}

u32 AaMemBlockAddr2Obj_Slab(void* area, SAaMemBlockHeader* header, SAaMemBlockObj* object)
{
    if (area == nullptr || header == nullptr || object == nullptr) {
        report("user passed null to pool, block pointer or object pointer", __LINE__);
        return 1;
    }
    object->offset = u32(reinterpret_cast<u8*>(header) - static_cast<u8*>(area));
    return 0;
}

u32 AaMemBlockObj2Addr_Slab(void* area, SAaMemBlockObj* object, SAaMemBlockHeader** header)
{
    if (area == nullptr || object == nullptr || header == nullptr) {
        report("user passed null to pool, object pointer or block pointer address", __LINE__);
        return 1;
    }
    constexpr u32 firstOffset = sizeof(SlabPool) + sizeof(AaMemSlab) + sizeof(Link);
    if (object->offset < firstOffset || object->offset > poolOf(area)->areaSize - blockOverhead)
        return 1;
    *header = reinterpret_cast<SAaMemBlockHeader*>(static_cast<u8*>(area) + object->offset);
    return 0;
}
