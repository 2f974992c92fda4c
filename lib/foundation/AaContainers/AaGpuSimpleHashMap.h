/* Intrusive hash map. The caller's element begins with the node and is never copied; only the bucket array is
   allocated, through the caller's operations. */
#ifndef AA_GPU_SIMPLE_HASH_MAP_H
#define AA_GPU_SIMPLE_HASH_MAP_H

#include "AaGpuSimpleLinkedList.h"

typedef struct AaGpuSimpleHashMapNode {
    SAaGpuSimpleLinkedListElement links;
    void* key;
} AaGpuSimpleHashMapNode;
typedef u64 (*TAaGpuSimpleHashMapHasher)(const void* key, u64 buckets);                /* a bucket index */
typedef u32 (*TAaGpuSimpleHashMapComparator)(const void* key, const void* elementKey); /* 0 for equal keys */
typedef void* (*TAaGpuSimpleHashMapAllocator)(void* context, u64 size);
typedef void (*TAaGpuSimpleHashMapDeallocator)(void* context, void* memory);
typedef struct AaGpuSimpleHashMap {
    SAaGpuSimpleLinkedListElement* buckets;
    u64 bucketCount;
    u64 count;
    TAaGpuSimpleHashMapHasher hasher;
    TAaGpuSimpleHashMapComparator comparator;
    TAaGpuSimpleHashMapAllocator allocator;
    TAaGpuSimpleHashMapDeallocator deallocator;
    void* context;
    u32 loadFactor; /* percent */
    u32 reserved;
} AaGpuSimpleHashMap;
typedef struct AaGpuSimpleHashMapIterator {
    AaGpuSimpleHashMap* handler;
    AaGpuSimpleHashMapNode* current;
    u64 bucket;
    u32 position;
} AaGpuSimpleHashMapIterator;

AA_API const u32 HASH_TABLE_SIZE_LOOKUP_TLB[26];
AA_API void AaGpuSimpleHashMapInit(AaGpuSimpleHashMap* map, TAaGpuSimpleHashMapHasher hasher,
                                   TAaGpuSimpleHashMapComparator comparator,
                                   TAaGpuSimpleHashMapAllocator allocator,
                                   TAaGpuSimpleHashMapDeallocator deallocator, void* context,
                                   u64 initialSize);
AA_API void* AaGpuSimpleHashMapAdd(AaGpuSimpleHashMap* map, void* element); /* equal keys may coexist */
AA_API void* AaGpuSimpleHashMapFind(AaGpuSimpleHashMap* map, const void* key);
AA_API void* AaGpuSimpleHashMapRemoveE(AaGpuSimpleHashMap* map, void* element);
AA_API void* AaGpuSimpleHashMapRemove(AaGpuSimpleHashMap* map, const void* key);
AA_API void AaGpuSimpleHashMapPrune(AaGpuSimpleHashMap* map); /* call Init before the map is used again */
AA_API void* AaGpuSimpleHashMapIteratorGet(AaGpuSimpleHashMap* map, AaGpuSimpleHashMapIterator* iterator);
AA_API void* AaGpuSimpleHashMapIteratorNext(AaGpuSimpleHashMapIterator* iterator);
AA_API u64 AaGpuSimpleHashMapHasherU32(const void* key, u64 buckets);
AA_API u64 AaGpuSimpleHashMapHasherString(const void* key, u64 buckets);
AA_API u32 AaGpuSimpleHashMapComparatorU32(const void* first, const void* second);
AA_API u32 AaGpuSimpleHashMapComparatorString(const void* first, const void* second);

#endif
