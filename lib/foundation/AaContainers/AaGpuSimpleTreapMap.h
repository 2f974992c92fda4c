/* Intrusive ordered map whose nodes also have a priority: nodes of high priority are found faster. The
   caller's element begins with the node and is never copied. Iteration runs from the greatest key to the
   smallest. */
#ifndef AA_GPU_SIMPLE_TREAP_MAP_H
#define AA_GPU_SIMPLE_TREAP_MAP_H

#include "AaBase.h"

typedef struct AaGpuSimpleTreapMapNode {
    struct AaGpuSimpleTreapMapNode* notGreater;
    struct AaGpuSimpleTreapMapNode* greater;
    struct AaGpuSimpleTreapMapNode* parent;
    void* priority;
    void* key;
} AaGpuSimpleTreapMapNode;
/* Returns non-zero if the first is ordered before the second. */
typedef u32 (*TAaGpuSimpleTreapMapComparator)(const void* first, const void* second);
typedef struct AaGpuSimpleTreapMap {
    TAaGpuSimpleTreapMapComparator keyComparator;
    TAaGpuSimpleTreapMapComparator priorityComparator;
    AaGpuSimpleTreapMapNode* root;
    u32 count;
} AaGpuSimpleTreapMap;
typedef struct AaGpuSimpleTreapMapIterator {
    AaGpuSimpleTreapMap* map;
    AaGpuSimpleTreapMapNode* current;
    AaGpuSimpleTreapMapNode* first;
    u32 level;
} AaGpuSimpleTreapMapIterator;

AA_API void AaGpuSimpleTreapMapInit(AaGpuSimpleTreapMap* map, TAaGpuSimpleTreapMapComparator keyComparator,
                                    TAaGpuSimpleTreapMapComparator priorityComparator);
AA_API u32 AaGpuSimpleTreapMapAdd(AaGpuSimpleTreapMap* map, void* element); /* 0; equal keys may coexist */
AA_API void* AaGpuSimpleTreapMapFind(AaGpuSimpleTreapMap* map, const void* key);
/* Returns the old priority, or NULL if the key does not exist. */
AA_API void* AaGpuSimpleTreapMapPriorUpdate(AaGpuSimpleTreapMap* map, const void* key, void* priority);
AA_API void* AaGpuSimpleTreapMapPriorUpdateE(AaGpuSimpleTreapMap* map, void* element, void* priority);
AA_API void* AaGpuSimpleTreapMapGetFirst(AaGpuSimpleTreapMap* map);
AA_API void* AaGpuSimpleTreapMapIteratorGet(AaGpuSimpleTreapMap* map, AaGpuSimpleTreapMapIterator* iterator);
AA_API void* AaGpuSimpleTreapMapIteratorNext(AaGpuSimpleTreapMapIterator* iterator);
AA_API void* AaGpuSimpleTreapMapRemoveE(AaGpuSimpleTreapMap* map, void* element);
AA_API void* AaGpuSimpleTreapMapRemove(AaGpuSimpleTreapMap* map, const void* key);
AA_API void AaGpuSimpleTreapMapPrune(AaGpuSimpleTreapMap* map);
AA_API u32 AaGpuSimpleTreapMapComparatorU32(const void* first, const void* second);
AA_API u32 AaGpuSimpleTreapMapComparatorI32(const void* first, const void* second);
AA_API u32 AaGpuSimpleTreapMapComparatorString(const void* first, const void* second);
AA_API u32 AaGpuSimpleTreapMapComparatorAddress(const void* first,
                                                const void* second); /* compares the pointers themselves */

#endif
