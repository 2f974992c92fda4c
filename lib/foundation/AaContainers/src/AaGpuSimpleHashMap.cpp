/*
 * Implements a hash map with chaining that links the caller's own elements instead of copying
 * them. An element starts with a node that holds its links and key pointer, and each bucket is the
 * head of a circular list. Adding may first enlarge the bucket array, which rehashes the elements
 * already present, so a key must not change while its element is in the map. The map allocates and
 * frees only the bucket array, through the caller's functions. It takes no lock.
 */
#include "AaGpuSimpleHashMap.h"
#include "AaAssert.h"

#include <cstring>

using Link = SAaGpuSimpleLinkedListElement;
using Node = AaGpuSimpleHashMapNode;
// The code casts freely between a link, its node and the element, which works only while links
// come first.
static_assert(offsetof(Node, links) == 0);

const u32 HASH_TABLE_SIZE_LOOKUP_TLB[26] = {7,       19,       31,       43,       53,       97,      193,
                                            389,     769,      1543,     3079,     6151,     12289,   24593,
                                            49157,   98317,    196613,   393241,   786433,   1572869, 3145739,
                                            6291469, 12582917, 25165843, 50331653, 100663319};

// The search starts at index 1, so a map has at least 19 buckets. A wish for 100 gives 193; beyond
// the table, 100663319 is followed by 2 * 100663319 + 1 = 201326639.
static u64 bucketsFor(u64 wanted)
{
    for (u32 i = 1; i < 26; ++i)
        if (HASH_TABLE_SIZE_LOOKUP_TLB[i] >= wanted)
            return HASH_TABLE_SIZE_LOOKUP_TLB[i];
    u64 count = HASH_TABLE_SIZE_LOOKUP_TLB[25];
    while (count < wanted)
        count = 2 * count + 1;
    return count;
}

static Link* allocateBuckets(AaGpuSimpleHashMap* handler, u64 count)
{
    auto* buckets = static_cast<Link*>(handler->allocator(handler->context, count * sizeof(Link)));
    for (u64 i = 0; buckets != nullptr && i < count; ++i)
        AaGpuSimpleLinkedListInit(&buckets[i]);
    return buckets;
}

// The hasher must return an index below the bucket count it is given.
static Link* bucketOf(const AaGpuSimpleHashMap* handler, const void* key)
{
    return &handler->buckets[handler->hasher(key, handler->bucketCount)];
}

void AaGpuSimpleHashMapInit(AaGpuSimpleHashMap* handler, TAaGpuSimpleHashMapHasher hasher,
                            TAaGpuSimpleHashMapComparator comparator, TAaGpuSimpleHashMapAllocator allocator,
                            TAaGpuSimpleHashMapDeallocator deallocator, void* context, u64 initialSize)
{
    AA_ASSERT(handler != GLO_NULL && hasher != GLO_NULL && comparator != GLO_NULL && allocator != GLO_NULL &&
              deallocator != GLO_NULL);
    *handler = {nullptr, bucketsFor(initialSize), 0, hasher, comparator, allocator, deallocator, context, 70,
                5};
    // Needs the allocator and context stored in the handler just before.
    handler->buckets = allocateBuckets(handler, handler->bucketCount);
    AA_ASSERT(handler->buckets != GLO_NULL);
}

// Doubles the number of buckets. Without memory for them the map stays as it is and only gets slower.
static void grow(AaGpuSimpleHashMap* handler)
{
    const u64 oldCount = handler->bucketCount;
    Link* old = handler->buckets;
    const u64 count = bucketsFor(2 * oldCount);
    Link* buckets = allocateBuckets(handler, count);
    if (buckets == nullptr)
        return;
    // Both fields must change before the elements move, because bucketOf() reads them to find the
    // new bucket.
    handler->buckets = buckets;
    handler->bucketCount = count;
    for (u64 i = 0; i < oldCount; ++i) {
        while (!AaGpuSimpleLinkedListIsEmpty(&old[i])) {
            auto* node = reinterpret_cast<Node*>(old[i].next);
            AaGpuSimpleLinkedListRemove(&node->links);
            // Adding before the head appends to the chain, so elements with equal keys keep their
            // relative order.
            AaGpuSimpleLinkedListAddBefore(bucketOf(handler, node->key), &node->links);
        }
    }
    handler->deallocator(handler->context, old);
}

void* AaGpuSimpleHashMapAdd(AaGpuSimpleHashMap* handler, void* element)
{
    AA_ASSERT(handler != GLO_NULL && element != GLO_NULL);
    // loadFactor is a percentage. At 70 with 19 buckets the left side is 1330, so 13 elements
    // (1300) still fit and an add on top of 14 (1400) grows the array first, to 43 buckets.
    if (handler->loadFactor * handler->bucketCount < 100 * handler->count)
        grow(handler);
    auto* node = static_cast<Node*>(element);
    AaGpuSimpleLinkedListAddBefore(bucketOf(handler, node->key), &node->links);
    ++handler->count;
    return element;
}

// Of several equal keys the one added first is found, because chains are searched from their
// oldest element.
void* AaGpuSimpleHashMapFind(AaGpuSimpleHashMap* handler, const void* key)
{
    AA_ASSERT(handler != GLO_NULL && handler->hasher != GLO_NULL && key != GLO_NULL);
    // A pruned map has no buckets, and the hashers here would divide by zero.
    if (handler->bucketCount == 0)
        return nullptr;
    const Link* bucket = bucketOf(handler, key);
    for (Link* link = bucket->next; link != bucket; link = link->next)
        if (handler->comparator(key, reinterpret_cast<Node*>(link)->key) == 0)
            return link;
    return nullptr;
}

// The element must be in this map. Its links are enough to take it out, so neither key nor bucket
// is needed. An iterator standing on it must be advanced first, as the next step reads those
// links.
void* AaGpuSimpleHashMapRemoveE(AaGpuSimpleHashMap* handler, void* element)
{
    AA_ASSERT(handler != GLO_NULL && element != GLO_NULL);
    AaGpuSimpleLinkedListRemove(static_cast<Link*>(element));
    --handler->count;
    return element;
}

void* AaGpuSimpleHashMapRemove(AaGpuSimpleHashMap* handler, const void* key)
{
    void* element = AaGpuSimpleHashMapFind(handler, key);
    return element != nullptr ? AaGpuSimpleHashMapRemoveE(handler, element) : nullptr;
}

// Frees the buckets only; the elements stay with the caller. The map has to be initialised again
// before the next add.
void AaGpuSimpleHashMapPrune(AaGpuSimpleHashMap* handler)
{
    AA_ASSERT(handler != GLO_NULL);
    if (handler->buckets != nullptr)
        handler->deallocator(handler->context, handler->buckets);
    handler->buckets = nullptr;
    handler->count = handler->bucketCount = 0;
}

// Goes to the first element at or after the given bucket. At the end current is nullptr and bucket
// equals bucketCount.
static void* firstFrom(AaGpuSimpleHashMapIterator* iterator, u64 bucket)
{
    const AaGpuSimpleHashMap* handler = iterator->handler;
    iterator->current = nullptr;
    iterator->position = 0;
    while (bucket < handler->bucketCount && AaGpuSimpleLinkedListIsEmpty(&handler->buckets[bucket]))
        ++bucket;
    iterator->bucket = bucket;
    if (bucket < handler->bucketCount)
        iterator->current = reinterpret_cast<Node*>(handler->buckets[bucket].next);
    return iterator->current;
}

void* AaGpuSimpleHashMapIteratorGet(AaGpuSimpleHashMap* handler, AaGpuSimpleHashMapIterator* iterator)
{
    AA_ASSERT(handler != GLO_NULL && iterator != GLO_NULL);
    iterator->handler = handler;
    return firstFrom(iterator, 0);
}

void* AaGpuSimpleHashMapIteratorNext(AaGpuSimpleHashMapIterator* iterator)
{
    AA_ASSERT(iterator != GLO_NULL && iterator->handler != GLO_NULL);
    if (iterator->current == nullptr)
        return nullptr;
    Link* next = iterator->current->links.next;
    // Reaching the bucket's head again means that the chain is finished.
    if (next == &iterator->handler->buckets[iterator->bucket])
        return firstFrom(iterator, iterator->bucket + 1);
    ++iterator->position;
    return iterator->current = reinterpret_cast<Node*>(next);
}

// Keys equal modulo max share a bucket: with 19 buckets, 5 and 24 collide.
u64 AaGpuSimpleHashMapHasherU32(const void* key, u64 max)
{
    AA_ASSERT(key != GLO_NULL && max > 0);
    return *static_cast<const u32*>(key) % max;
}

u64 AaGpuSimpleHashMapHasherString(const void* key, u64 max)
{
    AA_ASSERT(key != GLO_NULL && max > 0);
    u64 hash = 0;
    for (auto* c = static_cast<const signed char*>(key); *c != 0; ++c)
        hash = (hash << 6) + (hash << 16) + u64(i64(*c)) - hash;
    return hash % max;
}

// Returns 0 for equal keys, as AaGpuSimpleHashMapFind expects.
u32 AaGpuSimpleHashMapComparatorU32(const void* key1, const void* key2)
{
    AA_ASSERT(key1 != GLO_NULL && key2 != GLO_NULL);
    return *static_cast<const u32*>(key1) != *static_cast<const u32*>(key2);
}

u32 AaGpuSimpleHashMapComparatorString(const void* key1, const void* key2)
{
    AA_ASSERT(key1 != GLO_NULL && key2 != GLO_NULL);
    return strcmp(static_cast<const char*>(key1), static_cast<const char*>(key2)) != 0;
}
