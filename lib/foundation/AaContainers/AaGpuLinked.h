/* Lists of pointer-sized values that the caller owns, and a stack that several threads may share. */
#ifndef AA_GPU_LINKED_H
#define AA_GPU_LINKED_H

#include "AaBase.h"

typedef struct AaGpuLinked {
    void* value;
    struct AaGpuLinked* prev;
    struct AaGpuLinked* next;
} AaGpuLinked;
typedef struct AaGpuLinkedList {
    AaGpuLinked* head;
    AaGpuLinked* tail;
} AaGpuLinkedList;
AA_API void AaGpuLinkedListCreate(AaGpuLinkedList** list);
AA_API void AaGpuLinkedListAdd(AaGpuLinkedList* list, void* value);
/* Inserts before the element at index (from 0). If that is the last of several elements, inserts after it. */
AA_API void AaGpuLinkedListPut(AaGpuLinkedList* list, u32 index, void* value);
AA_API void* AaGpuLinkedListGet(AaGpuLinkedList* list, u32 index);
AA_API void AaGpuLinkedListRemove(AaGpuLinkedList* list, u32 index);
AA_API u32 AaGpuLinkedListSize(AaGpuLinkedList* list);
AA_API void AaGpuLinkedListClear(AaGpuLinkedList* list);                /* also releases the list itself */
AA_API void** AaGpuLinkedListGetAll(AaGpuLinkedList* list, u32* count); /* release with AaMemUnRef */
AA_API void AaGpuLinkedAdd(u32 index, AaGpuLinked* node, AaGpuLinkedList* list);
AA_API void AaGpuLinkedPut(u32 index, AaGpuLinked* node, AaGpuLinkedList* list);
AA_API void AaGpuLinkedRemove(AaGpuLinkedList* list, AaGpuLinked* node);

/* The list as a map. A comparator gets (an element's key, key) and returns 0 if they are equal. Release
   arrays of elements with AaMemUnRef. */
typedef struct AaGpuLinkedMapElement {
    void* key;
    void* value;
} AaGpuLinkedMapElement;
typedef i32 (*TAaGpuMapComparator)(const void* elementKey, const void* key);
AA_API void AaGpuLinkedMapCreate(AaGpuLinkedList** map);
AA_API void AaGpuLinkedMapAdd(AaGpuLinkedList* map, void* key, void* value);
AA_API AaGpuLinkedMapElement** AaGpuLinkedMapGet(AaGpuLinkedList* map, const void* key, u32* count,
                                                 TAaGpuMapComparator comparator);
AA_API AaGpuLinkedMapElement** AaGpuLinkedMapGetAll(AaGpuLinkedList* map, u32* count);
AA_API void AaGpuLinkedMapRemove(AaGpuLinkedList* map, AaGpuLinkedMapElement* element);
/* These three functions do nothing and return 0. */
AA_API u32 AaGpuLinkedMapContains(AaGpuLinkedList* map, const void* key);
AA_API u32 AaGpuLinkedMapSize(AaGpuLinkedList* map);
AA_API void AaGpuLinkedMapClear(AaGpuLinkedList* map);
AA_API i32 AaGpuMapCompareStr(const void* a, const void* b);
AA_API i32 AaGpuMapCompareInt(const void* a, const void* b);
AA_API i32 AaGpuMapCompareShort(const void* a, const void* b);

typedef struct AaGpuLifo AaGpuLifo;
typedef u32 (*TAaGpuLifoPredicate)(u64 value, u64 argument); /* returns 1 for a match */
AA_API AaGpuLifo* AaGpuLifoCreate(void);
AA_API u32 AaGpuLifoDestroy(AaGpuLifo** lifo); /* 1, or 0 if values remain */
AA_API u32 AaGpuLifoPush(AaGpuLifo* lifo, u64 value); /* 1, or 0 on failure; value must not be 0 */
AA_API u64 AaGpuLifoPop(AaGpuLifo* lifo); /* 0 if empty */
AA_API i32 AaGpuLifoSize(AaGpuLifo* lifo);
/* Return the removed value, or 0 if none matches. */
AA_API u64 AaGpuLifoRemoveExt(AaGpuLifo* lifo, TAaGpuLifoPredicate predicate, u64 argument);
AA_API u64 AaGpuLifoRemove(AaGpuLifo* lifo, u64 value);
AA_API u32 AaGpuLifoPtrComparePredicate(u64 value, u64 argument);

#endif
