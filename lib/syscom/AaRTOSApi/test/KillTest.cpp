// Kills a process after each instruction of an operation, or after every few. The other processes must go on,
// and after a clean-up, no memory and no slot may be missing.
#include "AaRTOSAccounts.h"
#include "Node.h"
#include "Pool.h"
#include "Threads.h"
#include <csignal>
#include <sys/mman.h>
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <system_error>

namespace {

struct Shared {
    std::atomic<u32> begun, done;
};

using Operation = void (*)(u32 peer);

// Runs the operation in a forked process and kills it after that many instructions. Returns false if the
// operation was complete before.
bool killAfter(u64 instructions, Operation prepare, Operation operation, u32 peer, Shared& shared)
{
    shared.begun = shared.done = 0;
    pid_t pid = fork();
    if (pid == 0) {
        ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
        if (IPC_msgQueueCreate(nullptr, 0) != 1)
            _exit(1);
        prepare(peer);
        raise(SIGSTOP);
        operation(peer);
        shared.done = 1;
        for (;;)
            pause();
    }
    if (pid < 0) // kill(-1) would signal all processes
        throw std::system_error(errno, std::generic_category(), "fork");
    int status = 0;
    waitpid(pid, &status, 0);
    EXPECT_TRUE(WIFSTOPPED(status));
    for (u64 i = 0; i < instructions && shared.done == 0; ++i) {
        ptrace(PTRACE_SINGLESTEP, pid, nullptr, nullptr);
        waitpid(pid, &status, 0);
    }
    kill(pid, SIGKILL);
    while (waitpid(pid, &status, 0) == pid && !WIFSIGNALED(status)) {
    }
    return shared.done == 0;
}

void* held = nullptr;
void holdOne(u32)
{
    held = IPC_msgBufAlloc(300, 0x77, 0);
}
void chargeOne(u32)
{
    holdOne(0);
    AaRtos::charge(held, AaRtos::accountOf(1), 100000);
}
// Makes the next allocation take over the released blocks.
void releaseMany(u32)
{
    void* messages[20];
    for (void*& message : messages)
        message = IPC_msgBufAlloc(20, 0x78, 0);
    for (void*& message : messages)
        IPC_msgBufFree(&message);
    AaRtos::rtos_tables->shelves[AaRtos::homeOf(AaRtos::thisThread.rtosId)].kept[0].looks = 0;
}
// The next message of 60,000 bytes then comes from the shelf. The next one of 30,000 bytes would have to
// split a large block, so it first moves the released blocks back into the zone.
void releaseManyLong(u32)
{
    void* messages[5]; // more than may stay on the shelves when a block has to be split
    for (void*& message : messages)
        message = IPC_msgBufAlloc(60000, 0x79, 0);
    for (void*& message : messages)
        IPC_msgBufFree(&message);
    held = IPC_msgBufAlloc(30000, 0x7A, 0);
}
void queueThree(u32)
{
    for (int i = 0; i < 3; ++i) {
        holdOne(0);
        IPC_send(&held, self());
    }
    holdOne(0);
}

struct Case {
    const char* name;
    Operation prepare, operation;
};
void PrintTo(const Case& value, std::ostream* out)
{
    *out << value.name;
}
constexpr Case cases[] = {
    {"alloc", holdOne, [](u32) { held = IPC_msgBufAlloc(20, 1, 0); }},
    {"allocAgain", releaseMany, [](u32) { held = IPC_msgBufAlloc(20, 1, 0); }},
    {"allocLongAgain", releaseManyLong, [](u32) { held = IPC_msgBufAlloc(60000, 1, 0); }},
    {"allocAfterGathering", releaseManyLong, [](u32) { held = IPC_msgBufAlloc(30000, 1, 0); }},
    {"gather", releaseMany, [](u32) { AaRtos::gatherPool(); }},
    {"free", holdOne, [](u32) { IPC_msgBufFree(&held); }},
    {"charge", holdOne, [](u32) { AaRtos::charge(held, AaRtos::accountOf(1), 100000); }},
    {"freeCharged", chargeOne, [](u32) { IPC_msgBufFree(&held); }},
    {"sendCharged", chargeOne, [](u32 peer) { IPC_send(&held, peer); }},
    {"send", holdOne, [](u32 peer) { IPC_send(&held, peer); }},
    {"receive", queueThree,
     [](u32) {
         u32 size;
         held = IPC_receiveWithTimeout(0, &size);
     }},
    {"receiveFrom", holdOne,
     [](u32 peer) {
         u32 size;
         held = IPC_receiveFrom(peer, &size);
     }},
    {"grant", holdOne,
     [](u32 peer) {
         void* other = IPC_msgBufAlloc(9, 9, 0);
         IPC_sendAndGrant(&held, &other, peer);
     }},
    {"destroyQueue", queueThree, [](u32) { IPC_msgQueueDestroy(); }},
};

} // namespace

class Killed : public testing::TestWithParam<Case> {};

TEST_P(Killed, LeavesNothingBehind)
{
    Node node;
    ASSERT_EQ(1u, IPC_msgQueueCreate(nullptr, 0));
    auto& shared = *static_cast<Shared*>(
        mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    const i32 free = IPC_msgPoolFreeSizeGet();
    const char* stride = getenv("QOX_TEST_STRIDE"); // 1: kills after each instruction
    u64 steps = 0;
    for (bool more = true; more; steps += stride != nullptr ? std::stoul(stride) : 37 + steps / 3) {
        // The receiver sleeps while the other process dies. The next sender must then wake it at once. If the
        // other process lives longer than the time-out, as on a busy machine, the receiver waits again.
        std::atomic<u32> heard = 0;
        Eu receiver([&] {
            for (u32 size; heard < 2;)
                if (void* message = IPC_receiveWithTimeout(100000, &size); message != nullptr) {
                    heard = std::max<u32>(heard, size == 100 ? 2 : 1);
                    IPC_msgBufFree(&message);
                }
        });
        more = killAfter(steps, GetParam().prepare, GetParam().operation, receiver.id(), shared);
        void* message = IPC_msgBufAlloc(100, 2, 0);
        ASSERT_NE(nullptr, message);
        IPC_send(&message, receiver.id());
        ASSERT_TRUE(waitFor([&] { return heard == 2; })) << "after " << steps << " instructions";
        receiver.join();
        AaRtos::rtos_cleanup_zombie_eus(1);
        ASSERT_EQ(free, IPC_msgPoolFreeSizeGet()) << "after " << steps << " instructions";
        AaRtos::Account& account = AaRtos::accountOf(1);
        ASSERT_LE(account.messages.exchange(0), 0) << "after " << steps << " instructions";
        ASSERT_LE(account.bytes.exchange(0), 0) << "after " << steps << " instructions";
        ASSERT_LE(account.payloads.exchange(0), 0) << "after " << steps << " instructions";
        ASSERT_EQ(AaRtos::slotCount - 2, AaGpuEuIdFifo_NumFreeIds(AaRtos::freeIds())) << "after " << steps;
    }
    RecordProperty("instructions", int(steps));
    munmap(&shared, sizeof shared);
}

INSTANTIATE_TEST_SUITE_P(AaRTOSApi, Killed, testing::ValuesIn(cases),
                         [](auto& info) { return info.param.name; });
