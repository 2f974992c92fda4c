/* A double-ended queue of pointers. Has no lock. */
#ifndef AA_GPU_LINKED_QUEUE_H
#define AA_GPU_LINKED_QUEUE_H

#include "AaBase.h"

typedef struct AaGpuLinkedQueue AaGpuLinkedQueue;
typedef void* (*TAaGpuLinkedQueueAllocator)(u32 size);
/* Releases the memory and sets the pointer to NULL. */
typedef void (*TAaGpuLinkedQueueRelease)(void** memory);

/* For NULL arguments, AaMemMalloc and AaMemUnRef are used. */
AA_API AaGpuLinkedQueue* AaGpuLinkedQueueCreate(TAaGpuLinkedQueueAllocator allocator,
                                                TAaGpuLinkedQueueRelease release);
AA_API void AaGpuLinkedQueuePushFront(AaGpuLinkedQueue* queue, void* value);
AA_API void AaGpuLinkedQueuePushBack(AaGpuLinkedQueue* queue, void* value);
AA_API void* AaGpuLinkedQueueFront(AaGpuLinkedQueue* queue);
AA_API void* AaGpuLinkedQueueBack(AaGpuLinkedQueue* queue);
AA_API void* AaGpuLinkedQueuePopFront(AaGpuLinkedQueue* queue);
AA_API void* AaGpuLinkedQueuePopBack(AaGpuLinkedQueue* queue);
AA_API u64 AaGpuLinkedQueueSize(AaGpuLinkedQueue* queue);
/* These functions release the remaining values with the queue's release operation. */
AA_API void AaGpuLinkedQueueClear(AaGpuLinkedQueue* queue);
AA_API void AaGpuLinkedQueueDestroy(AaGpuLinkedQueue** queue);

#endif
