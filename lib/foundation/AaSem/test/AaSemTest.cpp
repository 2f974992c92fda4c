/*
 * Tests the semaphores and the locks built on them, with threads inside one process and with child
 * processes where the node shares a lock. A child is started by its name as a TestProcess and
 * meets its parent in a named semaphore or a mapped file. Polled counters, a line of output or a
 * kill bring the threads and processes into the wanted state before a check. Tests that create a
 * named semaphore unlink it at the end.
 */
#include "AaCpu.h"
#include "AaError.h"
#include "AaFormerProgram.h"
#include "AaGuards.h"
#include "AaNodeLock.h"
#include "AaProcFile.h"
#include "AaSem.h"
#include "TestProcess.h"

#include <atomic>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

AA_CHILD(semPoster)
{
    SAaSem* sem;
    AaSemCreateNamedC(&sem, "test", 0);
    AaSemPost(sem);
    AaSemDestroy(sem);
    return 0;
}

TEST(AaSem, NamedSemaphoreIsSharedByTheNode)
{
    TestNodeName node;
    SAaSem* sem;
    // This mask would take the group's write right from a new file, so the check of 0660 below
    // shows that creation restores it.
    umask(0022);
    AaSemCreateNamedC(&sem, "test", 0);
    const std::string file = "/dev/shm/sem.qox-test-" + std::to_string(getuid()) + "-" + node.name();
    struct stat status {};
    EXPECT_EQ(0, stat(file.c_str(), &status));
    EXPECT_EQ(0660u, status.st_mode & ACCESSPERMS); // other users' processes in the node's group may open it
    TestProcess poster("semPoster");
    // The count starts at 0, so this returns only after the child's post.
    AaSemWait(sem);
    EXPECT_EQ(0, poster.wait());
    AaSemDestroy(sem);
    AaSemUnlink("test");
    AaSemUnlink("test");
    EXPECT_NE(0, access(file.c_str(), F_OK));

    // 63 characters are the longest name allowed; one more ends the process.
    AaSemCreateNamedC(&sem, std::string(63, 'n').c_str(), 1);
    AaSemDestroy(sem);
    AaSemUnlink(std::string(63, 'n').c_str());
    EXPECT_DEATH(AaSemCreateNamedC(&sem, std::string(64, 'n').c_str(), 1), "");
}

// Both threads have the same processor. A post wakes the urgent thread at once, so the other one can finish
// only while the urgent thread sleeps.
TEST(AaSem, AnUrgentThreadWaitsForALessUrgentOne)
{
    SAaSem* sem;
    SAaCpuAtomic64 counter = {};
    AaCpuSpinLockInit(&counter.lock);
    const auto start = [](int priority, std::function<void()> work) {
        return std::thread([=] {
            const u32 all = AaCpuAffinityGetCoreMask(0);
            const sched_param parameters{priority};
            // Keeps only the lowest processor of the mask: 12 & -12 is 4.
            AaCpuAffinitySetCoreMask(0, all & -all);
            pthread_setschedparam(pthread_self(), SCHED_FIFO, &parameters); // refused to some users
            work();
        });
    };
    // In the first case the urgent thread destroys the semaphore while the other may still be
    // inside its post. In the second it wants the counter's lock, which the other holds while it
    // posts. An urgent thread that spun without sleeping would keep the only processor and never
    // end.
    const std::function<void()> cases[][2] = {
        {[&] { AaSemDestroy(sem); }, [&] { AaSemPost(sem); }},
        {[&] { AaCpuAtomicInc64(&counter), AaSemDestroy(sem); },
         [&] { AaCpuSpinLockTryLock(&counter.lock), AaSemPost(sem), AaCpuSpinLockUnlock(&counter.lock); }}};
    for (const auto& [urgent, other] : cases) {
        AaSemCreateC(&sem, 0);
        std::thread first = start(2, [&] { AaSemWait(sem), urgent(); });
        usleep(10000); // until it waits
        start(1, other).join();
        first.join();
    }
    // Only the second case increments the counter.
    EXPECT_EQ(1, AaCpuAtomicRead64(&counter));
}

TEST(AaSem, WriterGoesBeforeNewReaders)
{
    SAaSemRwLock* lock;
    AaSemRwLockCreate(&lock);
    AaSemRwLockReadLock(lock);
    std::atomic<int> order = 0;
    int writerAt = 0, readerAt = 0;
    std::thread writer([&] {
        AaSemRwLockWriteLock(lock);
        writerAt = ++order;
        AaSemRwLockWriteUnlock(lock);
    });
    auto value = [&](const i32& counter) {
        AaSemWait(lock->guard);
        const i32 found = counter;
        AaSemPost(lock->guard);
        return found;
    };
    // The reader may start only when the writer is counted, or it would get in at once beside the
    // first reader.
    ASSERT_TRUE(waitFor([&] { return value(lock->waitingWriters) == 1; }));
    std::thread reader([&] {
        AaSemRwLockReadLock(lock);
        readerAt = ++order;
        AaSemRwLockReadUnlock(lock);
    });
    ASSERT_TRUE(waitFor([&] { return value(lock->waitingReaders) == 1; }));
    AaSemRwLockWriteUnlock(lock); // does nothing, because the caller is not the writer
    // The last active reader posts for the writer. The waiting reader gets its post only when the
    // writer unlocks.
    AaSemRwLockReadUnlock(lock);
    writer.join();
    reader.join();
    EXPECT_EQ(1, writerAt);
    EXPECT_EQ(2, readerAt);
    AaSemRwLockDestroy(&lock);
    EXPECT_EQ(nullptr, lock);
}

TEST(AaSem, ASlowWaiterIsPostedOnce)
{
    SAaSemRwLock* lock;
    AaSemRwLockCreate(&lock);
    // Counting a waiter by hand imitates a thread that was woken but has not run yet. The first
    // unlock raises the semaphore to 1, and the other four find it equal to the number of waiters
    // and post nothing.
    for (const auto& [waiting, sem] : {std::pair{&lock->waitingWriters, lock->writerWait},
                                       std::pair{&lock->waitingReaders, lock->readerWait}}) {
        *waiting = 1;
        for (int i = 0; i < 5; ++i) {
            AaSemRwLockWriteLock(lock);
            AaSemRwLockWriteUnlock(lock);
        }
        i32 posts;
        AaSemGetValue(sem, &posts);
        EXPECT_EQ(1, posts); // otherwise it would finally overflow, which is fatal
        *waiting = 0;
    }
    AaSemRwLockDestroy(&lock);
}

TEST(AaSem, ReadersAndWritersKeepTwoCountersEqual)
{
    SAaSemRwLock* lock;
    AaSemRwLockCreate(&lock);
    int a = 0, b = 0;
    std::atomic<bool> equal = true;
    std::vector<std::thread> threads;
    for (int t = 0; t < 6; ++t)
        threads.emplace_back([&, t] {
            for (int i = 0; i < 3000; ++i) {
                // Each thread writes in every fourth round: 3000 / 4 = 750 times, and six threads
                // make 4500.
                if ((i + t) % 4 == 0) {
                    AaSemRwLockWriteLock(lock);
                    ++a;
                    ++b;
                    AaSemRwLockWriteUnlock(lock);
                } else {
                    AaSemRwLockReadLock(lock);
                    if (a != b)
                        equal = false;
                    AaSemRwLockReadUnlock(lock);
                }
            }
        });
    for (auto& thread : threads)
        thread.join();
    EXPECT_TRUE(equal);
    EXPECT_EQ(4500, a);
    AaSemRwLockDestroy(&lock);
}

TEST(AaSem, RecursiveMutexCountsItsOwnersLocks)
{
    SAaSemReMutex* mutex;
    AaSemReMutexCreate(&mutex);
    u32 granted = 0;
    // The last of these locks is refused but counted, hence as many unlocks below.
    for (int i = 0; i < 65536; ++i)
        granted += AaSemReMutexLock(mutex);
    EXPECT_EQ(65535u, granted);
    i32 value;
    for (int i = 0; i < 65536; ++i) {
        AaSemReMutexGetValue(mutex, &value);
        ASSERT_EQ(0, value);
        AaSemReMutexUnlock(mutex);
    }
    AaSemReMutexGetValue(mutex, &value);
    EXPECT_EQ(1, value);
    EXPECT_EQ(0u, AaSemReMutexUnlock(mutex));
    AaSemReMutexLock(mutex);
    // The death test runs in a child process, so the parent still owns the mutex and can unlock
    // it.
    EXPECT_DEATH(std::thread([&] { AaSemReMutexUnlock(mutex); }).join(), "");
    AaSemReMutexUnlock(mutex);
    AaSemReMutexDestroy(&mutex);
}

TEST(AaSem, UnlinkIgnoresAFolder)
{
    TestNodeName node;
    const std::string folder = "/dev/shm/sem.qox-test-" + std::to_string(getuid()) + "-" + node.name();
    ASSERT_TRUE(std::filesystem::create_directory(folder));
    AaSemUnlink("test"); // would end the process if it failed
}

static AaNodeLockHolder* mapHolder(const std::string& path)
{
    const int fd = open(path.c_str(), O_RDWR | O_CREAT, 0600);
    // Fills a new file with zeros, which means a free lock, and leaves an existing one of this
    // size as it is. So parent and child can both call this for one file.
    if (ftruncate(fd, 4096) != 0)
        return nullptr;
    void* page = mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
    close(fd);
    return static_cast<AaNodeLockHolder*>(page);
}

static pthread_mutex_t* mutexBehind(AaNodeLockHolder* holder)
{
    return reinterpret_cast<pthread_mutex_t*>(holder + 1);
}

AA_CHILD(nodeLockHolder)
{
    SAaSem* sem;
    AaSemCreateNamedC(&sem, "lock", 1);
    aaNodeLockEnter(sem, mapHolder(args[0]));
    // The parent waits for this line, which shows that the lock is held.
    puts("held");
    pause();
    return 0;
}

TEST(AaSem, NodeLockIsTakenOverFromADeadHolderOnly)
{
    TestNodeName node;
    const std::string page = node.folder() + "/holder";
    AaNodeLockHolder* holder = mapHolder(page);
    SAaSem* sem;
    AaSemCreateNamedC(&sem, "lock", 1);
    TestProcess other("nodeLockHolder", {page});
    ASSERT_EQ("held", other.readLine());
    std::atomic<bool> entered = false, died = false;
    std::thread waiter([&] {
        AaNodeLock lock(sem, holder);
        died = lock.holderDied();
        entered = true;
    });
    EXPECT_FALSE(waitFor([&] { return entered.load(); }, 300));
    other.kill(SIGKILL);
    other.wait();
    waiter.join();
    EXPECT_TRUE(died);
    // The waiter left the lock normally after taking it over, so no death is reported again.
    EXPECT_FALSE(AaNodeLock(sem, holder).holderDied());
    // This thread's id equals the process id, as aaDisownNodeLock needs.
    aaNodeLockEnter(sem, holder);
    aaDisownNodeLock(*holder); // as a new program does after exec()
    EXPECT_TRUE(AaNodeLock(sem, holder).holderDied());
    AaSemDestroy(sem);
    AaSemUnlink("lock");
}

// Holds two locks of the node while its core is written, which takes seconds but little memory.
AA_CHILD(lockedInItsCore)
{
    // Only one page of this is touched; the others need no memory but still have to be passed over
    // by the dump.
    constexpr size_t size = 200ull << 30;
    AaNodeLockHolder* holder = mapHolder(args[0]);
    SAaSem* sem;
    AaSemCreateNamedC(&sem, "lock", 1);
    void* empty =
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (empty == MAP_FAILED)
        return 1;
    *static_cast<char*>(empty) = 1;
    // The soft limit may forbid a core, so it is raised to the hard one.
    rlimit limit;
    getrlimit(RLIMIT_CORE, &limit);
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_CORE, &limit);
    (void)!chdir(std::filesystem::path(args[0]).parent_path().c_str());
    aaNodeLockEnter(sem, holder);
    aaSharedMutexLock(mutexBehind(holder));
    return raise(SIGQUIT);
}

TEST(AaSem, ALockIsFreeWhileItsCrashedHolderWritesACore)
{
    TestNodeName node;
    const std::string page = node.folder() + "/holder";
    AaNodeLockHolder* holder = mapHolder(page);
    ASSERT_EQ(0, aaSharedMutexInit(mutexBehind(holder), PTHREAD_MUTEX_ERRORCHECK));
    SAaSem* sem;
    AaSemCreateNamedC(&sem, "lock", 1);
    TestProcess crashed("lockedInItsCore", {page});
    const u32 thread = u32(crashed.pid());
    // Ends also if the child dies without a core, and then the test is skipped.
    waitFor([&] { return aaIsCoreWritten(thread) || !aaThreadAlive(thread); });
    if (!aaIsCoreWritten(thread))
        GTEST_SKIP() << "no core is written here";
    EXPECT_TRUE(AaNodeLock(sem, holder).holderDied());
    EXPECT_EQ(AaLockResult::OwnerDied, aaSharedMutexLock(mutexBehind(holder)));
    // The process still exists here, so both locks were freed before its end.
    EXPECT_TRUE(aaIsCoreWritten(thread));
    crashed.kill(SIGKILL);
    AaSemDestroy(sem);
    AaSemUnlink("lock");
}
