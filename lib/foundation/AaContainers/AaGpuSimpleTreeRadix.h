/* Radix tree with string keys. An element is the caller's record whose first field points to its key. */
#ifndef AA_GPU_SIMPLE_TREE_RADIX_H
#define AA_GPU_SIMPLE_TREE_RADIX_H

#include "AaGpuSimpleLinkedList.h"

typedef struct AaGpuSimpleTreeRadixNode {
    struct AaGpuSimpleTreeRadixNode* parent;
    SAaGpuSimpleLinkedListElement siblings;
    SAaGpuSimpleLinkedListElement children;
    u8 first; /* first character of the label */
    char* label;
    void* element; /* NULL if the node is only a branching point */
} AaGpuSimpleTreeRadixNode;
typedef void* (*TAaGpuSimpleTreeRadixAllocator)(void* context, u64 size);
typedef void (*TAaGpuSimpleTreeRadixDeallocator)(void* context, void* memory);
typedef struct AaGpuSimpleTreeRadix {
    TAaGpuSimpleTreeRadixAllocator allocator;
    TAaGpuSimpleTreeRadixDeallocator deallocator;
    void* context;
    AaGpuSimpleTreeRadixNode root;
    u32 count; /* number of Add calls minus removals */
} AaGpuSimpleTreeRadix;
typedef struct AaGpuSimpleTreeRadixIterator {
    AaGpuSimpleTreeRadix* tree;
    AaGpuSimpleTreeRadixNode* start;
    AaGpuSimpleTreeRadixNode* current;
    u32 level;
} AaGpuSimpleTreeRadixIterator;

AA_API void AaGpuSimpleTreeRadixInit(AaGpuSimpleTreeRadix* tree, TAaGpuSimpleTreeRadixAllocator allocator,
                                     TAaGpuSimpleTreeRadixDeallocator deallocator, void* context);
/* Returns the replaced element of the same key, or NULL. */
AA_API void* AaGpuSimpleTreeRadixAdd(AaGpuSimpleTreeRadix* tree, void* element);
AA_API void* AaGpuSimpleTreeRadixFind(AaGpuSimpleTreeRadix* tree, const char* key);
AA_API void* AaGpuSimpleTreeRadixRemove(AaGpuSimpleTreeRadix* tree, const char* key);
AA_API void* AaGpuSimpleTreeRadixRemoveE(AaGpuSimpleTreeRadix* tree, void* element);
AA_API void* AaGpuSimpleTreeRadixMove(AaGpuSimpleTreeRadix* from, AaGpuSimpleTreeRadix* to, const char* key);
AA_API void* AaGpuSimpleTreeRadixGetFirst(AaGpuSimpleTreeRadix* tree);
/* Both IteratorGet functions return the first element, and the first IteratorNext the second one. The prefix
   iterator visits only keys that begin with the prefix. */
AA_API void* AaGpuSimpleTreeRadixIteratorGet(AaGpuSimpleTreeRadix* tree,
                                             AaGpuSimpleTreeRadixIterator* iterator);
AA_API void* AaGpuSimpleTreeRadixPrefixIteratorGet(AaGpuSimpleTreeRadix* tree, const char* prefix,
                                                   AaGpuSimpleTreeRadixIterator* iterator);
AA_API void* AaGpuSimpleTreeRadixIteratorNext(AaGpuSimpleTreeRadixIterator* iterator);

#endif
