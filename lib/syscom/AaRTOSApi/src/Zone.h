// The buddy allocator of the message pool: pages of 256 bytes, blocks of 1 to 256 pages. Its data is at the
// start of the pool and uses offsets, so that one process can allocate a block and another one free it. Call
// the functions with shmIpcMutex held.
//
// A block is allocated as long as its bit in the allocation maps is set. If a process dies during a change,
// the free lists and pair maps are rebuilt from the allocation maps.
#pragma once
#include "Word.h"

void RTOS_ipcInitCe(void* pool, u64 size);
void RTOS_ipcInitEe(void* pool);
u32 RTOS_ipcGetOrderForChunk(u64 size);
u64 RTOS_ipcGetAllocatedSize(u64 size);

// Returns a block, or NULL. The given bytes are written to its beginning before it counts as allocated.
void* RTOS_ipcAlloc(u64 size, const void* head, u32 headSize);

// Returns the order of the allocated block that starts at the address, or -1. likely: the order to check
// first.
i32 RTOS_ipcOrderOf(const void* address, u32 likely = 0);
bool RTOS_ipcFree(void* address); // false if there is no such block
// Reports an attempt to free an address at which no allocated block starts. Ends the process if the address
// is outside the pages. Call it without a lock.
void RTOS_ipcReportFree(void* address);

u32 RTOS_ipcPercentOf(u64 pages);
constexpr u32 freeGuard = 0x544F524F;        // "TORO": a free block begins with it
u32 RTOS_ipcIsBuffFree(const void* address); // 1: released, so not damaged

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
    u64 pairMap;    // one bit for each pair of buddies: 1 if exactly one of them is free
    u64 pairMapSize;
    u64 allocationMap; // one bit for each block: 1 if it is allocated as a whole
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

// Returns the order of the free block from which the next block of this order will be taken, or orderCount if
// there is none. Without the lock, the result is only an estimate.
u32 zoneOrderFor(u32 order);

// Rebuilds free lists and pair maps from the allocation maps. Returns false if these are damaged.
bool zoneRebuild();

// Calls visit(context, block) for each allocated block whose bit is in one 64-bit word of the allocation
// maps. Returns false if there is no such word. You may release shmIpcMutex between two words.
using ZoneVisitor = void (*)(void* context, void* block);
bool zoneVisitWord(u32 index, ZoneVisitor visit, void* context);

} // namespace AaRtos
