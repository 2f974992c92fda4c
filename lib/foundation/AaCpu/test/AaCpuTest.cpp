/*
 * Tests the 32-bit conditional operations, the spin lock with the 64-bit atomics, the affinity
 * mask, and the trace flush with the file copy. The operations run from a table of start value,
 * result and end value. The flush test puts its own function into aaCpuKernelTrace, so it needs no
 * kernel trace.
 */
#include "AaCpu.h"
#include "KernelTrace.h"
#include "TestProcess.h"

#include <climits>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

TEST(AaCpu, ConditionalAdditionsStopAtTheirBounds)
{
    struct {
        i32 (*operation)(i32*);
        i32 before, result, after;
    } rows[] = {
        {[](i32* p) { return AaCpuAtomicAdd32(p, 1); }, INT_MAX, INT_MIN, INT_MIN},
        {[](i32* p) { return AaCpuAtomicIncNotZero32(p); }, 0, 0, 0},
        {[](i32* p) { return AaCpuAtomicIncNotZero32(p); }, 5, 5, 6},
        {[](i32* p) { return AaCpuAtomicDecGreater32(p, 0, 1); }, 1, 1, 0},
        {[](i32* p) { return AaCpuAtomicDecGreater32(p, 0, 1); }, 0, 0, 0},
        {[](i32* p) { return AaCpuAtomicDecGreater32(p, 0, 1); }, -3, 0, -3},
        {[](i32* p) { return AaCpuAtomicAddIf32(p, 7, 2); }, 7, 9, 9},
        {[](i32* p) { return AaCpuAtomicAddIf32(p, 7, 2); }, 8, 7, 8},
        {[](i32* p) { return AaCpuAtomicCmpSwap32(p, 1, 2); }, 3, 3, 3},
        {[](i32* p) { return AaCpuAtomicCmpSwap32(p, 3, 2); }, 3, 3, 2},
    };
    for (auto& row : rows) {
        i32 word = row.before;
        EXPECT_EQ(row.result, row.operation(&word)) << "row " << &row - rows;
        EXPECT_EQ(row.after, word) << "row " << &row - rows;
    }
}

TEST(AaCpu, SpinLockAndWideValuesSerialiseThreads)
{
    SAaCpuSpinLock lock = {};
    // A zeroed lock is held, so the try must fail before the initialisation.
    EXPECT_EQ(0u, AaCpuSpinLockTryLock(&lock));
    AaCpuSpinLockInit(&lock);
    SAaCpuAtomic64 wide;
    AaCpuSpinLockInit(&wide.lock);
    AaCpuAtomicSet64(&wide, -1);
    // Deliberately not atomic: if the lock let two threads in together, increments could get lost
    // and the total would fall short of 4 * 20,000.
    i64 plain = 0;
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&] {
            for (int i = 0; i < 20000; ++i) {
                AaCpuSpinLockLock(&lock);
                ++plain;
                AaCpuSpinLockUnlock(&lock);
                AaCpuAtomicInc64(&wide);
            }
        });
    for (auto& thread : threads)
        thread.join();
    EXPECT_EQ(80000, plain);
    // Starts at -1, so 80,000 increments end at 79,999.
    EXPECT_EQ(79999, AaCpuAtomicRead64(&wide));
}

TEST(AaCpu, AffinityMaskIsExact)
{
    const u32 all = AaCpuAffinityGetCoreMask(0);
    ASSERT_NE(0u, all);
    // Isolates the lowest set bit: 0b1100 gives 0b0100.
    const u32 first = all & -all;
    // Id 0 means the calling thread, so the narrowed affinity ends with this thread and does not
    // reach the other tests.
    std::thread([&] {
        EXPECT_EQ(0, AaCpuAffinitySetCoreMask(0, first));
        EXPECT_EQ(first, AaCpuAffinityGetCoreMask(0));
        EXPECT_EQ(1u, AaCpuAffinityGetCoreCount(0));
        EXPECT_EQ(-1, AaCpuAffinitySetCoreMask(0, 0));
    }).join();
}

TEST(AaCpu, TraceFlushStopsAtTheFirstMissingCore)
{
    TestNodeName node;
    // Static, because a lambda that becomes a plain function pointer cannot capture.
    static std::vector<std::string> targets;
    aaCpuKernelTrace.copyFile = [](const char* source, const char* target) -> i32 {
        targets.push_back(std::filesystem::path(target).filename());
        return std::string(source).find("/cpu4/") != std::string::npos ? -1 : 0;
    };
    EXPECT_EQ(-1, AaCpuKernelTraceMark("%d", 1));
    EXPECT_EQ(0, AaCpuKernelTraceFlushCoreSpecificsToFiles(node.folder().c_str()));
    // Core 4 is in the list because its copy is attempted and then fails. The global trace follows
    // all the same.
    EXPECT_EQ((std::vector<std::string>{"ftrace_core_0.txt", "ftrace_core_1.txt", "ftrace_core_2.txt",
                                        "ftrace_core_3.txt", "ftrace_core_4.txt", "ftrace_all.txt"}),
              targets);

    const std::string source = node.folder() + "/source", target = node.folder() + "/target";
    // Larger than one 8192-byte chunk, so the copy loop has to run several times.
    std::ofstream(source) << std::string(100000, 'x');
    EXPECT_EQ(0, AaCpuCopyFile(source.c_str(), target.c_str()));
    EXPECT_EQ(100000u, std::filesystem::file_size(target));
    // Writes to /dev/full fail with "no space left", which the copy notices when it flushes.
    EXPECT_EQ(-1, AaCpuCopyFile(source.c_str(), "/dev/full"));
    EXPECT_EQ(-1, AaCpuCopyFile("/nowhere", target.c_str()));
}
