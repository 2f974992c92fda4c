#include "Zone.h"
#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <vector>

using namespace AaRtos;

namespace {

// Every free list and both kinds of maps, so that two states of a pool can be compared.
std::vector<std::vector<u64>> freeBlocks()
{
    std::vector<std::vector<u64>> blocks;
    const u8* base = reinterpret_cast<u8*>(rtos_ipcZone);
    for (const FreeArea& area : rtos_ipcZone->area) {
        auto& list = blocks.emplace_back();
        const u64 anchor = u64(reinterpret_cast<const u8*>(&area) - base);
        for (u64 at = area.list.next; at != anchor; at = reinterpret_cast<const FreeBlock*>(base + at)->next)
            list.push_back(at);
        std::sort(list.begin(), list.end());
    }
    return blocks;
}

struct Pool {
    explicit Pool(size_t size) : memory(size / 8)
    {
        RTOS_ipcInitCe(memory.data(), size);
        RTOS_ipcInitEe(memory.data());
    }
    ~Pool() { rtos_ipcZone = nullptr; }
    std::vector<u64> memory;
};

constexpr u64 headMark = 0x1122334455667788;

} // namespace

TEST(AaRTOSApiZone, SizesAndLayoutOfTheDefaultPool)
{
    Pool pool(4 << 20);
    EXPECT_EQ(6912u, rtos_ipcZone->pageOffset);
    EXPECT_EQ(16357u, rtos_ipcZone->totalPages);
    EXPECT_EQ(16357u, rtos_ipcZone->freePages);
    for (auto [size, order] :
         std::map<u64, u32>{{1, 0}, {256, 0}, {257, 1}, {512, 1}, {513, 2}, {32769, 8}, {65536, 8}})
        EXPECT_EQ(order, RTOS_ipcGetOrderForChunk(size)) << size;
    EXPECT_EQ(nullptr, RTOS_ipcAlloc(65537, &headMark, sizeof headMark));

    // A single page is taken from the end of a free block, and freeing it restores the lists. The first
    // allocation takes the single page that is left over at the end of the pool.
    RTOS_ipcAlloc(256, &headMark, sizeof headMark);
    auto before = freeBlocks();
    ASSERT_EQ(1u, before[2].size());
    void* page = RTOS_ipcAlloc(256, &headMark, sizeof headMark);
    EXPECT_EQ(before[2][0] + 1024 - 256,
              u64(static_cast<u8*>(page) - reinterpret_cast<u8*>(pool.memory.data())));
    EXPECT_TRUE(RTOS_ipcFree(page));
    EXPECT_EQ(before, freeBlocks());
}

// A write beyond the end of a message may damage a free block. This must not affect other messages.
TEST(AaRTOSApiZone, DamagedFreeBlocksAreMended)
{
    for (bool allocateNext : {true, false}) {
        Pool pool(1 << 20);
        const auto fresh = freeBlocks();
        void *buddy = RTOS_ipcAlloc(512, &headMark, sizeof headMark),
             *block = RTOS_ipcAlloc(512, &headMark, sizeof headMark);
        ASSERT_TRUE(RTOS_ipcFree(buddy));
        std::memset(buddy, 0xEE, 100);
        if (allocateNext) {
            buddy = RTOS_ipcAlloc(512, &headMark, sizeof headMark);
            ASSERT_TRUE(RTOS_ipcFree(buddy));
        }
        ASSERT_TRUE(RTOS_ipcFree(block));
        EXPECT_EQ(fresh, freeBlocks());
        EXPECT_EQ(rtos_ipcZone->totalPages, rtos_ipcZone->freePages);
    }
}

// Compares random use with a model, for pools whose maps end at unusual places. The lists can be rebuilt from
// the allocation maps at any time.
TEST(AaRTOSApiZone, RandomUseLeavesNoTrace)
{
    for (size_t size : {size_t(1) << 20, size_t(4) << 20, size_t(85) << 20}) {
        Pool pool(size);
        const auto fresh = freeBlocks();
        const u64 total = rtos_ipcZone->totalPages;
        std::map<u8*, u64> live;
        std::minstd_rand random(7);
        for (int i = 0; i < 20000; ++i) {
            if (random() % 5 < 3) {
                u64 wanted = 1 + random() % (random() % 8 == 0 ? 65536 : 2000);
                auto* block = static_cast<u8*>(RTOS_ipcAlloc(wanted, &headMark, sizeof headMark));
                if (block == nullptr)
                    continue;
                u64 real = RTOS_ipcGetAllocatedSize(wanted);
                auto next = live.lower_bound(block);
                ASSERT_TRUE(next == live.end() || block + real <= next->first);
                ASSERT_TRUE(next == live.begin() ||
                            std::prev(next)->first + std::prev(next)->second <= block);
                std::memset(block + 8, 0xEE, real - 8);
                live[block] = real;
            } else if (!live.empty()) {
                auto victim = std::next(live.begin(), long(random() % std::min<size_t>(live.size(), 50)));
                ASSERT_EQ(0u, RTOS_ipcIsBuffFree(victim->first));
                ASSERT_TRUE(RTOS_ipcFree(victim->first));
                ASSERT_EQ(1u, RTOS_ipcIsBuffFree(victim->first));
                ASSERT_FALSE(RTOS_ipcFree(victim->first));
                live.erase(victim);
            }
            if (i % 4000 == 0) {
                auto lists = freeBlocks();
                u64 free = rtos_ipcZone->freePages;
                ASSERT_TRUE(zoneRebuild());
                ASSERT_EQ(lists, freeBlocks());
                ASSERT_EQ(free, rtos_ipcZone->freePages);
            }
        }
        while (freeBlocks()[8].empty()) {
            ASSERT_TRUE(RTOS_ipcFree(live.begin()->first));
            live.erase(live.begin());
        }
        // A page in the middle of a block cannot be freed alone.
        auto* big = static_cast<u8*>(RTOS_ipcAlloc(4096, &headMark, sizeof headMark));
        ASSERT_NE(nullptr, big);
        for (int inner : {256, 512, 2048, 100})
            EXPECT_FALSE(RTOS_ipcFree(big + inner));
        live[big] = 4096;
        for (auto& [block, length] : live)
            ASSERT_TRUE(RTOS_ipcFree(block));
        EXPECT_EQ(total, rtos_ipcZone->freePages);
        EXPECT_EQ(fresh, freeBlocks());
    }
}
