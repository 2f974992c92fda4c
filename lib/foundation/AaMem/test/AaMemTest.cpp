#include "AaMem.h"
#include "AaMemHeaps.h"
#include "TestProcess.h"

#include <algorithm>
#include <csignal>
#include <cstring>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <sys/mman.h>
#include <unistd.h>
#include <vector>

static const u32* word(const void* payload, int offset)
{
    return reinterpret_cast<const u32*>(static_cast<const char*>(payload) + offset);
}

TEST(AaMem, BlockCarriesItsHeaderAndDestructorRunsOnceAtTheLastReference)
{
    static int destroyed;
    void* block = AaMemAllocId(0, 5000, 77);
    EXPECT_EQ(77u, *word(block, -40));
    EXPECT_EQ(5000u, *word(block, -32));
    EXPECT_EQ(1u, *word(block, -28));
    EXPECT_EQ(AAMEM_BLOCK_END_MARK, *word(block, -8));
    SAaMemObjectClass counting = {[](void*, SAaMemBlockHeader*, SAaMemPrivPoolHndlr*) { ++destroyed; }};
    AaMemObjectClassSet(block, &counting);
    void* second = AaMemRef(block);
    AaMemUnRef(&block);
    EXPECT_EQ(nullptr, block);
    EXPECT_EQ(0, destroyed);
    AaMemUnRef(&second);
    EXPECT_EQ(1, destroyed);
    AaMemUnRef(&second);
}

TEST(AaMem, DamagedAndTwiceReleasedBlocksEndTheProcess)
{
    EXPECT_DEATH(
        {
            auto* block = static_cast<char*>(AaMemAlloc(0, 100));
            block[100] = 0;
            AaMemUnRef(&block);
        },
        "");
    EXPECT_DEATH(
        {
            void* block = AaMemAlloc(0, 5000);
            void* again = block;
            AaMemUnRef(&block);
            AaMemUnRef(&again);
        },
        "");
}

static int offered, keep;

static i32 keepBlocks(const SAaMemEvent*, ...)
{
    ++offered;
    return keep;
}

// The memory tracing keeps released blocks for a while and releases them later in the same way.
TEST(AaMem, ListenerKeepsABlockUntilItLetsGo)
{
    offered = 0;
    keep = 1;
    auto previous = AaMemEventListenerSet(EAaMemEvent_Free, keepBlocks);
    auto* block = static_cast<char*>(AaMemAlloc(0, 100));
    void* kept = block;
    memset(block, 7, 100);
    AaMemUnRef(&block);
    EXPECT_EQ(7, static_cast<char*>(kept)[99]);
    keep = 0;
    AaMemUnRef(&kept);
    EXPECT_EQ(2, offered);
    AaMemEventListenerSet(EAaMemEvent_Free, previous);
}

TEST(AaMem, PoolsOfOneNameShareAnId)
{
    alignas(8) static char area[4096];
    ASSERT_EQ(1u, AaMemPoolInit_Slab(area, sizeof area, 100));
    SAaMemPoolHandler slab = {0,
                              0,
                              AaMemAllocator_Slab,
                              AaMemSafeAllocator_Slab,
                              AaMemUnAllocator_Slab,
                              AaMemPoolInfoReader_Slab,
                              AaMemValidityChecker_Slab,
                              AaMemBlockAddr2Obj_Slab,
                              AaMemBlockObj2Addr_Slab,
                              nullptr,
                              nullptr,
                              area};
    u32 first = 0, second = 0, other = 0;
    AaMemPoolAttach(&first, "test.slab", &slab);
    AaMemPoolAttach(&second, "test.slab", &slab);
    AaMemPoolAttach(&other, "test.other", &slab);
    EXPECT_EQ(0x10000u, first);
    EXPECT_EQ(first, second);
    EXPECT_NE(first, other);

    std::vector<void*> blocks;
    while (void* block = AaMemAlloc(first, 100))
        blocks.push_back(block);
    SAaMemPoolInfo info;
    EXPECT_EQ(EAaMemRet_Ok, AaMemPoolInfoGet(first, &info));
    EXPECT_EQ(blocks.size(), info.allocations);
    EXPECT_EQ(info.currentSize, info.allocations);
    for (void*& block : blocks)
        AaMemUnRef(&block);
    EXPECT_EQ(nullptr, AaMemAlloc(first, 101 + 4));

    EXPECT_EQ(EAaMemRet_Ok, AaMemPoolDetach(first));
    EXPECT_EQ(EAaMemRet_Ok, AaMemPoolDetach(first));
    EXPECT_EQ(EAaMemRet_InvalidPool, AaMemPoolDetach(first));
    EXPECT_EQ(EAaMemRet_InvalidPool, AaMemPoolDetach(0));
    EXPECT_EQ(nullptr, AaMemAlloc(first, 10));
}

AA_CHILD(memReader)
{
    AaMemEeInit();
    SAaMemBlockObj object = {u32(std::stoul(args[0])), u32(std::stoul(args[1]))};
    void* payload = nullptr;
    if (AaMemBlockObj2Addr(&object, &payload) != EAaMemRet_Ok)
        return 1;
    bool same = strcmp(static_cast<char*>(payload), "from another process") == 0;
    // The other process's destructor must not be called here.
    AaMemUnRef(&payload);
    return same ? 0 : 2;
}

TEST(AaMem, SharedBlocksTravelBetweenProcesses)
{
    TestNodeName node;
    ASSERT_EQ(0u, AaMemCeInit());
    ASSERT_EQ(0u, AaMemEeInit());
    for (u32 pool : {AAMEM_POOL_SDM, AAMEM_POOL_MDM}) {
        void* block = AaMemAllocId(pool, 5000, 77);
        ASSERT_NE(nullptr, block);
        strcpy(static_cast<char*>(block), "from another process");
        SAaMemObjectClass bad = {[](void*, SAaMemBlockHeader*, SAaMemPrivPoolHndlr*) { abort(); }};
        AaMemObjectClassSet(block, &bad);
        SAaMemBlockObj object;
        ASSERT_EQ(EAaMemRet_Ok, AaMemBlockAddr2Obj(block, &object));
        TestProcess reader("memReader", {std::to_string(object.poolId), std::to_string(object.offset)});
        EXPECT_EQ(0, reader.wait());
    }
    EXPECT_DEATH(AaMemAlloc(AAMEM_POOL_SDM, 1048537), "");
    for (int turn = 0; turn < 3; ++turn) {
        std::vector<void*> blocks;
        while (void* block = AaMemAlloc(AAMEM_POOL_SDM, 1000000))
            blocks.push_back(block);
        EXPECT_EQ(15u, blocks.size());
        for (void*& block : blocks)
            AaMemUnRef(&block);
    }
    AaMemEeUninit();
    AaMemCeUninit();
}

AA_CHILD(memHammer)
{
    AaMemEeInit();
    std::mt19937 random{u32(getpid())};
    std::vector<void*> blocks(20);
    puts("ready");
    for (;;) {
        void*& block = blocks[random() % blocks.size()];
        AaMemUnRef(&block);
        block = AaMemAlloc(AAMEM_POOL_SDM, 1 + random() % 10000);
    }
}

// Processes are killed at random points inside the heap. It must stay intact, and other processes must not
// wait for long.
TEST(AaMem, SharedHeapOutlivesKilledProcesses)
{
    TestNodeName node;
    ASSERT_EQ(0u, AaMemCeInit());
    ASSERT_EQ(0u, AaMemEeInit());
    std::mt19937 random(1);
    for (int round = 0; round < 12; ++round) {
        TestProcess a("memHammer"), b("memHammer");
        ASSERT_EQ("ready", a.readLine());
        ASSERT_EQ("ready", b.readLine());
        usleep(random() % 3000);
        a.kill(SIGKILL);
        b.kill(SIGKILL);
        a.wait();
        b.wait();
        std::vector<std::pair<void*, u32>> blocks;
        for (int i = 0; i < 50; ++i) {
            const u32 size = 1 + random() % 20000;
            if (void* block = AaMemAlloc(AAMEM_POOL_SDM, size))
                blocks.push_back({memset(block, i, size), size});
        }
        EXPECT_LT(5u, blocks.size());
        for (auto& [block, size] : blocks) {
            auto* bytes = static_cast<u8*>(block);
            EXPECT_TRUE(std::all_of(bytes, bytes + size, [&](u8 b) { return b == bytes[0]; }));
            AaMemUnRef(&block);
        }
    }
}

namespace {
// A heap in plain memory. Blocks are allocated and released at random, and their content is checked.
struct HeapModel {
    std::vector<u8> area;
    void* heap;
    std::map<u8*, u32> blocks;
    std::mt19937 random{5};

    HeapModel(u32 size, u32 largest) : area(size + 8), heap(area.data() + 1)
    {
        EXPECT_EQ(1u, OffsetBmmInitHeap(&heap, size, largest));
    }
    bool allocate(u32 size)
    {
        auto* block = static_cast<u8*>(OffsetBmmAllocNil(&heap, size, 0));
        if (block == nullptr)
            return false;
        auto next = blocks.lower_bound(block);
        EXPECT_TRUE(next == blocks.end() || block + size <= next->first);
        EXPECT_TRUE(next == blocks.begin() || std::prev(next)->first + std::prev(next)->second <= block);
        blocks[block] = size;
        memset(block, u8(size), size);
        return true;
    }
    void release(std::map<u8*, u32>::iterator at)
    {
        auto [block, size] = *at;
        EXPECT_TRUE(std::all_of(block, block + size, [&](u8 b) { return b == u8(size); }));
        void* p = block;
        OffsetBmmFree(&heap, &p);
        blocks.erase(at);
    }
};
} // namespace

TEST(AaMem, OffsetHeapKeepsBlocksApartAndComesBackWhole)
{
    struct {
        u32 size, largest, pages, capacity9;
    } heaps[] = {{0x1000000, 0x100000, 15, 32728}, {0x100000, 0xFFD8, 15, 2008}, {20000, 512, 34, 0}};
    for (auto& [size, largest, pages, capacity9] : heaps) {
        HeapModel model(size, largest);
        for (int step = 0; step < 20000; ++step) {
            if (model.random() % 100 < 55) {
                const u32 limit = 1u << (2 + model.random() % 20);
                model.allocate(std::min(4 + u32(model.random()) % limit, largest));
            } else if (!model.blocks.empty()) {
                auto at = model.blocks.begin();
                std::advance(at, model.random() % std::min<size_t>(model.blocks.size(), 50));
                model.release(at);
            }
        }
        while (!model.blocks.empty())
            model.release(model.blocks.begin());
        u32 count = 0;
        while (model.allocate(largest))
            ++count;
        EXPECT_EQ(pages, count);
        SAaMemOffsetBmmInfo info;
        GetOffsetBmmInfo(model.heap, &info);
        EXPECT_EQ(capacity9, info.capacities[9]);
        EXPECT_EQ(info.total + 1, info.used);
        EXPECT_EQ(capacity9 != 0, model.allocate(std::max(capacity9, 4u))); // in the page at the area's end
    }
}

// The file ends in the middle of the fifth page, like a shared object when shared memory is full.
TEST(AaMem, HeapWithoutMemoryBehindItIsFull)
{
    constexpr u32 heapSize = 0x100000, largestBlock = 0xFFD8;
    const int fd = memfd_create("heap", MFD_CLOEXEC);
    ASSERT_EQ(0, ftruncate(fd, heapSize));
    void* area = mmap(nullptr, heapSize, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
    void* heap = area;
    ASSERT_EQ(1u, OffsetBmmInitHeap(&heap, heapSize, largestBlock));
    ASSERT_EQ(0, ftruncate(fd, 4 * largestBlock + 0x8000));
    std::vector<void*> blocks;
    while (void* block = OffsetBmmAllocNil(&heap, largestBlock, 0))
        blocks.push_back(memset(block, 1, largestBlock));
    EXPECT_EQ(4u, blocks.size());
    for (void* block : blocks)
        OffsetBmmFree(&heap, &block);
    EXPECT_NE(nullptr, OffsetBmmAllocNil(&heap, 100, 0));
    munmap(area, heapSize);
    close(fd);
}

TEST(AaMem, FreedSlotsJoinTheEndOfTheSlab)
{
    alignas(8) char area[40 + 4 * 24];
    auto* slab = reinterpret_cast<AaMemSlab*>(area);
    ASSERT_EQ(0u, AaMemSlabPoolInit(slab, sizeof area, 8));
    char* slots[2] = {static_cast<char*>(AaMemSlabPoolAlloc(slab)),
                      static_cast<char*>(AaMemSlabPoolAlloc(slab))};
    EXPECT_EQ(slots[0] + 24, slots[1]);
    AaMemSlabPoolFree(slab, slots[0]);
    EXPECT_EQ(slots[1] + 24, AaMemSlabPoolAlloc(slab));
    EXPECT_EQ(slots[1] + 48, AaMemSlabPoolAlloc(slab));
    EXPECT_EQ(slots[0], AaMemSlabPoolAlloc(slab));
    EXPECT_EQ(nullptr, AaMemSlabPoolAlloc(slab));
}
