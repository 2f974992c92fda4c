/*
 * Keeps non-zero 64-bit values in a singly linked stack of heap nodes. Pushing, popping, counting
 * and removing by predicate hold the stack's semaphore, and both ways of taking a value out end in
 * the same unlinking helper. The value 0 is reserved: it reports an empty stack or a failed
 * search.
 */
#include "AaGpuLinked.h"
#include "AaMem.h"
#include "AaSem.h"
#include "AaSemLock.h"

namespace {
struct Node {
    u64 value;
    Node* next;
};
} // namespace

struct AaGpuLifo {
    SAaSem* lock;
    Node* top;
    u32 count;
};

// link is the pointer that leads to the node, either top or a predecessor's next, so both cases
// unlink alike. The caller holds the lock.
static u64 take(AaGpuLifo* lifo, Node** link)
{
    Node* node = *link;
    const u64 value = node->value;
    *link = node->next;
    --lifo->count;
    AaMemUnRef(&node);
    return value;
}

AaGpuLifo* AaGpuLifoCreate(void)
{
    auto* lifo = static_cast<AaGpuLifo*>(AaMemMalloc(sizeof(AaGpuLifo)));
    if (lifo == nullptr)
        return nullptr;
    *lifo = {};
    AaSemCreateC(&lifo->lock, 1);
    if (lifo->lock == nullptr)
        AaMemUnRef(&lifo);
    // After a failed semaphore creation this returns what AaMemUnRef left in lifo.
    return lifo;
}

// Refuses with 0 while values remain.
u32 AaGpuLifoDestroy(AaGpuLifo** lifo)
{
    if (lifo == nullptr || *lifo == nullptr || (*lifo)->count != 0)
        return 0;
    AaSemDestroy((*lifo)->lock);
    AaMemUnRef(lifo);
    return 1;
}

u32 AaGpuLifoPush(AaGpuLifo* lifo, u64 value)
{
    auto* node = lifo != nullptr && value != 0 ? static_cast<Node*>(AaMemMalloc(sizeof(Node))) : nullptr;
    if (node == nullptr)
        return 0;
    AaSemLock locked(lifo->lock);
    *node = {value, lifo->top};
    lifo->top = node;
    ++lifo->count;
    return 1;
}

u64 AaGpuLifoPop(AaGpuLifo* lifo)
{
    if (lifo == nullptr)
        return 0;
    AaSemLock locked(lifo->lock);
    return lifo->top != nullptr ? take(lifo, &lifo->top) : 0;
}

i32 AaGpuLifoSize(AaGpuLifo* lifo)
{
    if (lifo == nullptr)
        return -1;
    AaSemLock locked(lifo->lock);
    return i32(lifo->count);
}

// Searches from the newest value down and accepts only a predicate result of exactly 1. The
// predicate runs with the lock held.
u64 AaGpuLifoRemoveExt(AaGpuLifo* lifo, TAaGpuLifoPredicate predicate, u64 argument)
{
    if (lifo == nullptr || predicate == nullptr)
        return 0;
    AaSemLock locked(lifo->lock);
    for (Node** link = &lifo->top; *link != nullptr; link = &(*link)->next)
        if (predicate((*link)->value, argument) == 1)
            return take(lifo, link);
    return 0;
}

u32 AaGpuLifoPtrComparePredicate(u64 value, u64 argument)
{
    return value != 0 && argument != 0 && value == argument;
}

u64 AaGpuLifoRemove(AaGpuLifo* lifo, u64 value)
{
    return AaGpuLifoRemoveExt(lifo, AaGpuLifoPtrComparePredicate, value);
}
