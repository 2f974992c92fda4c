/* Double-ended queue of values that the caller owns. No lock. */
#ifndef AA_GPU_LINKED_QUEUE_H
#define AA_GPU_LINKED_QUEUE_H

#include "AaBase.h"

typedef struct AaGpuLinkedQueue AaGpuLinkedQueue;
typedef void* (*TAaGpuLinkedQueueAllocator)(u32 size);
typedef void (*TAaGpuLinkedQueueRelease)(void** memory); /* releases and clears */

/* NULL operations stand for AaMemMalloc and AaMemUnRef. */
AA_API AaGpuLinkedQueue* AaGpuLinkedQueueCreate(TAaGpuLinkedQueueAllocator allocator,
                                                TAaGpuLinkedQueueRelease release);
AA_API void AaGpuLinkedQueuePushFront(AaGpuLinkedQueue* queue, void* value);
AA_API void AaGpuLinkedQueuePushBack(AaGpuLinkedQueue* queue, void* value);
AA_API void* AaGpuLinkedQueueFront(AaGpuLinkedQueue* queue);
AA_API void* AaGpuLinkedQueueBack(AaGpuLinkedQueue* queue);
AA_API void* AaGpuLinkedQueuePopFront(AaGpuLinkedQueue* queue);
AA_API void* AaGpuLinkedQueuePopBack(AaGpuLinkedQueue* queue);
AA_API u64 AaGpuLinkedQueueSize(AaGpuLinkedQueue* queue);
/* Both release the values that are left, with the queue's release operation. */
AA_API void AaGpuLinkedQueueClear(AaGpuLinkedQueue* queue);
AA_API void AaGpuLinkedQueueDestroy(AaGpuLinkedQueue** queue);

#endif
