// Reports are read back from the early log file of a child process.
#include "AaAssert.h"
#include "AaConfigTag.h"
#include "AaGuards.h"
#include "AaPro.h"
#include "AaRTOSApi.h"
#include "AaSafeFile.h"
#include "TestProcess.h"

#include <atomic>
#include <barrier>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <gtest/gtest.h>
#include <linux/futex.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

// The early log's path is put into the environment, which child processes inherit, so their
// reports land in a file that the test can read. node_ must stay declared before file_, whose path
// is built from it.
class ErrorTest : public testing::Test {
protected:
    ErrorTest() { setenv("QOX_EARLY_LOGFILE", file_.c_str(), 1); }
    std::string log()
    {
        std::string text;
        aaSafeFileRead(file_, text);
        return text;
    }
    bool logged(const std::string& text) { return log().find(text) != std::string::npos; }

    TestNodeName node_;
    std::string file_ = node_.folder() + "/log";
};

// Turns a wrong reserved argument into -1, so that the comparison in the test fails.
i32 answer(i32 result, u32 reserved)
{
    return reserved == 0 ? result : -1;
}
// The handlers differ only in their number, which shows who answered. 0 means that the error was
// not taken and the next handler is asked.
i32 answer0(u32 reserved, EAaErrorFatality, i32, const void*, u32)
{
    return answer(0, reserved);
}
i32 answer7(u32 reserved, EAaErrorFatality, i32, const void*, u32)
{
    return answer(7, reserved);
}
i32 answer9(u32 reserved, EAaErrorFatality, i32, const void*, u32)
{
    return answer(9, reserved);
}

i32 raise(EAaErrorFatality fatality, i32 code, const char* extra = nullptr, u32 length = 0)
{
    return AaErrorExceptionRaise(fatality, code, extra, length, "what happened", "f.c", 3);
}

} // namespace

// Takes the fatality, the code and the extra data as texts. Base 0 lets the code be decimal or
// hexadecimal, and an empty third argument stands for no extra data.
AA_CHILD(errorRaises)
{
    auto code = i32(std::strtoul(args[1].c_str(), nullptr, 0));
    raise(EAaErrorFatality(std::atoi(args[0].c_str())), code, args[2].empty() ? nullptr : args[2].data(),
          u32(args[2].size()));
    return 0;
}

TEST_F(ErrorTest, ReportsContainCodeAndExtraData)
{
    struct Case {
        const char *fatality, *code, *extra;
        std::vector<const char*> expected, absent;
    };
    // The expected texts follow from the arguments. The lower half of 0x10015 is 0x15, which is
    // 21. The digits "0123456789" are the bytes 0x30 to 0x39, hence "30313233" and "3839" in the
    // dump. 0x80000000 must appear as the unsigned 2147483648. Fatality 3 gives a short report
    // without a call trace, and 7 is refused as an invalid parameter.
    const Case cases[] = {
        {"0",
         "0x10015",
         "0123456789",
         {"NEW -=-= Error Handler exception report =-=-", "QOX (21)", "what happened", "filename       : f.c",
          "line number    : 3", "30313233", "3839", "calltrace:"},
         {"Core dump generation"}},
        {"0", "1", "x > 0", {"internal (1)", "                 x > 0"}, {}},
        {"0", "0x2000000", "", {"33554432 (0x2000000)", "extra          : not defined"}, {}},
        {"0", "0x80000000", "", {"internal (2147483648)"}, {}},
        {"3",
         "5",
         "",
         {"Supervision detected an issue with", "further steps will be taken by supervisor"},
         {"calltrace:", "f.c"}},
        {"7",
         "5",
         "",
         {"internal (3)", "Invalid parameters given to call AaErrorExceptionRaise", "f.c"},
         {}}};
    for (const Case& c : cases) {
        SCOPED_TRACE(c.code);
        // Otherwise a text from the case before could satisfy this one.
        std::remove(file_.c_str());
        TestProcess child("errorRaises", {c.fatality, c.code, c.extra});
        ASSERT_EQ(0, child.wait());
        for (const char* text : c.expected)
            EXPECT_TRUE(logged(text)) << text << " in\n" << log();
        for (const char* text : c.absent)
            EXPECT_FALSE(logged(text)) << text;
    }
}

// Shows the order in which handlers are asked: first the thread's own, then the EE's, then the
// CE's. Registering returns the handler that was there before.
TEST_F(ErrorTest, FirstHandlerThatTakesTheErrorAnswers)
{
    AaErrorEeStartup();
    AaErrorEuHandlerRegister(answer0);
    AaErrorCeHandlerRegister(answer9);
    // The thread's own handler gives 0, so the CE's handler is asked and gives 9.
    EXPECT_EQ(9, raise(EAaErrorFatality_NonFatal, 5));
    AaErrorEeHandlerRegister(answer7);
    EXPECT_EQ(7, raise(EAaErrorFatality_NonFatal, 5));
    EXPECT_EQ(answer0, AaErrorEuHandlerRegister(answer9));
    EXPECT_EQ(9, raise(EAaErrorFatality_NonFatal, 5));
    // These 127 entries and the thread's own one fill all 128 places, so the next registration,
    // for 77, finds none.
    for (u32 eu = 1; eu < 128; ++eu)
        AaErrorEuHandlerRegisterFor(answer0, 0x800000 + eu);
    AaErrorEuHandlerRegisterFor(answer0, 77);
    EXPECT_EQ(nullptr, AaErrorEuHandlerRegisterFor(nullptr, 77)) << "there was no room for it";
    EXPECT_EQ(answer9, AaErrorEuHandlerRegister(nullptr));
    // The thread's own handler is gone, and those of other EUs are not asked, so the EE's handler
    // answers.
    EXPECT_EQ(7, raise(EAaErrorFatality_NonFatal, 5));
    EXPECT_EQ(answer7, AaErrorEeHandlerRegister(nullptr));
    AaErrorCeHandlerRegister(nullptr);
    EXPECT_EQ(0, raise(EAaErrorFatality_NonFatal, 5));
}

// 130 threads are more than the 128 places. If the entries of ended threads stayed, the last
// registration would find no room and the answer would not be 9.
TEST_F(ErrorTest, HandlersAreRemovedWhenTheirThreadsEnd)
{
    AaErrorEeStartup();
    for (int i = 0; i < 130; ++i)
        std::thread([] { AaErrorEuHandlerRegister(answer7); }).join();
    AaErrorEuHandlerRegister(answer9);
    EXPECT_EQ(9, raise(EAaErrorFatality_NonFatal, 5));
}

static std::atomic<int> stuckHandlers;
// Blocks only for errors that are not fatal, so that a fatal report can still pass through it.
static i32 sleepingHandler(u32, EAaErrorFatality fatality, i32, const void*, u32)
{
    ++stuckHandlers;
    if (fatality == EAaErrorFatality_NonFatal)
        std::this_thread::sleep_for(std::chrono::seconds(30));
    return 0;
}

// Keeps 20 reports busy in their handler, then raises a fatal error. Exit code 1 means that the
// preparation failed, and 2 that the fatal report returned.
AA_CHILD(errorFatalWhileBusy)
{
    AaErrorEeStartup();
    AaErrorEeHandlerRegister(sleepingHandler);
    for (int i = 0; i < 20; ++i)
        std::thread([] { raise(EAaErrorFatality_NonFatal, 5); }).detach();
    // The order matters: once all 20 are stuck, one more report must return 0 without reaching the
    // handler, which the unchanged count proves.
    if (!waitFor([] { return stuckHandlers == 20; }) || raise(EAaErrorFatality_NonFatal, 5) != 0 ||
        stuckHandlers != 20)
        return 1;
    if (args[0] == "assert")
        AA_ASSERT(stuckHandlers == 0);
    else
        raise(EAaErrorFatality_Fatal, 5);
    return 2;
}

// Runs both ways to a fatal error. A child that was ended by a signal gives the negative signal
// number.
TEST_F(ErrorTest, FatalReportsNeverReturn)
{
    for (const char* how : {"assert", "raise"}) {
        std::remove(file_.c_str());
        TestProcess child("errorFatalWhileBusy", {how});
        EXPECT_EQ(-SIGABRT, child.wait());
        EXPECT_TRUE(logged("===>>> aborting current EE")) << log();
    }
}

static i32 raisingHandler(u32, EAaErrorFatality, i32, const void*, u32)
{
    // The negated text is always false, so the assertion fails each time and its text can be found
    // in the log.
    AA_ASSERT(!"in the handler");
}

// The failing assertion calls the handler, which fails an assertion itself while the first report
// is still under way.
AA_CHILD(errorHandlerFails)
{
    AaErrorEeStartup();
    AaErrorEeHandlerRegister(raisingHandler);
    AA_ASSERT(!"outside");
    return 0;
}

// Both texts must be in the log: the inner failure may neither replace the first report nor hang
// the process.
TEST_F(ErrorTest, HandlerThatFailsDoesNotKeepTheProcessAlive)
{
    TestProcess child("errorHandlerFails");
    EXPECT_EQ(-SIGABRT, child.wait());
    EXPECT_TRUE(logged("outside"));
    EXPECT_TRUE(logged("in the handler"));
}

// Volatile, so that the compiler cannot tell that the recursion has no end.
static volatile int endless = 1;
// Uses at least 4096 bytes of stack per call until none is left. Reading here[0] after the inner
// call keeps the compiler from turning the recursion into a loop.
static int overflow(volatile char* above)
{
    volatile char here[4096];
    here[0] = *above;
    return endless ? overflow(here) + here[0] : 0;
}

// Unlike sleepingHandler, this one blocks for fatal errors too, so that a crash report gets stuck.
static i32 stuckHandler(u32, EAaErrorFatality, i32, const void*, u32)
{
    std::this_thread::sleep_for(std::chrono::seconds(30));
    return 0;
}

// Exported, so that the call trace can name them. The return address of the first one's call is after its
// end.
extern "C" __attribute__((visibility("default"), noinline)) void abortOnPurpose()
{
    std::abort();
}
// Crashes in the way that the text in argument names. The signature lets it be an EU's entry
// function as well as a plain call. With an unknown text it returns 0.
extern "C" __attribute__((visibility("default"))) u32 crashOnPurpose(void* argument)
{
    std::string how = static_cast<const char*>(argument);
    static volatile uintptr_t nowhere = 0x1000; // a page's start, because some machines report only the page
    // Volatile, so that the division is really done at run time.
    static volatile int zero = 0;
    if (how == "address")
        *reinterpret_cast<volatile int*>(nowhere) = 1;
    if (how == "call")
        reinterpret_cast<void (*)()>(nowhere)();
    if (how == "stack") {
        volatile char start = 1;
        return u32(overflow(&start));
    }
    if (how == "abort")
        abortOnPurpose();
    if (how == "heap") {
        // The 16 bytes written after the block damage the heap's own data, which the next malloc
        // notices.
        volatile char* volatile block = static_cast<char*>(std::malloc(5000));
        for (int i = 0; i < 16; ++i)
            block[5000 + i] = 0x55;
        block = static_cast<char*>(std::malloc(6000)); // aborts with the heap locked
    }
    return how == "divide" ? u32(100 / zero) : 0;
}

// args[0] says how to crash and args[1] where. "eu" and "stuck" match none of the direct branches
// and crash in an EU of their own.
AA_CHILD(errorCrashes)
{
    sigset_t all;
    sigfillset(&all);
    // The signals are blocked before the startup. Linux ends a process without calling its handler
    // if a fault's signal is blocked, so a report appears only if the startup unblocks it.
    if (args[1] == "blocking")
        pthread_sigmask(SIG_BLOCK, &all, nullptr);
    AaErrorEeStartup();
    AaErrorInitSignalHandling();
    if (args[1] == "stuck")
        AaErrorEeHandlerRegister(stuckHandler);
    const auto crash = [&] { return int(crashOnPurpose(const_cast<char*>(args[0].c_str()))); };
    if (args[1] == "main" || args[1] == "blocking")
        return crash();
    if (args[1] == "thread")
        std::thread([&] {
            RTOS_msgQueueCreate(nullptr, 0);
            crash();
        }).join();
    if (args[1] == "threads") {
        // The barrier releases all 8 threads together, so that several crash while the first is
        // still reporting.
        std::barrier together(8);
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; ++i)
            threads.emplace_back([&] {
                together.arrive_and_wait();
                crash();
            });
    }
    TAaProEuId eu = 0;
    // The length includes the terminating zero, because crashOnPurpose reads the argument as a C
    // string.
    AaProEuCreateAndStart(&eu, "Crasher", crashOnPurpose, 4096, 8, args[0].c_str(), u32(args[0].size() + 1));
    // Keeps the process alive until the EU crashes. If it does not, the exit code 0 fails the
    // test.
    std::this_thread::sleep_for(std::chrono::seconds(30));
    return 0;
}

TEST_F(ErrorTest, CrashesLeaveAReport)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sanitizer handles these signals";
#endif
    struct Case {
        const char *how, *where;
        int signal;
        std::vector<const char*> expected;
    };
    // Each case gives the way to crash, the place, the signal that must end the child, and texts
    // that its log must contain.
    const Case cases[] = {
        {"address",
         "main",
         SIGSEGV,
         {"Invalid memory reference (reason: 1 'address not mapped to object') detected by kernel at address "
          "0x1000",
          "internal (2)", "in crashOnPurpose", "letting OS handle the error"}},
#ifndef __s390x__ // there, the report has no call trace
        {"call", "main", SIGSEGV, {"in crashOnPurpose", "letting OS handle the error"}},
#endif
        {"abort", "main", SIGABRT, {"in abortOnPurpose"}},
#ifndef __aarch64__ // there, the result is 0
        {"divide", "eu", SIGFPE, {"(reason: 1 'integer divide by zero')", "EU name        : Crasher"}},
#endif
        {"stack", "main", SIGSEGV, {"Invalid memory reference", "letting OS handle the error"}},
        {"address", "blocking", SIGSEGV, {"Invalid memory reference", "letting OS handle the error"}},
        {"stack", "thread", SIGSEGV, {"Invalid memory reference", "letting OS handle the error"}},
        {"address", "threads", SIGSEGV, {"Invalid memory reference", "letting OS handle the error"}},
        {"stack", "eu", SIGSEGV, {"EU name        : Crasher", "letting OS handle the error"}},
        {"heap", "eu", SIGABRT, {"Abort signal received", "letting OS handle the error"}}};
    for (const Case& c : cases) {
        SCOPED_TRACE(std::string(c.how) + " " + c.where);
        std::remove(file_.c_str());
        TestProcess child("errorCrashes", {c.how, c.where});
        // The child must die of the original signal, so that its parent and the core file show the
        // true cause.
        EXPECT_EQ(-c.signal, child.wait());
        for (const char* text : c.expected)
            EXPECT_TRUE(logged(text)) << text << " in\n" << log();
    }
}

// The handler would sleep for 30 s, so an end within 20 s shows that the guard cut the report
// short. The guard must still end the process with the original signal.
TEST_F(ErrorTest, StuckCrashReportIsCutShort)
{
    auto start = std::chrono::steady_clock::now();
    TestProcess child("errorCrashes", {"address", "stuck"});
    EXPECT_EQ(-SIGSEGV, child.wait());
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

static pthread_mutex_t* sharedMutexes; // the interrupted one, and one for the report

// A signal may interrupt a thread in this state: it has locked the mutex, but not yet put it on its list.
static void takeHalf(pthread_mutex_t* mutex)
{
    // Gets the kernel's list of robust mutexes for this thread; 0 stands for the caller.
    robust_list_head* own = nullptr;
    size_t size;
    syscall(SYS_get_robust_list, 0, &own, &size);
    // Locking puts the mutex at the front of the list. The next two lines mark it as pending and
    // unlink it, which is the state in the middle of locking.
    aaSharedMutexLock(mutex);
    own->list_op_pending = own->list.next; // the lowest bit shows the kind of the mutex
    // The lowest bit must be cleared before the pointer is followed, since it is a flag and not
    // part of the address.
    own->list.next = reinterpret_cast<robust_list*>(uintptr_t(own->list.next) & ~uintptr_t(1))->next;
}

static TAaErrorHandler afterLocking;
// Locking and unlocking a second robust mutex uses the same pending field, which would lose the
// interrupted mutex unless the signal handler had noted it before.
static i32 lockingHandler(u32 reserved, EAaErrorFatality fatality, i32 code, const void* extra, u32 length)
{
    AaSharedLock(&sharedMutexes[1]).unlock();
    return afterLocking(reserved, fatality, code, extra, length);
}

// Ends the process in the middle of the report, so that the signal handler does not get as far as
// its default action.
static i32 leavingHandler(u32, EAaErrorFatality, i32, const void*, u32)
{
    _exit(1);
}

// Goes through the ways in which a report can end: the handler returns, gets stuck until the guard
// acts, fails itself, or leaves the process. In each case the next locker must learn that the
// owner died.
TEST_F(ErrorTest, ACrashDuringTheLockingOfASharedMutexReleasesIt)
{
    // The shared mapping survives fork, so parent and child use the same two mutexes.
    sharedMutexes = static_cast<pthread_mutex_t*>(mmap(
        nullptr, 2 * sizeof(pthread_mutex_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    for (TAaErrorHandler handler : {answer0, stuckHandler, raisingHandler, leavingHandler}) {
        afterLocking = handler;
        // Needed in each round, because the child before left the first mutex with a dead owner.
        for (int i = 0; i < 2; ++i)
            aaSharedMutexInit(&sharedMutexes[i], PTHREAD_MUTEX_ERRORCHECK);
        const pid_t child = fork();
        if (child == 0) {
            AaErrorEeStartup();
            AaErrorInitSignalHandling();
            AaErrorEeHandlerRegister(lockingHandler);
            takeHalf(&sharedMutexes[0]);
            std::abort();
        }
        int status = 0;
        EXPECT_EQ(child, waitpid(child, &status, 0));
        // Any end but a normal exit with 0 will do, since leavingHandler exits with 1 while the
        // others end by a signal.
        EXPECT_NE(0, status);
        // The limited wait turns a mutex that was never released into a failed test instead of a
        // hang.
        EXPECT_EQ(AaLockResult::OwnerDied, aaSharedMutexLock(&sharedMutexes[0], 1000));
    }
}

// Steps through the settings: without tags the size is 0, the size tag alone does not enable core
// dumps, and with the second tag present the size of 1000 counts.
TEST_F(ErrorTest, CoreSizeComesFromTagsAndParameters)
{
    EXPECT_EQ(0u, AaErrorGetCoreSize());
    AaConfigTagSetU32("qox.service.aaerror.core_size", 1000);
    EXPECT_EQ(0u, AaErrorIsCoreDumpEnabled());
    AaConfigTagSetU32("qox.service.aaerror.core.enabled", 0);
    EXPECT_EQ(1000u, AaErrorGetCoreSize()) << "that the tag exists is enough";
    rlimit limit;
    AaErrorSetEeDumpLimit(0);
    getrlimit(RLIMIT_CORE, &limit);
    EXPECT_EQ(13u, limit.rlim_cur);
}
