/* Intrusive ordered map (a red-black tree). The caller's element begins with the node and is never copied.
   Iteration runs from the greatest key to the smallest. */
#ifndef AA_GPU_SIMPLE_TREE_MAP_H
#define AA_GPU_SIMPLE_TREE_MAP_H

#include "AaBase.h"

typedef struct AaGpuSimpleTreeMapNode {
    struct AaGpuSimpleTreeMapNode* greater;
    struct AaGpuSimpleTreeMapNode* notGreater;
    struct AaGpuSimpleTreeMapNode* parent;
    u32 colour; /* 1 black, 2 red */
    const void* key;
} AaGpuSimpleTreeMapNode;
/* An element that refers to its data. */
typedef struct AaGpuSimpleTreeMapElement {
    AaGpuSimpleTreeMapNode node;
    void* data;
} AaGpuSimpleTreeMapElement;
/* Returns non-zero if the first is ordered before the second. */
typedef u32 (*TAaGpuSimpleTreeMapComparator)(const void* first, const void* second);
typedef struct AaGpuSimpleTreeMap {
    TAaGpuSimpleTreeMapComparator comparator;
    AaGpuSimpleTreeMapNode* root;
    AaGpuSimpleTreeMapNode sentinel; /* stands for every empty child; the map must not be moved */
    u32 count;
} AaGpuSimpleTreeMap;
typedef struct AaGpuSimpleTreeMapIterator {
    AaGpuSimpleTreeMap* map;
    AaGpuSimpleTreeMapNode* current;
    AaGpuSimpleTreeMapNode* first;
    u32 level;
} AaGpuSimpleTreeMapIterator;

AA_API void AaGpuSimpleTreeMapInit(AaGpuSimpleTreeMap* map, TAaGpuSimpleTreeMapComparator comparator);
AA_API u32 AaGpuSimpleTreeMapAdd(AaGpuSimpleTreeMap* map, void* element); /* 0; equal keys may coexist */
AA_API void* AaGpuSimpleTreeMapFind(AaGpuSimpleTreeMap* map, const void* key);
AA_API void* AaGpuSimpleTreeMapGetFirst(AaGpuSimpleTreeMap* map);
/* IteratorGet already returns the first element, and the first IteratorNext the second. */
AA_API void* AaGpuSimpleTreeMapIteratorGet(AaGpuSimpleTreeMap* map, AaGpuSimpleTreeMapIterator* iterator);
AA_API void* AaGpuSimpleTreeMapIteratorNext(AaGpuSimpleTreeMapIterator* iterator);
AA_API u32 AaGpuSimpleTreeMapIteratorHasNext(const AaGpuSimpleTreeMapIterator* iterator);
AA_API void* AaGpuSimpleTreeMapRemoveE(AaGpuSimpleTreeMap* map, void* element);
AA_API void* AaGpuSimpleTreeMapRemove(AaGpuSimpleTreeMap* map, const void* key);
AA_API void* AaGpuSimpleTreeMapMove(AaGpuSimpleTreeMap* from, AaGpuSimpleTreeMap* to, const void* key);
AA_API void AaGpuSimpleTreeMapPrune(AaGpuSimpleTreeMap* map);
AA_API void AaGpuSimpleTreeMapRotateLeft(AaGpuSimpleTreeMap* map, AaGpuSimpleTreeMapNode* node);
AA_API void AaGpuSimpleTreeMapRotateRight(AaGpuSimpleTreeMap* map, AaGpuSimpleTreeMapNode* node);
AA_API u32 AaGpuSimpleTreeMapComparatorU32(const void* first, const void* second);
AA_API u32 AaGpuSimpleTreeMapComparatorI32(const void* first, const void* second);
AA_API u32 AaGpuSimpleTreeMapComparatorString(const void* first, const void* second);
AA_API u32 AaGpuSimpleTreeMapComparatorAddress(const void* first,
                                               const void* second); /* compares the pointers themselves */

#endif
