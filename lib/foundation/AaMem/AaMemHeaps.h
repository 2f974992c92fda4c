/* Allocators in an area that the caller provides: a heap whose links are offsets, so that processes may map
   it at different addresses, and slabs of equal slots. Only the synchronised slab has a lock. */
#ifndef AA_MEM_HEAPS_H
#define AA_MEM_HEAPS_H

#include "AaMem.h"
#include "AaSem.h"

/* Offset heap. *heap is the start of the area; Init may move it up to a multiple of 8. Init returns 1, or 0
   on failure. A request that is larger than largestBlock is a fatal report. */
AA_API u32 OffsetBmmInitHeap(void** heap, u32 size, u32 largestBlock);
AA_API void* OffsetBmmAllocNil(void** heap, u32 size, u32 callerId); /* NULL if full */
AA_API void* OffsetBmmAlloc(void** heap, u32 size, u32 callerId);    /* a fatal report if full */
AA_API void OffsetBmmFree(void** heap, void** pointer);
AA_API void OffsetBmmResetHeap(void** heap);

typedef struct SAaMemOffsetBmmSizeStat {
    u32 size;
    u32 count; /* current number of blocks of this size */
    u32 peak;
} SAaMemOffsetBmmSizeStat;
typedef struct SAaMemOffsetBmmInfo {
    void* heap;
    u32 total;
    u32 used; /* total + 1 if the heap was ever full */
    u32 neverUsed;
    u32 reusable; /* returned pages */
    u32 largestRequest;
    u32 capacityCount;
    u32 capacities[10]; /* the payload sizes that fit without waste, largest first */
    u32 sizeCount;
    SAaMemOffsetBmmSizeStat sizes[10];
} SAaMemOffsetBmmInfo;
AA_API u32 GetOffsetBmmInfo(void* heap, SAaMemOffsetBmmInfo* info); /* 0, or 1 if an argument is NULL */

/* The offset heap's operations for a pool; opaque is the heap. PoolInit returns 1, or 0 on failure. The other
   functions with a numeric result return 0 on success. */
AA_API u32 AaMemPoolInit_OffsetBmm(void** heap, u32 size, u32 largestBlock);
AA_API void* AaMemAllocator_OffsetBmm(void* heap, u32 size, u32 callerId);
AA_API void* AaMemSafeAllocator_OffsetBmm(void* heap, u32 size, u32 callerId);
AA_API void AaMemUnAllocator_OffsetBmm(SAaMemBlockHeader** header);
AA_API u32 AaMemPoolInfoReader_OffsetBmm(void* heap, SAaMemPoolInfo* info);
AA_API u32 AaMemValidityChecker_OffsetBmm(void* heap, SAaMemBlockHeader* header);
AA_API u32 AaMemBlockAddr2Obj_OffsetBmm(void* heap, SAaMemBlockHeader* header, SAaMemBlockObj* object);
AA_API u32 AaMemBlockObj2Addr_OffsetBmm(void* heap, SAaMemBlockObj* object, SAaMemBlockHeader** header);

/* A slab of equal slots: this control record, then the slots, each with its links before the data. Slots are
   aligned only to 4 bytes, unless the data size is a multiple of 8. */
typedef struct __attribute__((packed, aligned(4))) SAaMemSlabLink {
    struct SAaMemSlabLink* prev;
    struct SAaMemSlabLink* next;
} SAaMemSlabLink;
typedef struct AaMemSlab {
    SAaMemSlabLink free;
    SAaMemSlabLink used;
    u32 dataSize;
    u32 reserved;
} AaMemSlab;
AA_API u32 AaMemSlabPoolInit(AaMemSlab* slab, u32 areaSize, u32 dataSize); /* 0, or 1 if no slot fits */
AA_API u32 AaMemSlabPoolExtend(AaMemSlab* slab, void* area, u32 size);
AA_API void* AaMemSlabPoolAlloc(AaMemSlab* slab);
AA_API void AaMemSlabPoolFree(AaMemSlab* slab, void* data);

/* A slab that a semaphore protects. */
typedef struct AaMemSyncSlab {
    AaMemSlab* slab;
    SAaSem* semaphore;
    AaMemSlab control;
} AaMemSyncSlab;
AA_API u32 AaMemSyncSlabPoolInit(AaMemSyncSlab* slab, u32 areaSize, u32 dataSize, SAaSem* semaphore);
AA_API u32 AaMemSyncSlabPoolExtend(AaMemSyncSlab* slab, void* area, u32 size);
AA_API void* AaMemSyncSlabPoolAlloc(AaMemSyncSlab* slab);
AA_API void AaMemSyncSlabPoolFree(AaMemSyncSlab* slab, void* data);
/* To visit the used slots, start at the first element and follow prev until the last element, which is not a
   slot. */
AA_API SAaMemSlabLink* AaMemSyncSlabPoolGetLinkListFirstElementAddr(AaMemSyncSlab* slab);
AA_API SAaMemSlabLink* AaMemSyncSlabPoolLastElementGet(AaMemSyncSlab* slab);

/* A slab's operations for a pool; opaque is the area. Results as for the offset heap. */
AA_API u32 AaMemPoolInit_Slab(void* pool, u32 areaSize, u32 elementSize);
AA_API void* AaMemAllocator_Slab(void* pool, u32 size, u32 callerId);
AA_API void* AaMemSafeAllocator_Slab(void* pool, u32 size, u32 callerId);
AA_API void AaMemUnAllocator_Slab(SAaMemBlockHeader** header);
AA_API u32 AaMemValidityChecker_Slab(void* pool, SAaMemBlockHeader* header);
AA_API u32 AaMemPoolInfoReader_Slab(void* pool, SAaMemPoolInfo* info);
AA_API u32 AaMemBlockAddr2Obj_Slab(void* pool, SAaMemBlockHeader* header, SAaMemBlockObj* object);
AA_API u32 AaMemBlockObj2Addr_Slab(void* pool, SAaMemBlockObj* object, SAaMemBlockHeader** header);

#endif
