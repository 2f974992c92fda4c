/*
 * Tests the toolbox against the real system: locks whose owner dies, thread lookup, polling under
 * signals, the signal stack, file replacement, program starts and option parsing. Code that must
 * crash, exit or lose its main thread runs in a child process declared with AA_CHILD, which a test
 * starts by name through TestProcess. Several tests change state of the whole process, such as
 * signal handlers, timers, limits or the current folder, and put back the part that would disturb
 * later tests.
 */
#include "AaDescriptor.h"
#include "AaGuards.h"
#include "AaOptions.h"
#include "AaRunProgram.h"
#include "AaSafeFile.h"
#include "AaSignalStack.h"
#include "TestProcess.h"

#include <atomic>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <semaphore>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

AA_CHILD(lockAndDie)
{
    int fd = open(args[0].c_str(), O_RDWR);
    auto* mutex =
        static_cast<pthread_mutex_t*>(mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    aaSharedMutexLock(mutex);
    // SIGKILL leaves no chance to unlock, so the mutex in the shared file still belongs to a dead
    // thread.
    return kill(getpid(), SIGKILL);
}

TEST(Toolbox, SharedMutexOutlivesItsOwner)
{
    TestNodeName node;
    std::string path = node.folder() + "/mutex";
    int fd = open(path.c_str(), O_RDWR | O_CREAT, 0600);
    ASSERT_EQ(0, ftruncate(fd, 4096));
    auto* mutex =
        static_cast<pthread_mutex_t*>(mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    ASSERT_EQ(0, aaSharedMutexInit(mutex, PTHREAD_MUTEX_ERRORCHECK));
    // A death by signal is reported as the negative signal number.
    EXPECT_EQ(-SIGKILL, TestProcess("lockAndDie", {path}).wait());
    int repairs = 0;
    {
        // The dead owner makes this lock call the repair function. The lock taken after this block
        // finds the mutex in order, so repairs stays at 1.
        AaSharedLock lock(mutex, [&] { ++repairs; });
        EXPECT_TRUE(lock.held());
        EXPECT_FALSE(AaSharedLock(mutex).held()); // this thread already holds it
        std::thread([&] {
            EXPECT_EQ(AaLockResult::Failed, aaSharedMutexLock(mutex, 20));
            EXPECT_EQ(ETIMEDOUT, errno);
        }).join();
    }
    EXPECT_TRUE(AaSharedLock(mutex, [&] { ++repairs; }).held());
    EXPECT_EQ(1, repairs);
}

AA_CHILD(mainThreadGone)
{
    pthread_t thread;
    pthread_create(
        &thread, nullptr,
        [](void*) -> void* {
            puts("running");
            pause();
            return nullptr;
        },
        nullptr);
    // Ends only the main thread; the process lives on with the thread that pauses.
    pthread_exit(nullptr);
}

TEST(Toolbox, ThreadsAreFoundWithoutProc)
{
    const pid_t process = getpid(), ended = fork();
    if (ended == 0)
        _exit(0);
    // Once the child has been waited for, its id no longer names a process, not even a zombie.
    waitpid(ended, nullptr, 0);
    const pid_t child = fork();
    if (child == 0) {
        // With /dev as the root there is no /proc. A process without the right to chroot tries
        // again in its own user namespace; 77 reports that this failed too.
        if (chroot("/dev") != 0 && (unshare(CLONE_NEWUSER) != 0 || chroot("/dev") != 0))
            _exit(77);
        const u32 self = u32(getpid());
        // Each wrong answer sets a bit of its own, so the status names the failed check: 4 means
        // that the ended process was taken for alive, 8 that this thread was found in the parent
        // process.
        _exit(!aaThreadAlive(u32(process)) << 0 | !aaThreadAlive(self, self) << 1 |
              aaThreadAlive(u32(ended)) << 2 | aaThreadAlive(self, u32(process)) << 3 | aaThreadAlive(0) << 4);
    }
    int status = 0;
    waitpid(child, &status, 0);
    if (WIFEXITED(status) && WEXITSTATUS(status) == 77)
        GTEST_SKIP() << "no right to hide /proc";
    EXPECT_EQ(0, status);
}

TEST(Toolbox, ProcessLivesOnWithoutItsMainThread)
{
    TestProcess process("mainThreadGone");
    ASSERT_EQ("running", process.readLine());
    // The line comes from the second thread, so the main thread may still need a moment to end.
    usleep(1000);
    EXPECT_TRUE(aaThreadAlive(u32(process.pid())));
    process.kill(SIGKILL);
    // The kill takes effect with a delay, so the check is repeated.
    EXPECT_TRUE(waitFor([&] { return !aaThreadAlive(u32(process.pid())); }));
}

TEST(Toolbox, PollTimesOutDespiteSignals)
{
    int ends[2];
    ASSERT_EQ(0, pipe(ends));
    pollfd input{ends[0], POLLIN, 0};
    signal(SIGALRM, [](int) {});
    // A signal arrives every 1000 microseconds, many times during the wait below.
    ualarm(1000, 1000);
    EXPECT_EQ(0, aaPoll(&input, 1, 50)); // the wait would never end if each signal restarted it
    EXPECT_EQ(1, write(ends[1], "x", 1));
    EXPECT_EQ(1, aaPoll(&input, 1, -1));
    ualarm(0, 0);
}

TEST(Toolbox, WaitingForASharedMutexKeepsErrno)
{
    // Static, because a signal handler must be a lambda without captures.
    static std::atomic<int> signals{0};
    pthread_mutex_t mutex;
    ASSERT_EQ(0, aaSharedMutexInit(&mutex, PTHREAD_MUTEX_ERRORCHECK));
    std::binary_semaphore isHeld(0);
    std::jthread holder([&] {
        AaSharedLock lock(&mutex);
        isHeld.release();
        // Holding the mutex until 20 signals have come makes sure that the other thread is
        // interrupted while it waits.
        while (signals < 20)
            std::this_thread::yield();
    });
    // Without this, the main thread could lock first and would not have to wait at all.
    isHeld.acquire();
    signal(SIGALRM, [](int) { ++signals; });
    ualarm(1000, 1000);
    errno = EDOM;
    const AaSharedLock lock(&mutex);
    EXPECT_EQ(EDOM, errno);
    ualarm(0, 0);
}

AA_CHILD(exitsInAHandler)
{
    aaSignalStackSet();
    struct sigaction action {};
    // exit() destroys the thread's SignalStack while the handler still runs on that memory.
    // Unmapping it there would crash the child instead of giving status 7.
    action.sa_handler = [](int) { exit(7); };
    action.sa_flags = SA_ONSTACK;
    sigaction(SIGTERM, &action, nullptr);
    return raise(SIGTERM);
}

TEST(Toolbox, AHandlerOnTheSignalStackMayExit)
{
    EXPECT_EQ(7, TestProcess("exitsInAHandler").wait());
}

TEST(Toolbox, SafeFileKeepsTheOldOneWhenTheDiskIsFull)
{
    TestNodeName node;
    std::string path = node.folder() + "/f", content;
    EXPECT_EQ(ENOENT, aaSafeFileRead(path, content));
    ASSERT_EQ(0, aaSafeFileWrite(path, "old", {0664}));
    rlimit before, small{2, 2};
    getrlimit(RLIMIT_FSIZE, &before);
    // The hard limit stays as it was, because an unprivileged process could not raise it again
    // afterwards.
    small.rlim_max = before.rlim_max;
    // By default SIGXFSZ would kill the process; when it is ignored, the write fails with EFBIG.
    signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    // "newer" has 5 bytes but only 2 fit, so the new file is given up and "old" remains.
    EXPECT_EQ(EFBIG, aaSafeFileWrite(path, "newer"));
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_EQ(0, aaSafeFileRead(path, content));
    EXPECT_EQ("old", content);
    // The number lies above the highest thread id Linux allows, so the next write of path takes
    // this file for a dead writer's and removes it.
    ASSERT_EQ(0, aaSafeFileWrite(path + ".new-999999999", "left by a killed writer"));
    ASSERT_EQ(0, aaSafeFileWrite(path, "new"));
    struct stat s;
    stat(path.c_str(), &s);
    // The last write passed no mode, so 0664 must come from the replaced file.
    EXPECT_EQ(0664u, s.st_mode & 0777);
    EXPECT_EQ(1, std::distance(std::filesystem::directory_iterator(node.folder()), {}));
}

TEST(Toolbox, SafeFileDoesNotWaitForTheWriterOfAFifo)
{
    TestNodeName node;
    std::string path = node.folder() + "/fifo", content;
    ASSERT_EQ(0, mkfifo(path.c_str(), 0600));
    EXPECT_EQ(EINVAL, aaSafeFileRead(path, content));
}

TEST(Toolbox, ProgramsRunWithoutAShell)
{
    std::string output;
    // A shell would split at the semicolon and expand $HOME; here each word reaches echo as it is.
    int status = aaProgramRun({"echo", "a b", "$HOME;x"}, &output);
    EXPECT_EQ(0, status);
    EXPECT_EQ("a b $HOME;x\n", output);
    // A program that cannot be started gives a negative errno value, while a finished one gives a
    // wait status.
    EXPECT_EQ(-ENOENT, aaProgramRun({"/no/such"}));
    EXPECT_EQ(7, WEXITSTATUS(aaProgramRun({"sh", "-c", "exit 7"})));
    EXPECT_EQ(-ETIMEDOUT, aaProgramRun({"sleep", "60"}, nullptr, 50));
}

TEST(Toolbox, NoProgramOfTheCurrentFolderRunsInPlaceOfAMissingOne)
{
    TestNodeName node;
    const auto before = std::filesystem::current_path();
    std::filesystem::current_path(node.folder());
    // The link would run successfully if the current folder were searched.
    std::filesystem::create_symlink("/bin/true", "missing");
    EXPECT_EQ(-ENOENT, aaProgramRun({"missing"}));
    std::filesystem::current_path(before);
}

TEST(Toolbox, OptionsParseLikeGetopt)
{
    // Operands move behind the options, so "-a 1 -b2 c" ends with "1 c". Two colons allow only an
    // attached argument: "-d5" has one, while the 6 after "-d" is an operand. After the argument
    // of a letter marked "=", the remaining words are operands even if they look like options.
    // When an unknown letter or a missing argument ends the parsing, the words stay in their first
    // order.
    struct {
        std::vector<std::string> words;
        const char* list;
        const char* seen; // letters with their arguments, then the operands
    } cases[] = {
        {{"x", "-a", "1", "-b2", "c"}, "ab:", "a b=2 | 1 c"},
        {{"x", "one", "-l", "v", "two", "-a"}, ":al:", "l=v a | one two"},
        {{"x", "-d5", "-d", "6"}, "d::", "d=5 d | 6"},
        {{"x", "-a", "--", "-z"}, ":a", "a | -z"},
        {{"x", "-as", "n", "-v", "-h"}, "as=", "a s=n | -v -h"},
        {{"x", "-a", "-l"}, ":al:", ":l | -a -l"},
        {{"x", "-a", "b", "-z", "-y"}, ":a", "?z | -a b -z -y"},
        {{"x", "-a", "b", "-h"}, ":a", "h | -a b -h"},
        {{"x", "-abv", "-"}, "ab:", "a b=v | -"},
    };
    for (auto& c : cases) {
        std::vector<char*> argv;
        for (auto& w : c.words)
            argv.push_back(w.data());
        AaOptions options(i32(argv.size()), argv.data(), c.list);
        std::string seen;
        for (int o; (o = options.next()) != -1;) {
            seen += char(o);
            // For these two results the letter concerned is in options.option.
            if (o == '?' || o == ':')
                seen += char(options.option);
            seen += options.argument != nullptr ? "=" + std::string(options.argument) + " " : " ";
        }
        seen += "|";
        for (size_t i = size_t(options.index); i < argv.size(); ++i)
            seen += std::string(" ") + argv[i];
        EXPECT_EQ(c.seen, seen) << c.words[1];
    }
}
