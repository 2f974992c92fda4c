/*
 * Checks the list, map, queue, stack, bitset and packed array through small sequences whose
 * results are worked out by hand. The containers store plain pointers or numbers, so the tests
 * compare addresses, or join the stored strings into one text to see the order. Arrays returned by
 * the map are separate blocks which the caller releases, while the elements in them still belong
 * to the map.
 */
#include "AaBitset.h"
#include "AaGpuLinked.h"
#include "AaGpuLinkedQueue.h"
#include "AaMem.h"

#include <gtest/gtest.h>
#include <string>

// Stops at the first null, which is what Get returns past the end.
static std::string textOf(AaGpuLinkedList* list)
{
    std::string text;
    for (u32 i = 0; AaGpuLinkedListGet(list, i) != nullptr; ++i)
        text += static_cast<const char*>(AaGpuLinkedListGet(list, i));
    return text;
}

static void* word(const char* text)
{
    return const_cast<char*>(text);
}

TEST(AaGpuLists, PutAndRemoveByPosition)
{
    // Index 2 is the last element, and there x lands behind c, not in front of it. Index 3 equals
    // the length and is refused, as is index 1 in the empty list, so "lost" never shows up.
    for (auto& [index, expected] : {std::pair{0u, "xabc"}, {1u, "axbc"}, {2u, "abcx"}, {3u, "abc"}}) {
        AaGpuLinkedList* list;
        AaGpuLinkedListCreate(&list);
        AaGpuLinkedListPut(list, 1, word("lost"));
        for (const char* text : {"a", "b", "c"})
            AaGpuLinkedListAdd(list, word(text));
        AaGpuLinkedListPut(list, index, word("x"));
        EXPECT_EQ(expected, textOf(list));
        AaGpuLinkedListClear(list);
    }
    AaGpuLinkedList* list;
    AaGpuLinkedListCreate(&list);
    // The same pointer is stored twice, so removal at position 2 must go by position: "sbsd"
    // becomes "sbd", whereas removal by value would give "bsd".
    void* same = word("s");
    for (void* value : {same, word("b"), same, word("d")})
        AaGpuLinkedListAdd(list, value);
    AaGpuLinkedListRemove(list, 2);
    AaGpuLinkedListRemove(list, 9);
    EXPECT_EQ("sbd", textOf(list));
    AaGpuLinkedListClear(list);
}

TEST(AaGpuLists, MapsHandOutAllElementsHoweverMany)
{
    AaGpuLinkedList* map;
    AaGpuLinkedMapCreate(&map);
    u32 keys[2] = {1, 2};
    // The keys alternate, so each of the two gets 250 elements. The map itself serves as a
    // non-null value.
    for (int i = 0; i < 500; ++i)
        AaGpuLinkedMapAdd(map, &keys[i % 2], map);
    u32 count;
    auto** elements = AaGpuLinkedMapGet(map, &keys[1], &count, AaGpuMapCompareInt);
    EXPECT_EQ(250u, count);
    AaGpuLinkedMapRemove(map, elements[249]);
    AaMemUnRef(&elements);
    elements = AaGpuLinkedMapGetAll(map, &count);
    EXPECT_EQ(499u, count);
    for (u32 i = 0; i < count; ++i)
        AaGpuLinkedMapRemove(map, elements[i]);
    AaMemUnRef(&elements);
    // An empty map gives null, not an array of length 0.
    EXPECT_EQ(nullptr, AaGpuLinkedMapGetAll(map, &count));
    AaGpuLinkedListClear(map);
}

TEST(AaGpuLists, QueueAndStackOrder)
{
    AaGpuLinkedQueue* queue = AaGpuLinkedQueueCreate(nullptr, nullptr);
    void* values[3] = {AaMemMalloc(1), AaMemMalloc(1), AaMemMalloc(1)};
    AaGpuLinkedQueuePushBack(queue, values[1]);
    AaGpuLinkedQueuePushBack(queue, values[2]);
    AaGpuLinkedQueuePushFront(queue, values[0]);
    EXPECT_EQ(values[0], AaGpuLinkedQueuePopFront(queue));
    EXPECT_EQ(values[2], AaGpuLinkedQueueBack(queue));
    EXPECT_EQ(2u, AaGpuLinkedQueueSize(queue));
    // This value has left the queue, so the test releases it; the other two are still queued when
    // the queue is destroyed.
    AaMemUnRef(&values[0]);
    AaGpuLinkedQueueDestroy(&queue);
    EXPECT_EQ(nullptr, queue);
    EXPECT_EQ(nullptr, AaGpuLinkedQueuePopBack(queue));

    AaGpuLifo* lifo = AaGpuLifoCreate();
    // 0 is refused because Pop returns 0 for an empty stack.
    EXPECT_EQ(0u, AaGpuLifoPush(lifo, 0));
    for (u64 value : {1, 2, 3})
        AaGpuLifoPush(lifo, value);
    EXPECT_EQ(2u, AaGpuLifoRemove(lifo, 2));
    // Destroying a stack that still holds values fails and leaves it usable, so 3 and 1 can still
    // be popped.
    EXPECT_EQ(0u, AaGpuLifoDestroy(&lifo));
    EXPECT_EQ(3u, AaGpuLifoPop(lifo));
    EXPECT_EQ(1u, AaGpuLifoPop(lifo));
    EXPECT_EQ(0u, AaGpuLifoPop(lifo));
    EXPECT_EQ(1u, AaGpuLifoDestroy(&lifo));
}

TEST(AaBitset, PackedItemsKeepTheirNeighboursAndTheirPlace)
{
    AaBitset* set = AaBitsetInit(64);
    EXPECT_EQ(0, AaBitsetSet(set, 3));
    // Get returns the bit in its place, 1 << 3 = 8, and all ones for an index past the end.
    EXPECT_EQ(8u, AaBitsetGet(set, 3));
    EXPECT_EQ(0xFFFFFFFFu, AaBitsetGet(set, 64));
    AaBitsetUninit(&set);

    AaPackedArray* array = AaPackedArrayInit(4, 22);
    // Four states need 2 bits, and 22 items take 44 bits, rounded up to 6 bytes. Items count from
    // 1 and start at the last byte, so item 1 is the low two bits of bytes[5].
    ASSERT_EQ(6u, array->size);
    AaPackedArraySetState(array, 1, 3);
    EXPECT_EQ(3, array->bytes[5]);
    EXPECT_EQ(-1, AaPackedArraySetState(array, 1, 4));
    AaPackedArrayDestroy(&array);
    EXPECT_EQ(nullptr, AaPackedArrayInit(128, 1));
    // Mostly counts just above a power of two, where an item needs one more bit. Everything is
    // written before anything is read, so a write that spills into a neighbour is noticed.
    for (u32 states : {1, 2, 3, 5, 9, 17, 33, 65, 127}) {
        array = AaPackedArrayInit(states, 100);
        for (u32 item = 1; item <= 100; ++item)
            AaPackedArraySetState(array, item, u8(item * 31 % states));
        for (u32 item = 1; item <= 100; ++item)
            EXPECT_EQ(item * 31 % states, AaPackedArrayGetState(array, item));
        AaPackedArrayDestroy(&array);
    }
}
