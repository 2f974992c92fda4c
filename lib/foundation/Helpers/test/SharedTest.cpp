#include "AaGpuHelpers.h"
#include "AaGpuIdFifo.h"
#include "AaMem.h"
#include "AaShm.h"
#include "TestProcess.h"

#include <algorithm>
#include <csignal>
#include <cstring>
#include <gtest/gtest.h>
#include <unistd.h>
#include <vector>

AA_CHILD(shmWriter)
{
    auto* text = static_cast<char*>(OpenAndMapShmObj("TEST_OBJECT", 100));
    if (text == nullptr)
        return 1;
    strcpy(text, "written elsewhere");
    return 0;
}

TEST(AaShm, ObjectsBelongToTheNode)
{
    TestNodeName node;
    EXPECT_EQ(nullptr, OpenAndMapShmObj("TEST_OBJECT", 100));
    EXPECT_EQ(0u, CheckIfShmObjExist("TEST_OBJECT"));
    const i32 fd = CreateShmObj("TEST_OBJECT", 100);
    ASSERT_LE(0, fd);
    close(fd);
    char* name = GetShmObjName("TEST_OBJECT");
    EXPECT_EQ("QOX-TEST_OBJECT-" + std::to_string(getuid()) + "-" + node.name(), name);
    EXPECT_EQ(0, access(("/dev/shm/" + std::string(name)).c_str(), F_OK));
    AaMemUnRef(&name);
    auto* text = static_cast<char*>(OpenAndMapShmObj("TEST_OBJECT", 100));
    EXPECT_EQ(0, TestProcess("shmWriter").wait());
    EXPECT_STREQ("written elsewhere", text);
    EXPECT_EQ(1u, UnmapShmObj(text, 100));
    EXPECT_EQ(1u, CleanUpShm("TEST_OBJECT"));
    EXPECT_EQ(0u, CleanUpShm("TEST_OBJECT"));
}

// On Debian 12's kernel, for one.
TEST(AaShm, SignalsDoNotKeepObjectsFromTheirMemory)
{
    TestNodeName node;
    signal(SIGALRM, [](int) {});
    ualarm(5000, 5000);
    for (int i = 0; i < 20; ++i) {
        const i32 fd = CreateShmObj("TEST_OBJECT", 32 << 20);
        EXPECT_LE(0, fd);
        close(fd);
        CleanUpShm("TEST_OBJECT");
    }
    ualarm(0, 0);
}

static AaGpuEuIdFifo* mapFifo()
{
    return static_cast<AaGpuEuIdFifo*>(OpenAndMapShmObj("TEST_FIFO", 8208));
}

// Dies with the lock while an id is half taken: its slot is empty, nothing else has changed.
AA_CHILD(fifoKilledInside)
{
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
    for (u32 id : {2u, 2u, 0u, 2048u})
        AaGpuEuIdFifo_Free(fifo, id);
    EXPECT_EQ(2u, AaGpuEuIdFifo_NumAllocatedIds(fifo));

    EXPECT_EQ(-SIGKILL, TestProcess("fifoKilledInside").wait());
    EXPECT_EQ(5u, AaGpuEuIdFifo_Alloc(fifo)); // 4 went with the process
    for (u32 id = 6; id <= 2047; ++id)
        ASSERT_EQ(id, AaGpuEuIdFifo_Alloc(fifo));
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

TEST(AaGpuHelpers, HexdumpFitsItsLineAndShowsEverything)
{
    u8 bytes[] = {0x41, 0x42, 0x43, 0x20};
    u8* cursor = bytes;
    u32 left = sizeof bytes;
    char line[52];
    AaGpuHelpersHexdumpBuild(&cursor, &left, line, sizeof line, 4, 1, 0);
    EXPECT_STREQ(" 41424320 | ABC.", line);
    EXPECT_EQ(0u, left);

    std::vector<u8> many(1000, 'z');
    for (u32 size = 1; size <= 60; ++size) {
        for (u32 flags = 0; flags < 4; ++flags) {
            std::vector<char> exact(size); // the sanitizer sees a byte too much
            cursor = many.data();
            left = u32(many.size());
            AaGpuHelpersHexdumpBuild(&cursor, &left, exact.data(), size, 4, flags & 1, flags & 2);
            const std::string text = exact.data();
            const size_t shown = many.size() - left;
            EXPECT_EQ(flags & 1 ? shown : 0u, size_t(std::count(text.begin(), text.end(), 'z')));
        }
    }

    char name[31];
    AaGpuHelpersRandomStringBuild(name, sizeof name);
    EXPECT_EQ(30u, strlen(name));
    EXPECT_EQ(30u, strspn(name, "abcdefghijklmnopqrstuvwxyz1234567890ABCDEFGHIJKLMNOPQRSTUVWXYZ"));
}
