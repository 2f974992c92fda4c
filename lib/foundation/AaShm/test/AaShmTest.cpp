/*
 * Exercises shared memory objects and System V segments across process and user borders, where
 * ownership, mode bits and sharing become visible. Child bodies started through TestProcess report
 * by exit code, while workAsOtherUser forks a child that changes its identity before it runs the
 * given work. Tests that need a second user skip themselves where the switch fails. The tests of
 * named objects share one object name, so they hold a TestNodeName, whose name becomes part of the
 * real object name.
 */
#include "AaMem.h"
#include "AaShm.h"
#include "TestProcess.h"

#include <csignal>
#include <cstring>
#include <filesystem>
#include <grp.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/shm.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

AA_CHILD(shmWriter)
{
    auto* text = static_cast<char*>(OpenAndMapShmObj("TEST_OBJECT", 100));
    if (text == nullptr)
        return 1;
    strcpy(text, "written elsewhere");
    return 0;
}

// Acts as an application that has changed its user; it keeps its group.
AA_CHILD(shmOfAnotherUser)
{
    constexpr uid_t nobody = 65534;
    // Runs while the process still has its first user. The parent later opens the object under a
    // name that contains a user ID, so both sides must arrive at the same one.
    AaGpuHelpersSharedObjectGetUid();
    umask(0002);
    if (setuid(nobody) != 0)
        return 2;
    close(CreateShmObj("TEST_OBJECT", 100));
    auto* text = static_cast<char*>(OpenAndMapShmObj("TEST_OBJECT", 100));
    // Exits with 0 after the write, since strcpy returns its non-null target, and with 1 if the
    // mapping failed. Code 2 stays reserved for a refused setuid, which the test turns into a
    // skip.
    return text == nullptr || !strcpy(text, "written as nobody");
}

TEST(AaShm, UsersOfOneGroupShareObjects)
{
    TestNodeName node;
    if (const int result = TestProcess("shmOfAnotherUser").wait(); result == 2)
        GTEST_SKIP() << "a user namespace has no other user";
    else
        ASSERT_EQ(0, result);
    const auto* text = static_cast<char*>(OpenAndMapShmObj("TEST_OBJECT", 100));
    ASSERT_NE(nullptr, text);
    EXPECT_STREQ("written as nobody", text);
}

// Runs work as another user. Returns false where there is none, as in a user namespace.
template <class Work>
static bool workAsOtherUser(Work work)
{
    const pid_t stranger = fork();
    if (stranger == 0) {
        constexpr uid_t nobody = 65534;
        // The user changes last, because setgroups and setgid need the privilege that setuid gives
        // up.
        const bool isStranger = setgroups(0, nullptr) == 0 && setgid(nobody) == 0 && setuid(nobody) == 0;
        if (isStranger)
            work();
        // _exit leaves out the exit handlers and buffered output that the child inherited from the
        // test process.
        _exit(!isStranger);
    }
    int status = 0;
    waitpid(stranger, &status, 0);
    return status == 0;
}

// The other user's folder may be nested deeper than a process has descriptors, and may be filled again and
// again.
TEST(AaShm, AnotherUsersFolderIsMovedAway)
{
    TestNodeName node;
    char* name = GetShmObjName("TEST_OBJECT");
    const std::string path = "/dev/shm/" + std::string(name);
    AaMemUnRef(&name);
    const auto makeDeepFolder = [&] {
        std::string folder = path;
        // The first pass creates the absolute path; after each chdir, "x" lands one level deeper:
        // path, path/x, path/x/x. Only the forked child changes its working directory.
        for (int depth = 0; depth < 300 && mkdir(folder.c_str(), 0700) == 0; ++depth, folder = "x")
            (void)!chdir(folder.c_str());
    };
    if (!workAsOtherUser(makeDeepFolder))
        GTEST_SKIP() << "no other user";
    rlimit limit;
    getrlimit(RLIMIT_NOFILE, &limit);
    // With 200 descriptors for 300 levels, code that holds one open per level would run out. The
    // hard limit stays, so the soft limit can be raised again below.
    const rlimit few{200, limit.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
    EXPECT_LE(0, CreateShmObj("TEST_OBJECT", 100));
    setrlimit(RLIMIT_NOFILE, &limit);
    for (const auto& entry : std::filesystem::directory_iterator("/dev/shm"))
        if (entry.path().string().starts_with(path + "."))
            std::filesystem::remove_all(entry.path());
}

TEST(AaShm, AnotherUsersSegmentIsNotUsed)
{
    constexpr size_t size = 4096;
    const u32 key = u32(getpid());
    // The stranger must occupy the very key that CreateXsiShmObj will try. With key 0x4D2 and a
    // user ID of 0 it is 0xE55004D2.
    const auto kernelKey = key_t(key + AaGpuHelpersSharedObjectGetUid() + 0xE5500000u);
    if (!workAsOtherUser([&] { shmget(kernelKey, 1, IPC_CREAT | 0666); }))
        GTEST_SKIP() << "no other user";
    const int id = CreateXsiShmObj(key, size, 0);
    shmid_ds segment{};
    EXPECT_EQ(0, shmctl(id, IPC_STAT, &segment));
    // The stranger's segment would show 65534 as its creator, and its mode 0666 would leave 0006
    // in the next check.
    EXPECT_EQ(getuid(), segment.shm_perm.cuid);
    EXPECT_EQ(0, segment.shm_perm.mode & 0007);
    EXPECT_EQ(1u, CleanUpXsiShm(key));
}

TEST(AaShm, ObjectsBelongToTheNode)
{
    TestNodeName node;
    EXPECT_EQ(nullptr, OpenAndMapShmObj("TEST_OBJECT", 100));
    EXPECT_EQ(0u, CheckIfShmObjExist("TEST_OBJECT"));
    // This umask would cut a plain 0770 down to 0750, so the mode check below also proves that
    // creation does not depend on the umask.
    umask(0022);
    const i32 fd = CreateShmObj("TEST_OBJECT", 100);
    ASSERT_LE(0, fd);
    struct stat status;
    fstat(fd, &status);
    EXPECT_EQ(0770u, status.st_mode & ACCESSPERMS); // other users' processes in the node's group may open it
    close(fd);
    char* name = GetShmObjName("TEST_OBJECT");
    EXPECT_EQ("QOX-TEST_OBJECT-" + std::to_string(getuid()) + "-" + node.name(), name);
    EXPECT_EQ(0, access(("/dev/shm/" + std::string(name)).c_str(), F_OK));
    AaMemUnRef(&name);
    // Mapped before the child writes, so the text can only appear here if both processes share the
    // same memory.
    auto* text = static_cast<char*>(OpenAndMapShmObj("TEST_OBJECT", 100));
    EXPECT_EQ(0, TestProcess("shmWriter").wait());
    EXPECT_STREQ("written elsewhere", text);
    EXPECT_EQ(1u, UnmapShmObj(text, 100));
    EXPECT_EQ(1u, CleanUpShm("TEST_OBJECT"));
    EXPECT_EQ(0u, CleanUpShm("TEST_OBJECT"));
}

// Fails without blocked signals, for example on Debian 12's kernel.
TEST(AaShm, SignalsDoNotInterruptTheAllocationOfObjects)
{
    TestNodeName node;
    // The default action of SIGALRM would end the process. An empty handler lets the signal
    // interrupt system calls instead, here every 5 ms.
    signal(SIGALRM, [](int) {});
    ualarm(5000, 5000);
    for (int i = 0; i < 20; ++i) {
        const i32 fd = CreateShmObj("TEST_OBJECT", 32 << 20);
        EXPECT_LE(0, fd);
        close(fd);
        CleanUpShm("TEST_OBJECT");
    }
    // Stops the timer, which would otherwise keep firing during later tests.
    ualarm(0, 0);
}
