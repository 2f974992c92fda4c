/*
 * Implements a double-ended queue of pointers whose memory comes from an allocator and release
 * pair chosen at creation. Pushes and pops at either end share one helper each, which updates the
 * neighbours or the queue's front and back. Clearing also hands the remaining values to the
 * release function, so values left in the queue must suit it. No lock is taken.
 */
#include "AaGpuLinkedQueue.h"
#include "AaMem.h"

namespace {
struct Node {
    Node* prev; // towards the front
    Node* next;
    void* value;
};
constexpr u32 queueMagic = 0x13572468;
} // namespace

struct AaGpuLinkedQueue {
    u32 magic;
    TAaGpuLinkedQueueAllocator allocator;
    TAaGpuLinkedQueueRelease release;
    Node* front;
    Node* back;
    u64 size;
};
static_assert(sizeof(AaGpuLinkedQueue) == 48 && sizeof(Node) == 24);

AaGpuLinkedQueue* AaGpuLinkedQueueCreate(TAaGpuLinkedQueueAllocator allocator,
                                         TAaGpuLinkedQueueRelease release)
{
    // Each default is applied on its own, so a caller who passes just one function must make sure
    // it matches the other default.
    if (allocator == nullptr)
        allocator = AaMemMalloc;
    if (release == nullptr)
        release = AaMemUnRef;
    auto* queue = static_cast<AaGpuLinkedQueue*>(allocator(sizeof(AaGpuLinkedQueue)));
    if (queue != nullptr)
        *queue = {queueMagic, allocator, release, nullptr, nullptr, 0};
    return queue;
}

// A null prev makes the node the front and a null next makes it the back; in an empty queue both
// hold. If allocation fails, the queue stays unchanged and the caller is not told.
static void push(AaGpuLinkedQueue* queue, void* value, Node* prev, Node* next)
{
    auto* node = static_cast<Node*>(queue->allocator(sizeof(Node)));
    if (node == nullptr)
        return;
    *node = {prev, next, value};
    (prev != nullptr ? prev->next : queue->front) = node;
    (next != nullptr ? next->prev : queue->back) = node;
    ++queue->size;
}

void AaGpuLinkedQueuePushFront(AaGpuLinkedQueue* queue, void* value)
{
    if (queue != nullptr)
        push(queue, value, nullptr, queue->front);
}

void AaGpuLinkedQueuePushBack(AaGpuLinkedQueue* queue, void* value)
{
    if (queue != nullptr)
        push(queue, value, queue->back, nullptr);
}

// nullptr can also be a stored value; the size tells the two cases apart.
void* AaGpuLinkedQueueFront(AaGpuLinkedQueue* queue)
{
    return queue != nullptr && queue->front != nullptr ? queue->front->value : nullptr;
}

void* AaGpuLinkedQueueBack(AaGpuLinkedQueue* queue)
{
    return queue != nullptr && queue->back != nullptr ? queue->back->value : nullptr;
}

static void* pop(AaGpuLinkedQueue* queue, Node* node)
{
    // Read before the node's memory is released.
    void* value = node->value;
    (node->prev != nullptr ? node->prev->next : queue->front) = node->next;
    (node->next != nullptr ? node->next->prev : queue->back) = node->prev;
    --queue->size;
    void* memory = node;
    queue->release(&memory);
    return value;
}

void* AaGpuLinkedQueuePopFront(AaGpuLinkedQueue* queue)
{
    return queue != nullptr && queue->front != nullptr ? pop(queue, queue->front) : nullptr;
}

void* AaGpuLinkedQueuePopBack(AaGpuLinkedQueue* queue)
{
    return queue != nullptr && queue->back != nullptr ? pop(queue, queue->back) : nullptr;
}

u64 AaGpuLinkedQueueSize(AaGpuLinkedQueue* queue)
{
    return queue != nullptr ? queue->size : 0;
}

void AaGpuLinkedQueueClear(AaGpuLinkedQueue* queue)
{
    // A stored nullptr is popped but not released.
    while (queue != nullptr && queue->front != nullptr)
        if (void* value = AaGpuLinkedQueuePopFront(queue))
            queue->release(&value);
}

void AaGpuLinkedQueueDestroy(AaGpuLinkedQueue** queue)
{
    if (queue == nullptr || *queue == nullptr)
        return;
    AaGpuLinkedQueueClear(*queue);
    // Copied out first, because the queue that holds the pointer is about to be released.
    const TAaGpuLinkedQueueRelease release = (*queue)->release;
    void* memory = *queue;
    release(&memory);
    *queue = static_cast<AaGpuLinkedQueue*>(memory);
}
