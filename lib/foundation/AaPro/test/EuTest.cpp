/*
 * Tests the life of an EU against the real kernel: start, names, priorities, joining,
 * cancellation, exit handlers and fork. EUs report through semaphores, atomics or a Probe, and the
 * tests wait for these reports before they check anything. Situations that would disturb the test
 * program, such as a lack of threads, run in a child process whose exit code is the result.
 */
#include "AaPro.h"
#include "TestProcess.h"
#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <fstream>
#include <gtest/gtest.h>
#include <memory>
#include <pthread.h>
#include <semaphore.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {
// An EU that records what it sees and then waits for a signal to end.
struct Probe {
    // The EU posts running when the fields below are filled, so the test may read them after
    // waiting for it. The EU then lives until the test posts go.
    sem_t running, go;
    u64 seen = 0;
    TAaProEuId id = 0, callersId = 0;
    size_t stackSize = 0;
    char name[20] = {};

    Probe()
    {
        sem_init(&running, 0, 0);
        sem_init(&go, 0, 0);
    }
};

struct Argument {
    Probe* probe;
    TAaProEuId* id;
    u64 value;
};

// Records everything before it posts running. The id is read through the creator's own variable,
// which shows whether it was set before the EU began.
u32 probeEntry(void* p)
{
    const auto* argument = static_cast<Argument*>(p);
    Probe* probe = argument->probe;
    probe->seen = argument->value;
    probe->id = AaProEuCurrent();
    probe->callersId = *argument->id;
    AaProEuGetNameCurrent(probe->name, sizeof probe->name);
    pthread_attr_t attributes;
    pthread_getattr_np(pthread_self(), &attributes);
    pthread_attr_getstacksize(&attributes, &probe->stackSize);
    pthread_attr_destroy(&attributes);
    sem_post(&probe->running);
    sem_wait(&probe->go);
    return 0;
}

// The thread's name as the kernel knows it, which holds at most 15 characters.
std::string comm(TAaProEuId id)
{
    std::string text;
    std::getline(std::ifstream("/proc/self/task/" + std::to_string(id) + "/comm"), text);
    return text;
}

u32 nothing(void*)
{
    return 0;
}
} // namespace

TEST(AaProEu, StartsNamedRegisteredAndWithItsOwnArgument)
{
    Probe probe;
    TAaProEuId id = 0;
    Argument argument{&probe, &id, 0x1122334455667788};
    // Above the test's own, because an ordinary user may not lower it.
    const i32 nicer = std::min(getpriority(PRIO_PROCESS, 0) + 3, 19);
    ASSERT_EQ(EAaProEuRetVal_NoError,
              AaProEuCreateAndStartExternalJoin(&id, "abcdefghijklmnopqrstuvwxyz", probeEntry, 16384,
                                                EAaProEuSchedulingPolicy_Background, 31, nicer, &argument,
                                                sizeof argument));
    // Cleared while the EU may not have read it yet. The EU must work on its own copy, or it would
    // find a null probe.
    argument = {};
    sem_wait(&probe.running);

    EXPECT_EQ(0x1122334455667788u, probe.seen);
    EXPECT_EQ(id, probe.id);
    EXPECT_EQ(id, probe.callersId); // set before the entry point runs
    // Of the 26 letters, 19 and the terminator fit into the 20 bytes of the probe. The lookup
    // below has room for 30 and still gives 19, so the stored name is cut as well.
    EXPECT_STREQ("abcdefghijklmnopqrs", probe.name);
    EXPECT_EQ("abcdefghijklmno", comm(id));
    // Far more than the 16384 bytes asked for: small requests are raised.
    EXPECT_GE(probe.stackSize, 2048000u);
    char name[30];
    EXPECT_STREQ("abcdefghijklmnopqrs", AaProEuGetName(id, name, sizeof name));
    EXPECT_STREQ("abcd", AaProEuGetName(id, name, 5));
    i32 niceness = 0;
    EXPECT_EQ(0u, AaProEuGetNiceness(id, &niceness));
    EXPECT_EQ(nicer, niceness);
    // Priority 31 was requested, but a background EU has none, so it reads as 0.
    EXPECT_EQ(0u, AaProEuGetPri(id));
    EXPECT_NE(0u, AaProEuGetSystemId(id));
    EXPECT_EQ(1u, AaProEuCheckJoinable(id));

    // The EU still waits for go, so this must time out. It must also give its claim back, or the
    // next wait would return EINVAL.
    EXPECT_EQ(ETIMEDOUT, AaProEuWaitForEu(id, 20));
    sem_post(&probe.go);
    EXPECT_EQ(0, AaProEuWaitForEu(id, 5000));
    // The successful join removed the entry. A second wait finds nothing to claim and returns at
    // once, although 0 means no time limit.
    EXPECT_EQ(EINVAL, AaProEuWaitForEu(id, 0));
    EXPECT_EQ(0u, AaProEuGetSystemId(id));
}

TEST(AaProEu, RefusesWhatCannotBeStarted)
{
    TAaProEuId id;
    // Each row has one bad value among good ones, for example policy 2, priority 32, or niceness
    // 20 and -21, which lie just outside the range. A failure prints the index of the row.
    const struct {
        TAaProEuId* id;
        const char* name;
        TAaProEuEntryPoint entry;
        u32 stack;
        u32 policy, priority;
        i32 niceness;
    } cases[] = {{nullptr, "a", nothing, 1, 1, 0, 0}, {&id, nullptr, nothing, 1, 1, 0, 0},
                 {&id, "", nothing, 1, 1, 0, 0},      {&id, "a", nullptr, 1, 1, 0, 0},
                 {&id, "a", nothing, 0, 1, 0, 0},     {&id, "a", nothing, 1, 2, 0, 0},
                 {&id, "a", nothing, 1, 1, 32, 0},    {&id, "a", nothing, 1, 1, 0, 20},
                 {&id, "a", nothing, 1, 1, 0, -21}};
    for (const auto& c : cases)
        EXPECT_EQ(EAaProEuRetVal_InvalidParam,
                  AaProEuCreateAndStartWithPolicy(c.id, c.name, c.entry, c.stack,
                                                  EAaProEuSchedulingPolicy(c.policy), c.priority, c.niceness,
                                                  nullptr, 0, 0))
            << &c - cases;
}

namespace {
std::atomic<int> order, ended;
void first(void*)
{
    // Appends a digit, so that the number shows which handlers ran and in which order.
    order = order * 10 + 1;
}
void second(void*)
{
    order = order * 10 + 2;
}
std::atomic<bool> waiting;

// Leaves the handlers first and second installed, in this order, and then waits to be cancelled.
u32 handlersThenCancel(void*)
{
    AaProEuInstallExitHandler(first, nullptr);
    AaProEuInstallExitHandler(second, nullptr);
    AaProEuInstallExitHandler(first, nullptr);
    AaProEuRemoveExitHandler(first); // removes the later one
    struct Unwound {
        // Runs while the stack unwinds. It resets the 99 set by the test, so the handlers' digits
        // only come out right if they run after it.
        ~Unwound() { order = 0; }
    } unwound;
    waiting = true;
    for (;;)
        pause();
}
} // namespace

namespace {
rlimit manyThreads;
} // namespace

// With a limit of 0 no thread can be created until the alarm restores the old limit after 50 ms,
// so the start has to keep trying. Exits with 0 if the start succeeds, or if the limit cannot be
// made to apply.
AA_CHILD(short_of_threads)
{
    getrlimit(RLIMIT_NPROC, &manyThreads);
    // Only the soft limit is lowered. The hard limit stays, so the signal handler may raise the
    // soft one again without privileges.
    const rlimit none{0, manyThreads.rlim_max};
    const bool isLimited = setuid(65533) == 0 || geteuid() != 0; // root has no limit
    setrlimit(RLIMIT_NPROC, &none);
    signal(SIGALRM, [](int) { setrlimit(RLIMIT_NPROC, &manyThreads); });
    ualarm(50000, 0);
    TAaProEuId id;
    return isLimited && AaProEuCreateAndStart(&id, "eu", nothing, 16384, 31, nullptr, 0);
}

TEST(AaProEu, StartsAsSoonAsTheMachineHasAFreeThread)
{
    EXPECT_EQ(0, TestProcess("short_of_threads").wait());
}

TEST(AaProEu, ACancelledEuUnwindsRunsItsExitHandlersAndReportsItsEnd)
{
    order = 99;
    AaProEventListenerSet(EAaProEvent_EuEnded, [](u32, const SAaProEuEvent* event) {
        // A wrong phase or name gives -1, which differs from the id expected below.
        ended = event->phase == 1 && !strcmp(event->euName, "cancelled") ? int(event->euId) : -1;
    });
    TAaProEuId id;
    ASSERT_EQ(0, AaProEuCreateAndStartExternalJoin(&id, "cancelled", handlersThenCancel, 1024,
                                                   EAaProEuSchedulingPolicy_Background, 0, 0, nullptr, 0));
    // Cancelling earlier could end the EU before its handlers are installed.
    ASSERT_TRUE(waitFor([] { return waiting.load(); }));
    pthread_cancel(pthread_t(AaProEuGetSystemId(id)));
    EXPECT_EQ(0, AaProEuWaitForEu(id, 5000));
    // The unwinding sets 0, second makes it 2, and first makes it 2 * 10 + 1 = 21. So the handlers
    // run in reverse order of installation, and the removed one does not run.
    EXPECT_EQ(21, order);
    EXPECT_EQ(int(id), ended);
    EXPECT_NE(nullptr, AaProEventListenerSet(EAaProEvent_EuEnded, nullptr));
    EXPECT_EQ(nullptr, AaProEventListenerSet(2, [](u32, const SAaProEuEvent*) {}));
}

// Destructors of thread_local and static objects also remove handlers.
TEST(AaProEu, AThreadCanRemoveAHandlerUntilItsEnd)
{
    using Words = std::array<u64, 3>;
    static std::vector<std::unique_ptr<Words>> reused; // memory that the thread has freed
    struct Last {
        ~Last()
        {
            // Blocks of this size may reuse memory that the ending thread has just freed. If the
            // handler list were among it, the removal below would follow the ones written here as
            // pointers.
            while (reused.size() < 20)
                reused.push_back(std::make_unique<Words>(Words{1, 1, 1}));
            EXPECT_EQ(0u, AaProEuRemoveExitHandler(second));
        }
    };
    std::thread([] {
        // Constructed before the handler is installed. Thread-local objects are destroyed in
        // reverse order, so this one outlives those first created by the installation.
        static thread_local const Last last;
        AaProEuInstallExitHandler(second, nullptr);
    }).join();
    reused.clear();
}

TEST(AaProEu, ManyAtOnceLeaveNothingBehind)
{
    static std::atomic<int> ran;
    auto creator = [](void*) -> u32 {
        TAaProEuId id;
        for (int i = 0; i < 200; ++i)
            if (AaProEuCreateAndStart(
                    &id, "short", [](void*) -> u32 { return u32(++ran); }, 1, 0, &i, sizeof i))
                return 1;
        return 0;
    };
    TAaProEuId creators[4];
    for (TAaProEuId& id : creators)
        ASSERT_EQ(0, AaProEuCreateAndStartExternalJoin(
                         &id, "creator", creator, 1, EAaProEuSchedulingPolicy_Background, 0, 0, nullptr, 0));
    // Joining the creators proves that all starts are done, but the short EUs may still be
    // running. Hence the wait below for 4 * 200 = 800 runs.
    for (TAaProEuId id : creators)
        EXPECT_EQ(0, AaProEuWaitForEu(id, 0));
    EXPECT_TRUE(waitFor([] { return ran == 800; }));
}

TEST(AaProEu, NamesAndIdsOfEus)
{
    char name[20];
    EXPECT_EQ(0u, AaProEuIsEuIdValid(0));
    EXPECT_EQ(0u, AaProEuIsEuIdValid(AAPRO_EU_NONE));
    EXPECT_EQ(0u, AaProEuIsEuIdValid(AaProGetPidMax()));
    EXPECT_EQ(1u, AaProEuIsEuIdValid(AaProEuCurrent()));
    EXPECT_EQ(TAaProEuId(gettid()), AaProEuCurrent());
    // A buffer of 15 bytes holds 14 characters and the terminator.
    EXPECT_EQ(comm(AaProEuCurrent()).substr(0, 14), AaProEeGetNameCurrent(name, 15));
    EXPECT_EQ(comm(AaProEuCurrent()), AaProEeGetName(AaProEuCurrent(), name, sizeof name));
    EXPECT_EQ(nullptr, AaProEuGetName(0x7FFFFFF0, name, sizeof name));
    EXPECT_EQ(nullptr, AaProEuGetNameCurrent(name, 0));

    const pid_t child = fork();
    // The child has a new thread id, so an id remembered from before fork() would fail here.
    // _exit() keeps the child from running the rest of the tests.
    if (child == 0)
        _exit(AaProEuCurrent() == TAaProEuId(getpid()) ? 0 : 1);
    int status;
    waitpid(child, &status, 0);
    EXPECT_EQ(0, status);
}
