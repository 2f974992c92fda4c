// Compares the maps with std containers, with random operations.
#include "AaGpuSimpleHashMap.h"
#include "AaGpuSimpleTreapMap.h"
#include "AaGpuSimpleTreeMap.h"
#include "AaGpuSimpleTreeRadix.h"

#include <algorithm>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <string>
#include <vector>

namespace {
// The node comes first because Add gets the item's address and no offset, so item and node must
// share that address. The node holds pointers to key and priority, so the item must stay where it
// is while it is in the map.
struct TreapItem {
    AaGpuSimpleTreapMapNode node;
    u32 key;
    u32 priority;
};
struct TreeItem {
    AaGpuSimpleTreeMapNode node;
    u32 key;
};
struct HashItem {
    AaGpuSimpleHashMapNode node;
    u32 key;
};
// Few keys against 20000 steps, so the same items are added and removed again and again.
constexpr u32 keyCount = 200;

// The context is a counter of live blocks: it goes up here and down in deallocate, so 0 at the end
// means that everything was given back.
void* allocate(void* context, u64 size)
{
    ++*static_cast<int*>(context);
    return malloc(size);
}
void deallocate(void* context, void* memory)
{
    --*static_cast<int*>(context);
    free(memory);
}
} // namespace

// Returns the number of nodes below and including this one, so the caller can compare it with the
// expected size. A child may have the same priority as its parent, because 200 items share 50
// priorities.
static u32 checkHeap(const AaGpuSimpleTreapMapNode* node)
{
    if (node == nullptr)
        return 0;
    for (auto* child : {node->greater, node->notGreater}) {
        if (child != nullptr) {
            EXPECT_EQ(node, child->parent);
            EXPECT_LE(*static_cast<u32*>(child->priority), *static_cast<u32*>(node->priority));
        }
    }
    return 1 + checkHeap(node->greater) + checkHeap(node->notGreater);
}

TEST(AaGpuMaps, TreapKeepsKeysAndPrioritiesInOrder)
{
    AaGpuSimpleTreapMap map;
    AaGpuSimpleTreapMapInit(&map, AaGpuSimpleTreapMapComparatorU32, AaGpuSimpleTreapMapComparatorU32);
    // A fixed seed repeats the same sequence of operations on each run.
    std::mt19937 random(1);
    std::vector<TreapItem> items(keyCount);
    // Sorted from greatest to least, because the map's iterator hands out the greatest key first.
    std::map<u32, TreapItem*, std::greater<>> model;
    for (int step = 0; step < 20000; ++step) {
        TreapItem& item = items[random() % keyCount];
        // The key is the item's index, so no two items share a key and the model can tell from the
        // key whether this very item is in the map.
        item.key = u32(&item - items.data());
        if (model.count(item.key) == 0) {
            item.priority = random() % 50;
            item.node.key = &item.key;
            item.node.priority = &item.priority;
            AaGpuSimpleTreapMapAdd(&map, &item);
            model[item.key] = &item;
        } else if (random() % 2 == 0) {
            EXPECT_EQ(&item, AaGpuSimpleTreapMapRemove(&map, &item.key));
            EXPECT_EQ(nullptr, AaGpuSimpleTreapMapFind(&map, &item.key));
            model.erase(item.key);
        } else {
            // The node already points to this field, so the heap order may be broken from here
            // until PriorUpdate moves the node to its new place.
            item.priority = random() % 50;
            EXPECT_EQ(&item.priority, AaGpuSimpleTreapMapPriorUpdate(&map, &item.key, &item.priority));
        }
        if (step % 100 != 0)
            continue;
        // The size is checked three ways: by walking the links, by the map's own count, and by
        // iterating to the end.
        ASSERT_EQ(model.size(), checkHeap(map.root));
        ASSERT_EQ(model.size(), map.count);
        AaGpuSimpleTreapMapIterator iterator;
        void* at = AaGpuSimpleTreapMapIteratorGet(&map, &iterator);
        for (auto& [key, expected] : model) {
            ASSERT_EQ(expected, at);
            at = AaGpuSimpleTreapMapIteratorNext(&iterator);
        }
        ASSERT_EQ(nullptr, at);
    }
}

// Returns the number of black nodes on each path down.
static u32 checkColours(const AaGpuSimpleTreeMap& map, const AaGpuSimpleTreeMapNode* node)
{
    // The sentinel stands for a missing child and counts as one black node, so a lone black root
    // gives 2.
    if (node == &map.sentinel)
        return 1;
    const u32 greater = checkColours(map, node->greater), other = checkColours(map, node->notGreater);
    EXPECT_EQ(greater, other);
    // Colour 1 is black. A node of the other colour must have two black children, and for a leaf
    // both of them are the sentinel.
    EXPECT_TRUE(node->colour == 1 || (node->greater->colour == 1 && node->notGreater->colour == 1));
    return greater + (node->colour == 1);
}

TEST(AaGpuMaps, TreeMapStaysBalancedAndHandsOutTheGreatestFirst)
{
    // After its first use an item is in exactly one of the two maps, because it has a single node
    // to be linked by.
    AaGpuSimpleTreeMap map, other;
    AaGpuSimpleTreeMapInit(&map, AaGpuSimpleTreeMapComparatorU32);
    AaGpuSimpleTreeMapInit(&other, AaGpuSimpleTreeMapComparatorU32);
    std::mt19937 random(2);
    std::vector<TreeItem> items(keyCount);
    std::map<u32, TreeItem*, std::greater<>> model;
    for (int step = 0; step < 20000; ++step) {
        TreeItem& item = items[random() % keyCount];
        item.key = u32(&item - items.data());
        item.node.key = &item.key;
        if (model.count(item.key) != 0) {
            EXPECT_EQ(&item, AaGpuSimpleTreeMapMove(&map, &other, &item.key));
            EXPECT_EQ(nullptr, AaGpuSimpleTreeMapFind(&map, &item.key));
            model.erase(item.key);
        } else {
            // The node must leave the other map before it is linked into this one, or both trees
            // would share its links. On an item's first use it is in neither map, and the removal
            // must do nothing.
            AaGpuSimpleTreeMapRemove(&other, &item.key);
            AaGpuSimpleTreeMapAdd(&map, &item);
            model[item.key] = &item;
        }
        if (step % 50 != 0)
            continue;
        checkColours(map, map.root);
        ASSERT_EQ(model.size(), map.count);
        AaGpuSimpleTreeMapIterator iterator;
        void* at = AaGpuSimpleTreeMapIteratorGet(&map, &iterator);
        for (auto& [key, expected] : model) {
            ASSERT_EQ(expected, at);
            // Asked before Next, because it tells whether that call will return an element. At the
            // last element it must be false.
            const bool more = AaGpuSimpleTreeMapIteratorHasNext(&iterator);
            at = AaGpuSimpleTreeMapIteratorNext(&iterator);
            ASSERT_EQ(more, at != nullptr);
        }
        ASSERT_EQ(nullptr, at);
    }
}

TEST(AaGpuMaps, HashMapGrowsAndFindsEverything)
{
    int blocks = 0;
    AaGpuSimpleHashMap map;
    AaGpuSimpleHashMapInit(&map, AaGpuSimpleHashMapHasherU32, AaGpuSimpleHashMapComparatorU32, allocate,
                           deallocate, &blocks, 7);
    EXPECT_EQ(19u, map.bucketCount);
    std::vector<HashItem> items(1000);
    for (HashItem& item : items) {
        // Multiples of 7, so that 3 below is certain to be absent.
        item.key = u32(&item - items.data()) * 7;
        item.node.key = &item.key;
        AaGpuSimpleHashMapAdd(&map, &item);
        // 19 buckets last up to 14 elements and 43 up to 31; the 15th element brings the first
        // growth. Beyond 31 the bucket count is compared with itself, so later sizes are left
        // open.
        EXPECT_EQ(map.count <= 14 ? 19u : map.count <= 31 ? 43u : map.bucketCount, map.bucketCount);
    }
    // One live block after several growths means that each old bucket array was released.
    EXPECT_EQ(1, blocks);
    for (HashItem& item : items)
        EXPECT_EQ(&item, AaGpuSimpleHashMapFind(&map, &item.key));
    u32 absent = 3;
    EXPECT_EQ(nullptr, AaGpuSimpleHashMapRemove(&map, &absent));
    EXPECT_EQ(&items[5], AaGpuSimpleHashMapRemove(&map, &items[5].key));
    u32 count = 0;
    AaGpuSimpleHashMapIterator iterator;
    for (void* at = AaGpuSimpleHashMapIteratorGet(&map, &iterator); at;
         at = AaGpuSimpleHashMapIteratorNext(&iterator))
        ++count;
    EXPECT_EQ(999u, count);
    // The items live in the vector, so Prune has just the bucket array to give back, even with 999
    // elements still in the map.
    AaGpuSimpleHashMapPrune(&map);
    EXPECT_EQ(0, blocks);
}

namespace {
// The key pointer comes first because the tree gets the element's address and no offset. It points
// into text, so a Word must not be moved or have its text changed once the key is set.
struct Word {
    const char* key;
    std::string text;
};
std::vector<std::string> listOf(AaGpuSimpleTreeRadix& tree, const char* prefix)
{
    std::vector<std::string> keys;
    AaGpuSimpleTreeRadixIterator iterator;
    for (void* at = AaGpuSimpleTreeRadixPrefixIteratorGet(&tree, prefix, &iterator); at;
         at = AaGpuSimpleTreeRadixIteratorNext(&iterator))
        keys.push_back(static_cast<Word*>(at)->key);
    // The model is in alphabetical order, so sorting lets the two be compared without relying on
    // the order of the iterator.
    std::sort(keys.begin(), keys.end());
    return keys;
}
} // namespace

TEST(AaGpuMaps, RadixTreeFindsKeysAndPrefixes)
{
    int blocks = 0;
    AaGpuSimpleTreeRadix tree;
    AaGpuSimpleTreeRadixInit(&tree, allocate, deallocate, &blocks);
    std::mt19937 random(3);
    std::map<std::string, Word*> model;
    std::vector<Word> words(300);
    for (Word& word : words) {
        // One to six letters out of three, so many words share prefixes and several may have the
        // same text. The key is taken after the loop because appending can move the characters.
        for (u32 length = 1 + random() % 6; length > 0; --length)
            word.text += char('a' + random() % 3);
        word.key = word.text.c_str();
    }
    for (int step = 0; step < 5000; ++step) {
        Word& word = words[random() % words.size()];
        auto present = model.find(word.text);
        if (random() % 2 == 0) {
            // Adding a text that is already present replaces its element and returns the old one,
            // which may be a different Word or the same one.
            EXPECT_EQ(present != model.end() ? present->second : nullptr,
                      AaGpuSimpleTreeRadixAdd(&tree, &word));
            model[word.text] = &word;
        } else {
            EXPECT_EQ(present != model.end() ? present->second : nullptr,
                      AaGpuSimpleTreeRadixRemove(&tree, word.key));
            model.erase(word.text);
        }
        if (step % 50 != 0)
            continue;
        // The empty prefix matches every key, and seven letters are more than any key has, so that
        // list must be empty.
        for (const char* prefix : {"", "a", "ab", "cab", "bbbbbbb"}) {
            std::vector<std::string> expected;
            for (auto& [text, element] : model)
                if (text.starts_with(prefix))
                    expected.push_back(text);
            ASSERT_EQ(expected, listOf(tree, prefix)) << prefix;
        }
        for (const Word& each : words)
            ASSERT_EQ(model.count(each.text) != 0, AaGpuSimpleTreeRadixFind(&tree, each.key) != nullptr);
    }
    for (auto& [text, element] : model)
        AaGpuSimpleTreeRadixRemoveE(&tree, element);
    EXPECT_EQ(0, blocks);
}
