/*
 * Implements a doubly linked list with head and tail pointers, and a map that is the same list
 * with key and value pairs as its node values. Insertions go through one linking helper and
 * removals through one unlinking helper, which keep head, tail and both directions consistent.
 * Lookups walk from the head, so their cost grows with the length. Nothing here takes a lock, so
 * callers must serialise access to a shared list. The list owns the nodes it allocates, but not
 * the values stored in a plain list.
 */
#include "AaGpuLinked.h"
#include "AaError.h"
#include "AaMem.h"
#include "AaSeverity.h"

#include <cstring>

template <class T>
static T* allocate()
{
    auto* object = static_cast<T*>(AaMemMalloc(sizeof(T)));
    if (object != nullptr)
        *object = {};
    return object;
}

static AaGpuLinked* allocateNode(void* value)
{
    auto* node = allocate<AaGpuLinked>();
    if (node != nullptr)
        node->value = value;
    return node;
}

// Index 0 is the head. An index at or past the length, or an empty list, gives nullptr.
static AaGpuLinked* nodeAt(const AaGpuLinkedList* list, u32 index)
{
    AaGpuLinked* node = list->head;
    while (node != nullptr && index-- > 0)
        node = node->next;
    return node;
}

// Inserts the node before next, or at the end if next is nullptr.
static void link(AaGpuLinkedList* list, AaGpuLinked* node, AaGpuLinked* next)
{
    node->next = next;
    // prev has to be read first, because the assignments below overwrite next->prev or the tail.
    // An absent neighbour means that head or tail must point to the node instead.
    node->prev = next != nullptr ? next->prev : list->tail;
    (node->prev != nullptr ? node->prev->next : list->head) = node;
    (next != nullptr ? next->prev : list->tail) = node;
}

// The node keeps its own prev and next, and its memory is untouched.
static void unlinkNode(AaGpuLinkedList* list, AaGpuLinked* node)
{
    (node->prev != nullptr ? node->prev->next : list->head) = node->next;
    (node->next != nullptr ? node->next->prev : list->tail) = node->prev;
}

static void release(AaGpuLinkedList* list, AaGpuLinked* node)
{
    unlinkNode(list, node);
    AaMemUnRef(&node);
}

// Index 0 appends at the end; another index inserts before the node found there. In a list of
// three, index 1 inserts between the first two nodes, while index 3 finds nothing and leaves the
// node unlinked.
void AaGpuLinkedAdd(u32 index, AaGpuLinked* node, AaGpuLinkedList* list)
{
    if (index == 0)
        link(list, node, nullptr);
    else if (AaGpuLinked* next = nodeAt(list, index))
        link(list, node, next);
}

// Inserts the node after the tail if index is the tail's, otherwise before the node at index.
static bool put(AaGpuLinkedList* list, AaGpuLinked* node, u32 index)
{
    AaGpuLinked* present = nodeAt(list, index);
    // Index 0 of an empty list is valid although no node is there; the node then becomes both head
    // and tail.
    if (present == nullptr && (list->head != nullptr || index != 0)) {
        AaErrorExceptionRaise(EAaErrorFatality_NonFatal, 0, nullptr, 0, "Index out of range", "IfAaGpuLinked",
                              __LINE__);
        return false;
    }
    // For A, B, C, index 2 gives A, B, C, X and index 1 gives A, X, B, C. In a list of one node
    // the head test wins, so index 0 inserts before it.
    link(list, node, present != list->head && present == list->tail ? nullptr : present);
    return true;
}

void AaGpuLinkedPut(u32 index, AaGpuLinked* node, AaGpuLinkedList* list)
{
    put(list, node, index);
}

// Compares the stored values rather than the nodes, so the first node with the same value is
// unlinked, even if it is not the one passed. No memory is released.
void AaGpuLinkedRemove(AaGpuLinkedList* list, AaGpuLinked* node)
{
    for (AaGpuLinked* present = list->head; present != nullptr; present = present->next) {
        if (present->value == node->value) {
            unlinkNode(list, present);
            return;
        }
    }
}

void AaGpuLinkedListCreate(AaGpuLinkedList** list)
{
    *list = allocate<AaGpuLinkedList>();
    if (*list == nullptr)
        AaSysLogPrint(Err, "AaGpuLinkedListCreate: Linked list creation not successful!");
}

void AaGpuLinkedListAdd(AaGpuLinkedList* list, void* value)
{
    AaGpuLinked* node = allocateNode(value);
    if (node == nullptr)
        AaSysLogPrint(Err, "AaGpuLinkedListAdd: Linked list add not successful!");
    else
        link(list, node, nullptr);
}

void AaGpuLinkedListPut(AaGpuLinkedList* list, u32 index, void* value)
{
    AaGpuLinked* node = allocateNode(value);
    // The node belongs to this function until put() succeeds, so a rejected index has to release
    // it.
    if (node == nullptr)
        AaSysLogPrint(Err, "AaGpuLinkedListPut: Linked list put not successful!");
    else if (!put(list, node, index))
        AaMemUnRef(&node);
}

// nullptr means a bad index or a stored nullptr.
void* AaGpuLinkedListGet(AaGpuLinkedList* list, u32 index)
{
    const AaGpuLinked* node = nodeAt(list, index);
    return node != nullptr ? node->value : nullptr;
}

void AaGpuLinkedListRemove(AaGpuLinkedList* list, u32 index)
{
    if (AaGpuLinked* node = nodeAt(list, index))
        release(list, node);
}

u32 AaGpuLinkedListSize(AaGpuLinkedList* list)
{
    u32 count = 0;
    for (const AaGpuLinked* node = list->head; node != nullptr; node = node->next)
        ++count;
    return count;
}

// Releases the nodes and the list itself, but not the values. The caller's pointer must not be
// used afterwards.
void AaGpuLinkedListClear(AaGpuLinkedList* list)
{
    while (list->head != nullptr)
        release(list, list->head);
    AaMemUnRef(&list);
}

// Returns a new array of the matching values, in order, or nullptr if there is none.
template <class Match>
static void** collect(const AaGpuLinkedList* list, u32* count, const char* failure, Match match)
{
    *count = 0;
    // Counts in a first pass to size the array exactly, then fills it in a second one. The caller
    // receives the array, while the values in it still belong to the list.
    u32 matching = 0;
    for (const AaGpuLinked* node = list->head; node != nullptr; node = node->next)
        matching += match(node->value) ? 1 : 0;
    if (matching == 0)
        return nullptr;
    // Keeps the byte count within u32: 0x1FFFFFFF pointers of 8 bytes need 0xFFFFFFF8 bytes, one
    // more would wrap to 0.
    auto** values =
        matching < 0x20000000 ? static_cast<void**>(AaMemMalloc(matching * u32(sizeof(void*)))) : nullptr;
    if (values == nullptr) {
        AaSysLogPrint(Err, "%s", failure);
        return nullptr;
    }
    // The bound on count protects the array if match answers differently in the second pass.
    for (const AaGpuLinked* node = list->head; node != nullptr && *count < matching; node = node->next)
        if (match(node->value))
            values[(*count)++] = node->value;
    return values;
}

void** AaGpuLinkedListGetAll(AaGpuLinkedList* list, u32* count)
{
    return collect(list, count, "AaGpuLinkedListGetAll: retList memory allocation failed.",
                   [](void*) { return true; });
}

void AaGpuLinkedMapCreate(AaGpuLinkedList** map)
{
    if (map == nullptr) {
        AaSysLogPrint(Err, "AaGpuLinkedMapCreate: lmHandler == NULL!");
        return;
    }
    *map = allocate<AaGpuLinkedList>();
    if (*map == nullptr)
        AaSysLogPrint(Err, "AaGpuLinkedMapCreate: Linked map creation not successful!");
}

// Keys are not checked for duplicates; a repeated key adds another element, and AaGpuLinkedMapGet
// returns them all in the order added. Only the pointers are stored, so key and value must outlive
// the element.
void AaGpuLinkedMapAdd(AaGpuLinkedList* map, void* key, void* value)
{
    auto* element = allocate<AaGpuLinkedMapElement>();
    if (element == nullptr) {
        AaSysLogPrint(Err, "AaGpuLinkedMapAdd: malloc failed, lmElem == NULL!");
        return;
    }
    *element = {key, value};
    if (AaGpuLinked* node = allocateNode(element)) {
        link(map, node, nullptr);
        return;
    }
    AaSysLogPrint(Err, "AaGpuLinkedMapAdd: malloc failed, elem == NULL!");
    // Without a node the element is unreachable and has to be released here.
    AaMemUnRef(&element);
}

AaGpuLinkedMapElement** AaGpuLinkedMapGet(AaGpuLinkedList* map, const void* key, u32* count,
                                          TAaGpuMapComparator comparator)
{
    // The comparator gets the stored key first and reports equality with 0.
    auto equal = [&](void* value) {
        return comparator(static_cast<AaGpuLinkedMapElement*>(value)->key, key) == 0;
    };
    return reinterpret_cast<AaGpuLinkedMapElement**>(
        collect(map, count, "AaGpuLinkedMapGet: malloc failed, retList == NULL!", equal));
}

AaGpuLinkedMapElement** AaGpuLinkedMapGetAll(AaGpuLinkedList* map, u32* count)
{
    return reinterpret_cast<AaGpuLinkedMapElement**>(collect(
        map, count, "AaGpuLinkedMapGetAll: malloc failed, retList == NULL!", [](void*) { return true; }));
}

// Looks for the element by address and releases its node and the element, but neither key nor
// value.
void AaGpuLinkedMapRemove(AaGpuLinkedList* map, AaGpuLinkedMapElement* element)
{
    for (AaGpuLinked* node = map->head; node != nullptr; node = node->next) {
        if (node->value == element) {
            release(map, node);
            AaMemUnRef(&element);
            return;
        }
    }
}

u32 AaGpuLinkedMapContains(AaGpuLinkedList*, const void*)
{
    return 0;
}
u32 AaGpuLinkedMapSize(AaGpuLinkedList*)
{
    return 0;
}
void AaGpuLinkedMapClear(AaGpuLinkedList*) {}

i32 AaGpuMapCompareStr(const void* a, const void* b)
{
    return strcmp(static_cast<const char*>(a), static_cast<const char*>(b));
}

// The unsigned subtraction cannot overflow as a signed one could. It gives 0 exactly for equal
// keys, which is what AaGpuLinkedMapGet tests.
i32 AaGpuMapCompareInt(const void* a, const void* b)
{
    return i32(*static_cast<const u32*>(a) - *static_cast<const u32*>(b));
}

i32 AaGpuMapCompareShort(const void* a, const void* b)
{
    return *static_cast<const i16*>(a) - *static_cast<const i16*>(b);
}
