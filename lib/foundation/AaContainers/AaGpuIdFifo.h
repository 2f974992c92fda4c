/* Stores of free ids and free elements. An id of 0 means that none is left. */
#ifndef AA_GPU_ID_FIFO_H
#define AA_GPU_ID_FIFO_H

#include "AaBase.h"
#include "AaBitset.h"
#include "AaSem.h"

/* Free ids from base+1 to base+size in shared memory, guarded by one mutex of the node. The id that was
   released first is given out first. The record takes 20 + 4 * size bytes. */
typedef struct AaGpuEuIdFifo {
    u32 numFree;
    u32 base;
    u32 size;
    u32 writeIndex;
    u32 readIndex;
    __extension__ u32 entries[]; /* id - base, or 0 for an empty slot */
} AaGpuEuIdFifo;
AA_API i32 mutexSegment; /* descriptor of the mutex's object, in the process that created it */
AA_API u32 AaGpuEuIdFifo_Init(AaGpuEuIdFifo* fifo, u32 base, u32 size); /* 0, or 1 for NULL */
AA_API void AaGpuEuIdFifo_Uninit(void);
AA_API void AaGpuEuIdFifo_CreateSemaphoreForCe(void);
AA_API void AaGpuEuIdFifo_DestroySemaphoreForCe(void);
AA_API u32 AaGpuEuIdFifo_CreateSemaphoreForEe(void);
AA_API void AaGpuEuIdFifo_DestroySemaphoreForEe(void);
AA_API u32 AaGpuEuIdFifo_Alloc(AaGpuEuIdFifo* fifo);
AA_API void AaGpuEuIdFifo_Free(AaGpuEuIdFifo* fifo, u32 id);
AA_API u32 AaGpuEuIdFifo_NumFreeIds(AaGpuEuIdFifo* fifo);
AA_API u32 AaGpuEuIdFifo_NumAllocatedIds(AaGpuEuIdFifo* fifo);
AA_API void AaGpuEuIdFifo_LockMutex(void);
AA_API void AaGpuEuIdFifo_UnlockMutex(void);

/* Free ids of one process, also given out in the order of their release. The caller supplies
   sizeof(AaGpuIdFifo) + 4 * size bytes. */
typedef struct AaGpuIdFifo {
    AaBitset* allocated;
    u32 numFree;
    u32 base;
    u32 size;
    u32 writeIndex;
    u32 readIndex;
    SAaSem* lock;
    __extension__ u32 entries[];
} AaGpuIdFifo;
AA_API u32 AaGpuIdFifo_Init(AaGpuIdFifo* fifo, u32 base, u32 size); /* 0, or 1 on failure */
AA_API void AaGpuIdFifo_Uninit(AaGpuIdFifo* fifo);
AA_API u32 AaGpuIdFifo_Alloc(AaGpuIdFifo* fifo);
AA_API void AaGpuIdFifo_Free(AaGpuIdFifo* fifo, u32 id);
AA_API u32 AaGpuIdFifo_NumFreeIds(const AaGpuIdFifo* fifo);
AA_API u32 AaGpuIdFifo_NumAllocatedIds(const AaGpuIdFifo* fifo);

/* Gives out the lowest free id from base+1 to base+size. Has no lock. The record takes 13 + size bytes. */
typedef struct AaGpuIdPool {
    u32 numFree;
    u32 base;
    u32 size;
    __extension__ u8 isFree[]; /* size + 1 flags; flag 0 is never free */
} AaGpuIdPool;
AA_API u32 AaGpuIdPool_Init(AaGpuIdPool* pool, u32 base, u32 size);
AA_API u32 AaGpuIdPool_Alloc(AaGpuIdPool* pool);
AA_API void AaGpuIdPool_Free(AaGpuIdPool* pool, u32 id);
AA_API u32 AaGpuIdPool_NumFreeIds(const AaGpuIdPool* pool);
AA_API u32 AaGpuIdPool_NumAllocatedIds(const AaGpuIdPool* pool);

/* Elements of equal size in an area that several processes may map. Has no lock. */
typedef struct AaGpuSharedMemPool {
    u32 numFree;
    u32 capacity;
    u32 elementSize;
} AaGpuSharedMemPool;
AA_API u32 AaGpuSharedMemPool_Init(AaGpuSharedMemPool* area, u32 areaSize, u32 elementSize);
AA_API void* AaGpuSharedMemPool_Alloc(AaGpuSharedMemPool* area); /* NULL if none is free */
AA_API void AaGpuSharedMemPool_Free(AaGpuSharedMemPool* area, void* payload);
AA_API u32 AaGpuSharedMemPool_NumFree(const AaGpuSharedMemPool* area);
AA_API u32 AaGpuSharedMemPool_NumAllocated(const AaGpuSharedMemPool* area);

#endif
