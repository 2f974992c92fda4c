// Free ids of one process and element pools in a caller's area.
#include "AaGpuIdFifo.h"
#include "AaSemLock.h"
#include "AaSeverity.h"
#include "AaWire.h"

// Slots hold entry numbers from 1 to size, so 0 can mark an emptied slot and an id is base plus
// entry: base 100 and size 4 give the ids 101 to 104. entries must have room for size slots.
// Returns 0 on success and 1 on failure.
u32 AaGpuIdFifo_Init(AaGpuIdFifo* fifo, u32 base, u32 size)
{
    if (fifo == nullptr)
        return 1;
    AaBitset* allocated = AaBitsetInit(size);
    if (allocated == nullptr) {
        AaSysLogPrint(Err, "AaGpuIdFifo_Init(): Failed to init bitset!");
        return 1;
    }
    *fifo = AaGpuIdFifo{allocated, size, base, size, 0, 0, nullptr};
    AaSemCreateC(&fifo->lock, 1);
    for (u32 i = 0; i < size; ++i)
        fifo->entries[i] = i + 1;
    return 0;
}

void AaGpuIdFifo_Uninit(AaGpuIdFifo* fifo)
{
    AaSemDestroy(fifo->lock);
    AaBitsetUninit(&fifo->allocated);
}

// Hands out the id that has been free the longest, since frees are written behind all other free
// entries. 0 means that no id is left.
u32 AaGpuIdFifo_Alloc(AaGpuIdFifo* fifo)
{
    AaSemLock locked(fifo->lock);
    if (fifo->numFree == 0)
        return 0;
    const u32 entry = fifo->entries[fifo->readIndex];
    if (entry == 0)
        return 0;
    fifo->entries[fifo->readIndex] = 0;
    AaBitsetSet(fifo->allocated, entry - 1);
    // The lock serialises the writers; the store is atomic because AaGpuIdFifo_NumFreeIds reads
    // the counter without the lock.
    __atomic_store_n(&fifo->numFree, fifo->numFree - 1, __ATOMIC_RELAXED);
    fifo->readIndex = fifo->readIndex + 1 == fifo->size ? 0 : fifo->readIndex + 1;
    return entry + fifo->base;
}

void AaGpuIdFifo_Free(AaGpuIdFifo* fifo, u32 id)
{
    if (fifo == nullptr)
        return;
    AaSemLock locked(fifo->lock);
    // An id below base wraps to a huge number and fails the range test: 99 with base 100 becomes
    // 0xFFFFFFFF.
    const u32 entry = id - fifo->base;
    // The bit test drops a second free of the same id, which would otherwise queue it twice and
    // push numFree beyond size.
    if (entry == 0 || entry > fifo->size || AaBitsetGet(fifo->allocated, entry - 1) == 0)
        return;
    AaBitsetUnSet(fifo->allocated, entry - 1);
    fifo->entries[fifo->writeIndex] = entry;
    __atomic_store_n(&fifo->numFree, fifo->numFree + 1, __ATOMIC_RELAXED);
    fifo->writeIndex = fifo->writeIndex + 1 == fifo->size ? 0 : fifo->writeIndex + 1;
}

u32 AaGpuIdFifo_NumFreeIds(const AaGpuIdFifo* fifo)
{
    return __atomic_load_n(&fifo->numFree, __ATOMIC_RELAXED);
}

u32 AaGpuIdFifo_NumAllocatedIds(const AaGpuIdFifo* fifo)
{
    return fifo->size - AaGpuIdFifo_NumFreeIds(fifo);
}

// isFree needs size + 1 bytes, because index 0 stays reserved and is marked as taken.
u32 AaGpuIdPool_Init(AaGpuIdPool* pool, u32 base, u32 size)
{
    if (pool == nullptr)
        return 1;
    *pool = AaGpuIdPool{size, base, size};
    pool->isFree[0] = 0;
    memset(pool->isFree + 1, 1, size);
    return 0;
}

u32 AaGpuIdPool_Alloc(AaGpuIdPool* pool)
{
    // Finds the lowest free id, unlike the fifo. The length is widened before adding 1, so that
    // the largest u32 size does not wrap to 0.
    auto* slot = static_cast<u8*>(memchr(pool->isFree, 1, size_t(pool->size) + 1));
    if (slot == nullptr)
        return 0;
    *slot = 0;
    --pool->numFree;
    return pool->base + u32(slot - pool->isFree);
}

void AaGpuIdPool_Free(AaGpuIdPool* pool, u32 id)
{
    // The range is tested before isFree is indexed; ids that are already free are ignored.
    if (pool == nullptr || id - pool->base == 0 || id - pool->base > pool->size ||
        pool->isFree[id - pool->base])
        return;
    pool->isFree[id - pool->base] = 1;
    ++pool->numFree;
}

u32 AaGpuIdPool_NumFreeIds(const AaGpuIdPool* pool)
{
    return pool->numFree;
}

u32 AaGpuIdPool_NumAllocatedIds(const AaGpuIdPool* pool)
{
    return pool->size - pool->numFree;
}

// An element starts with a word that says whether it is in use; the payload follows. Elements may be
// unaligned.
static constexpr u32 elementHead = sizeof(u32);

u32 AaGpuSharedMemPool_Init(AaGpuSharedMemPool* area, u32 areaSize, u32 elementSize)
{
    if (area == nullptr)
        return 1;
    const u32 room = areaSize > sizeof *area ? areaSize - u32(sizeof *area) : 0;
    // The sum is 64 bits wide so that a huge elementSize cannot wrap. A room of 100 bytes with
    // 16-byte elements gives 100 / 20 = 5.
    area->capacity = area->numFree = u32(room / (u64(elementSize) + elementHead));
    area->elementSize = elementSize;
    auto* element = reinterpret_cast<u8*>(area + 1);
    for (u32 i = 0; i < area->capacity; ++i, element += elementSize + elementHead)
        aaStore<u32>(element, 0);
    return 0;
}

void* AaGpuSharedMemPool_Alloc(AaGpuSharedMemPool* area)
{
    if (area->numFree == 0)
        return nullptr;
    auto* element = reinterpret_cast<u8*>(area + 1);
    // With 16-byte elements the third payload starts 2 * 20 + 4 = 44 bytes after the header.
    for (u32 i = 0; i < area->capacity; ++i, element += area->elementSize + elementHead) {
        if (aaLoad<u32>(element) == 0) {
            aaStore<u32>(element, 1);
            --area->numFree;
            return element + elementHead;
        }
    }
    return nullptr;
}

// payload must be a pointer that AaGpuSharedMemPool_Alloc returned, as its head is found 4 bytes
// before it.
void AaGpuSharedMemPool_Free(AaGpuSharedMemPool* area, void* payload)
{
    u8* element = static_cast<u8*>(payload) - elementHead;
    if (aaLoad<u32>(element) == 0)
        return;
    aaStore<u32>(element, 0);
    ++area->numFree;
}

u32 AaGpuSharedMemPool_NumFree(const AaGpuSharedMemPool* area)
{
    return area->numFree;
}

u32 AaGpuSharedMemPool_NumAllocated(const AaGpuSharedMemPool* area)
{
    return area->capacity - area->numFree;
}
