/* Intrusive circular list. A list is a head element; every other element starts with the same links. */
#ifndef AA_GPU_SIMPLE_LINKED_LIST_H
#define AA_GPU_SIMPLE_LINKED_LIST_H

#include "AaBase.h"

typedef struct SAaGpuSimpleLinkedListElement {
    struct SAaGpuSimpleLinkedListElement* next;
    struct SAaGpuSimpleLinkedListElement* prev;
} SAaGpuSimpleLinkedListElement;

static inline void AaGpuSimpleLinkedListInit(SAaGpuSimpleLinkedListElement* head)
{
    head->next = head->prev = head;
}

static inline void AaGpuSimpleLinkedListInsert(SAaGpuSimpleLinkedListElement* element,
                                               SAaGpuSimpleLinkedListElement* prev,
                                               SAaGpuSimpleLinkedListElement* next)
{
    element->prev = prev;
    element->next = next;
    prev->next = element;
    next->prev = element;
}

/* Inserts before position. Before the head means at the tail. */
static inline void AaGpuSimpleLinkedListAddBefore(SAaGpuSimpleLinkedListElement* position,
                                                  SAaGpuSimpleLinkedListElement* element)
{
    AaGpuSimpleLinkedListInsert(element, position->prev, position);
}

static inline void AaGpuSimpleLinkedListAddAfter(SAaGpuSimpleLinkedListElement* position,
                                                 SAaGpuSimpleLinkedListElement* element)
{
    AaGpuSimpleLinkedListInsert(element, position, position->next);
}

/* Also sets the element's links to invalid addresses. */
static inline void AaGpuSimpleLinkedListRemove(SAaGpuSimpleLinkedListElement* element)
{
    element->prev->next = element->next;
    element->next->prev = element->prev;
    element->next = (SAaGpuSimpleLinkedListElement*)0x101100;
    element->prev = (SAaGpuSimpleLinkedListElement*)0x202200;
}

static inline u32 AaGpuSimpleLinkedListIsEmpty(const SAaGpuSimpleLinkedListElement* head)
{
    return head->next == head;
}

static inline u32 AaGpuSimpleLinkedListSize(const SAaGpuSimpleLinkedListElement* head)
{
    u32 count = 0;
    for (const SAaGpuSimpleLinkedListElement* e = head->next; e != head; e = e->next)
        ++count;
    return count;
}

#endif
