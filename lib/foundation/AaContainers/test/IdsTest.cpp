/*
 * Checks by exact values that ids and memory elements are handed out in order, run out with 0 or
 * null, and come back once after being freed. The shared fifo is found by name, so a child process
 * can map the same object and die holding its lock. The local stores are laid over one vector in
 * turn, and each Init starts afresh on what the previous store left there.
 */
#include "AaGpuIdFifo.h"
#include "AaShm.h"
#include "TestProcess.h"

#include <csignal>
#include <cstring>
#include <gtest/gtest.h>
#include <unistd.h>
#include <vector>

static AaGpuEuIdFifo* mapFifo()
{
    return static_cast<AaGpuEuIdFifo*>(OpenAndMapShmObj("TEST_FIFO", 8208));
}

// Dies with the lock in the middle of an allocation: the slot is already empty, but the indexes are
// unchanged.
AA_CHILD(fifoKilledInside)
{
    // The child maps the parent's object by name, so its write to the slot is visible to the
    // parent after the kill.
    AaGpuEuIdFifo* fifo = mapFifo();
    AaGpuEuIdFifo_CreateSemaphoreForEe();
    AaGpuEuIdFifo_LockMutex();
    fifo->entries[fifo->readIndex] = 0;
    return kill(getpid(), SIGKILL);
}

TEST(AaGpuIdFifo, EuIdsComeBackInOrderAndOutliveAKilledProcess)
{
    TestNodeName node;
    close(CreateShmObj("TEST_FIFO", 8208));
    AaGpuEuIdFifo* fifo = mapFifo();
    ASSERT_EQ(0u, AaGpuEuIdFifo_Init(fifo, 0, 2047));
    for (u32 id = 1; id <= 3; ++id)
        EXPECT_EQ(id, AaGpuEuIdFifo_Alloc(fifo));
    // Just the first 2 counts: the second is already free, and 0 and 2048 lie outside 1 to 2047.
    // Three taken minus one freed leaves 2.
    for (u32 id : {2u, 2u, 0u, 2048u})
        AaGpuEuIdFifo_Free(fifo, id);
    EXPECT_EQ(2u, AaGpuEuIdFifo_NumAllocatedIds(fifo));

    EXPECT_EQ(-SIGKILL, TestProcess("fifoKilledInside").wait());
    EXPECT_EQ(5u, AaGpuEuIdFifo_Alloc(fifo)); // id 4 was lost with the process
    for (u32 id = 6; id <= 2047; ++id)
        ASSERT_EQ(id, AaGpuEuIdFifo_Alloc(fifo));
    // The freed 2 went to the end of the queue, so it comes out after 2047, and then the fifo is
    // empty.
    EXPECT_EQ(2u, AaGpuEuIdFifo_Alloc(fifo));
    EXPECT_EQ(0u, AaGpuEuIdFifo_Alloc(fifo));
    AaGpuEuIdFifo_Free(fifo, 4);
    EXPECT_EQ(4u, AaGpuEuIdFifo_Alloc(fifo));
    AaGpuEuIdFifo_Uninit();
}

TEST(AaGpuIdFifo, LocalStoresHandOutEveryIdOnce)
{
    std::vector<u64> memory(4096);
    auto* fifo = reinterpret_cast<AaGpuIdFifo*>(memory.data());
    // The first id is the base plus one: base 1 and 5000 ids give 2 to 5001. Ids 1 and 5002 below
    // are just outside and must be ignored.
    ASSERT_EQ(0u, AaGpuIdFifo_Init(fifo, 1, 5000));
    for (int round = 0; round < 2; ++round) {
        for (u32 id = 2; id <= 5001; ++id)
            ASSERT_EQ(id, AaGpuIdFifo_Alloc(fifo));
        EXPECT_EQ(0u, AaGpuIdFifo_Alloc(fifo));
        for (u32 id = 1; id <= 5002; ++id)
            AaGpuIdFifo_Free(fifo, id);
        AaGpuIdFifo_Free(fifo, 5001);
        EXPECT_EQ(5000u, AaGpuIdFifo_NumFreeIds(fifo));
    }
    AaGpuIdFifo_Uninit(fifo);

    auto* pool = reinterpret_cast<AaGpuIdPool*>(memory.data());
    AaGpuIdPool_Init(pool, 10, 3);
    for (u32 id : {11u, 12u, 13u, 0u})
        EXPECT_EQ(id, AaGpuIdPool_Alloc(pool));
    AaGpuIdPool_Free(pool, 12);
    EXPECT_EQ(12u, AaGpuIdPool_Alloc(pool));

    auto* elements = reinterpret_cast<AaGpuSharedMemPool*>(memory.data());
    AaGpuSharedMemPool_Init(elements, 1024, 24);
    std::vector<void*> taken;
    while (void* element = AaGpuSharedMemPool_Alloc(elements))
        taken.push_back(memset(element, 0xFF, 24));
    EXPECT_EQ(36u, taken.size());
    AaGpuSharedMemPool_Free(elements, taken[20]);
    AaGpuSharedMemPool_Free(elements, taken[20]);
    EXPECT_EQ(1u, AaGpuSharedMemPool_NumFree(elements));
    EXPECT_EQ(taken[20], AaGpuSharedMemPool_Alloc(elements));
}
