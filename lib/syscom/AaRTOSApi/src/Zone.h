// The buddy allocator of the message pool: pages of 256 bytes, blocks of 1 to 256 pages. Its book-keeping
// lies at the start of the pool and is linked by offsets, so one process may allocate a block and another one
// free it. Callers hold shmIpcMutex.
//
// The allocation maps are the truth: a block belongs to somebody from the moment its bit is set until it is
// cleared. Free lists and pair maps follow from them, and are rebuilt from them when a process died in
// between.
#pragma once
#include "Word.h"

void RTOS_ipcInitCe(void* pool, u64 size);
void RTOS_ipcInitEe(void* pool);
u32 RTOS_ipcGetOrderForChunk(u64 size);
u64 RTOS_ipcGetAllocatedSize(u64 size);

// A block that begins with the given bytes from the moment it counts as allocated; NULL when there is none.
void* RTOS_ipcAlloc(u64 size, const void* head, u32 headSize);

// Order of the allocated block that starts at the address, else negative.
i32 RTOS_ipcOrderOf(const void* address, u32 likely = 0);
bool RTOS_ipcFree(void* address); // false when there is no such block
// Tells about an address that is no allocated block's; ends the process when it lies outside the pages.
// Without a lock.
void RTOS_ipcReportFree(void* address);

u32 RTOS_ipcPercentOf(u64 pages);
constexpr u32 freeGuard = 0x544F524F;        // "TORO": a free block begins with it
u32 RTOS_ipcIsBuffFree(const void* address); // a block that was released, not a damaged one

namespace AaRtos {

constexpr u32 pageSize = 256;
constexpr u32 orderCount = 9;

struct FreeBlock {
    u64 prefix;
    u64 next; // offsets
    u64 previous;
    u64 suffix;
};

struct FreeArea {
    FreeBlock list; // circular
    u64 pairMap;    // a bit per pair of buddies: exactly one of them is free
    u64 pairMapSize;
    u64 allocationMap; // a bit per block: handed out as a whole
    u64 allocationMapSize;
};

struct Zone {
    u64 size;
    u64 totalPages;
    Word<u64> freePages;
    u64 pageOffset;
    FreeArea area[orderCount];
};

extern Zone* rtos_ipcZone;

// Order of the free block that the next block of this order is, or is cut from; orderCount for none. To see
// what is likely it does without the lock.
u32 zoneOrderFor(u32 order);

// Builds free lists and pair maps from the allocation maps. False when these cannot be true.
bool zoneRebuild();

// Calls visit(block) for each allocated block whose bit lies in the index-th word of the allocation maps;
// false when there is no such word. Callers may drop shmIpcMutex between two words.
using ZoneVisitor = void (*)(void* context, void* block);
bool zoneVisitWord(u32 index, ZoneVisitor visit, void* context);

} // namespace AaRtos
