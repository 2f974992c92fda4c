/*
 * Tests messages whose payload lies in a shared memory object of its own, while the message
 * carries only a descriptor. The bytes of such payloads are taken from the pool of the node, whose
 * free size is 1 << 20 when none exist. Several tests therefore end by checking that no object is
 * left and that the pool is full again. Child processes receive payloads, or are killed while they
 * own, queue or create them. Other tests damage or forge descriptors and see what the library
 * refuses to touch.
 */
#include "AaMessage.h"
#include "AaSysComLarge.h"
#include "SysComNode.h"
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <sys/mman.h>
#include <sys/ptrace.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>

namespace {

class LargeMessage : public SysComTest {
protected:
    // This applies to the calling thread, so child processes and other threads that use large
    // messages call it for themselves.
    LargeMessage() { AaSysComEuEnableLargeMessageSupport(); }
    static size_t objects()
    {
        size_t count = 0;
        // The prefix has the name of this node, so objects of other nodes on the same machine are
        // not counted.
        const std::string mark = std::string("QOXMSG-") + getenv("QOX_CE_NAME") + "-";
        for (const auto& entry : std::filesystem::directory_iterator("/dev/shm"))
            count += entry.path().filename().string().starts_with(mark);
        return count;
    }
    static SAaSysComLargeMsgDescriptor* descriptor(void* m)
    {
        return reinterpret_cast<SAaSysComLargeMsgDescriptor*>(aaMsg::payload(m));
    }
};

// The sum depends on the order of the bytes: 1, 2 gives 33 but 2, 1 gives 63. It wraps at 32 bits
// in both processes alike, so they can compare it.
u32 checksum(const void* p, u32 size)
{
    u32 sum = 0;
    for (u32 i = 0; i < size; ++i)
        sum = sum * 31 + static_cast<const u8*>(p)[i];
    return sum;
}

} // namespace

AA_CHILD(sumLarge)
{
    SysComNode::attach();
    AaSysComEuEnableLargeMessageSupport();
    // Registered before "ready" is printed, so that the parent's message finds its receiver.
    AaSysComEuUserRegister(0x655);
    puts("ready");
    fflush(stdout);
    void* m = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
    printf("%u\n", checksum(AaSysComMsgGetPayload(m), AaSysComMsgGetPayloadSizeExt(m)));
    fflush(stdout);
    AaSysComMsgDestroy(&m);
    return 0;
}

TEST_F(LargeMessage, ReachesAnotherProcessAndIsRemoved)
{
    TestProcess child("sumLarge");
    ASSERT_EQ(child.readLine(), "ready");
    // One byte more than the 65,360 that still fit inline, so this is the smallest payload that
    // gets an object.
    const u32 size = 65361;
    void* m = AaSysComLargeMsgCreate(0x2004, size, aaSysComAddress(0x655, testNid));
    ASSERT_NE(m, nullptr);
    EXPECT_EQ(objects(), 1u);
    // This is the length of the message itself, which does not include the payload in the object.
    EXPECT_EQ(AaSysComMsgGetBulkMsgLength(m), 296u);
    EXPECT_EQ(std::filesystem::status(std::string("/dev/shm") + descriptor(m)->id).permissions() &
                  std::filesystem::perms::others_all,
              std::filesystem::perms::none);
    u8* payload = static_cast<u8*>(AaSysComMsgGetPayload(m));
    for (u32 i = 0; i < size; ++i)
        payload[i] = u8(i * 7);
    const u32 sum = checksum(payload, size);
    AaSysComMsgSendS(&m, address());
    EXPECT_EQ(child.readLine(), std::to_string(sum));
    // The child prints the sum before it destroys the message, so the object may exist a little
    // longer than the line takes to arrive.
    EXPECT_TRUE(waitFor([] { return objects() == 0 && aaSysComInfo()->largePoolFree == 1u << 20; }));
}

AA_CHILD(hoardLarge)
{
    SysComNode::attach();
    AaSysComEuEnableLargeMessageSupport();
    const u32 self = aaSysComAddress(AaSysComEuUserRegister(0x655), testNid);
    // Leaves three payloads in different states for the kill: one owned by the main thread, one in
    // its queue, and one made by a thread that has ended. Together they take 300,000 bytes, which
    // the pool can hold.
    void* owned = AaSysComLargeMsgCreate(1, 100000, self);
    void* queued = AaSysComLargeMsgCreate(1, 100000, self);
    AaSysComMsgSendS(&queued, self);
    std::thread([&] { // a thread without a queue
        AaSysComEuEnableLargeMessageSupport();
        if (!AaSysComLargeMsgCreate(1, 100000, self))
            owned = nullptr;
    })
        .join();
    // An empty line tells the parent that the first or the third payload could not be made.
    puts(owned ? "ready" : "");
    fflush(stdout);
    pause();
    return 0;
}
AA_CHILD(onlyAttach)
{
    SysComNode::attach();
    return 0;
}

TEST_F(LargeMessage, PayloadsOfKilledProcessesAreRemoved)
{
    TestProcess child("hoardLarge");
    ASSERT_EQ(child.readLine(), "ready");
    EXPECT_EQ(objects(), 3u);
    child.kill(SIGKILL);
    child.wait();
    TestProcess starter("onlyAttach"); // a process that starts meanwhile must not delete the messages
    EXPECT_EQ(starter.wait(), 0);
    aaSysComFreeDeadCpids(); // the node's keeper may do this first
    EXPECT_TRUE(waitFor([] { return objects() == 0 && aaSysComInfo()->largePoolFree == 1u << 20; }));
}

AA_CHILD(makeLarge)
{
    SysComNode::attach();
    AaSysComEuEnableLargeMessageSupport();
    AaSysComEuUserRegister(0x655);
    // Makes the parent the tracer of this process. The stop on the next line lets it take over
    // before the message is created.
    ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
    raise(SIGSTOP);
    return AaSysComLargeMsgCreate(1, 100000, 1) == nullptr;
}

// The process dies in the first system call after it has reserved the memory.
TEST_F(LargeMessage, IncompletePayloadsOfKilledProcessesAreRemoved)
{
    TestProcess child("makeLarge");
    int status = 0;
    waitpid(child.pid(), &status, 0);
    // Lets the child run from one system call stop to the next until the free size drops. The
    // child is then held in the middle of the creation, with the memory reserved and the message
    // not yet returned.
    while (WIFSTOPPED(status) && aaSysComInfo()->largePoolFree == 1u << 20) {
        ptrace(PTRACE_SYSCALL, child.pid(), nullptr, nullptr);
        waitpid(child.pid(), &status, 0);
    }
    // If the child had ended instead, there would be no unfinished payload to clean up.
    ASSERT_TRUE(WIFSTOPPED(status));
    child.kill(SIGKILL);
    child.wait();
    aaSysComFreeDeadCpids(); // the node's keeper may do this first
    EXPECT_TRUE(waitFor([] { return aaSysComInfo()->largePoolFree == 1u << 20; }));
}

TEST_F(LargeMessage, PayloadsWithoutReceiverAreRemoved)
{
    std::atomic<u32> euId = 0;
    std::atomic<bool> done = false;
    std::thread withoutQueue([&] {
        euId = u32(gettid());
        // The thread must live until the CPID is deregistered, so that the address has an owner
        // but no queue that could take the message.
        waitFor([&] { return done.load(); });
    });
    ASSERT_TRUE(waitFor([&] { return euId != 0; }));
    EXPECT_EQ(AaSysComUserRegister(0x657, euId), 0x657u);
    void* m = AaSysComLargeMsgCreate(1, 100000, aaSysComAddress(0x657, testNid));
    EXPECT_EQ(objects(), 1u);
    AaSysComMsgSendS(&m, address());
    // Checked without waiting, because the failed send must have removed the payload by the time
    // it returns.
    EXPECT_EQ(objects(), 0u);
    EXPECT_EQ(aaSysComInfo()->largePoolFree, 1u << 20);
    AaSysComUserDeregister(0x657);
    done = true;
    withoutQueue.join();
}

TEST_F(LargeMessage, SmallOnesStayInline)
{
    void* m = AaSysComLargeMsgCreate(0x2004, 65360, 1);
    // The 65,408 bytes are the 65,360 of data, the 32 that stand before them in the payload, and
    // 16 more outside the payload.
    EXPECT_EQ(AaSysComMsgGetBulkMsgLength(m), 65408u);
    EXPECT_EQ(objects(), 0u);
    EXPECT_EQ(AaSysComMsgGetPayload(m), aaMsg::payload(m) + 32);
    void* copy = AaSysComMsgCreateCopy(m);
    // The copy is an ordinary message whose payload is just the data, without the 32 bytes in
    // front.
    EXPECT_EQ(AaSysComMsgIsLarge(copy), 0u);
    EXPECT_EQ(AaSysComMsgGetPayloadSize(copy), 65360u);
    AaSysComMsgDestroy(&copy);
    // A size that exceeds the message must give no pointer at all, since a reader would run past
    // the end.
    descriptor(m)->size = 100000; // more than the payload has
    EXPECT_EQ(AaSysComMsgGetPayload(m), nullptr);
    EXPECT_EQ(AaSysComLargeMsgSanityCheck(m, 3, 0x10000, "test"), 8u);
    AaSysComMsgDestroy(&m);
    m = AaSysComLargeMsgCreate(0x2004, 0, 1);
    EXPECT_EQ(AaSysComMsgGetPayload(m), nullptr);
    AaSysComMsgDestroy(&m);
}

TEST_F(LargeMessage, SharesTheNodesPool)
{
    // The pool has 1,048,576 bytes, so one payload of 600,000 fits but two do not. Once the first
    // is destroyed, its bytes can be used again.
    void* first = AaSysComLargeMsgCreate(1, 600000, 1);
    ASSERT_NE(first, nullptr);
    EXPECT_EQ(AaSysComLargeMsgCreate(1, 600000, 1), nullptr);
    AaSysComMsgDestroy(&first);
    first = AaSysComLargeMsgCreate(1, 600000, 1);
    EXPECT_NE(first, nullptr);
    rlimit files;
    getrlimit(RLIMIT_NOFILE, &files);
    // With a soft limit of 0 no file can be opened, so the creation fails. It must give back what
    // it reserved, which the check of the pool at the end would reveal. The hard limit is kept so
    // that the old value can be restored.
    const rlimit none{0, files.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    EXPECT_EQ(AaSysComLargeMsgCreate(1, 100000, 1), nullptr);
    setrlimit(RLIMIT_NOFILE, &files);
    // The object is gone before the message is destroyed, but its bytes must still return to the
    // pool.
    shm_unlink(descriptor(first)->id); // another process was faster
    AaSysComMsgDestroy(&first);
    EXPECT_EQ(aaSysComInfo()->largePoolFree, 1u << 20);
}

TEST_F(LargeMessage, ForeignObjectsAndMappingsAreLeftAlone)
{
    const std::string victim = "/victim-" + std::to_string(getpid());
    close(shm_open(victim.c_str(), O_CREAT | O_RDWR, 0600));
    void* const page = mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    void* m = AaSysComMsgCreateInitialized(1, sizeof(SAaSysComLargeMsgDescriptor), 1);
    // The descriptor names an object without the prefix of the node and another process as the one
    // that mapped it, although the address is a page of this process.
    SAaSysComLargeMsgDescriptor forged{1, 4096, 1, AaProEeCurrent() + 1, u64(uintptr_t(page)), ""};
    // copy() adds no terminator, so the last byte of id is left as the zero it was initialized
    // with.
    victim.copy(forged.id, sizeof forged.id - 1);
    std::memcpy(aaMsg::payload(m), &forged, sizeof forged);
    aaMsg::setMef(m, AaSysComMef_Large);
    EXPECT_EQ(AaSysComMsgGetPayload(m), nullptr);
    descriptor(m)->address = uintptr_t(page); // mapped by a process that is gone
    descriptor(m)->mapper = AaProEeCurrent() + 1;
    // Must neither unmap the page nor remove the object. The write that follows would fault on an
    // unmapped page, and shm_unlink() returns 0 only if the object still exists.
    AaSysComMsgDestroy(&m);
    *static_cast<u8*>(page) = 1;
    munmap(page, 4096);
    EXPECT_EQ(shm_unlink(victim.c_str()), 0);
}

// If a payload object cannot be removed, its message goes to the drain service. Its EU does not exist here.
AA_CHILD(destroyUnremovable)
{
    SysComNode::attach();
    AaSysComEuEnableLargeMessageSupport();
    // This process takes the CPID of the drain itself, so it can see what is sent there.
    AaSysComEuUserRegister(AASYSCOM_CONTROL_DRAIN_CPID);
    for (const u32 sender : {0u, aaSysComAddress(AASYSCOM_CONTROL_DRAIN_CPID, testNid)}) {
        void* m = AaSysComLargeMsgCreate(1, 100000, aaSysComAddress(0x700, testNid));
        auto* d = reinterpret_cast<SAaSysComLargeMsgDescriptor*>(aaMsg::payload(m));
        shm_unlink(d->id);
        std::string folder = d->id; // a folder in its place cannot be unlinked
        std::filesystem::create_directory("/dev/shm" + folder);
        AaSysComMsgSetSender(m, sender);
        AaSysComMsgDestroy(&m);
        void* drained = AaSysComMsgReceive(0);
        // With sender 0 nothing may arrive, and with the drain's address as sender one message
        // must. The exit code, 1 here or 2 below, tells which check failed.
        if ((drained != nullptr) != (sender != 0))
            return 1;
        AaSysComMsgDestroy(&drained); // comes from the drain: not sent again
        if (AaSysComMsgReceive(0))
            return 2;
        std::filesystem::remove("/dev/shm" + folder);
    }
    return 0;
}

TEST_F(LargeMessage, UnremovablePayloadsGoToTheDrainOnce)
{
    TestProcess child("destroyUnremovable");
    EXPECT_EQ(child.wait(), 0);
    // The payloads of the child could not be removed in the normal way, so the pool is set back to
    // full by hand for later tests.
    aaSysComInfo()->largePoolFree = aaSysComInfo()->largePoolSize;
}

TEST_F(LargeMessage, NeedsSupportAtTheReceiver)
{
    const auto withoutSupport = [](void* address) -> u32 {
        AaSysComEuUserRegister(0x656);
        const u32 self = aaSysComAddress(0x656, testNid);
        void* m = *static_cast<void**>(address);
        // The message was made by another thread, so this one takes it over before it changes the
        // receiver and sends it.
        AaSysComMsgTake(m);
        aaMsg::setReceiver(m, self);
        AaSysComMsgSendS(&m, self);
        // Marks the end of the sequence. If this is the first message that receive() returns, the
        // large one before it was refused, and the last drop must give the reason.
        AaMessage::create(2, 0, self).send(self);
        const AaMessage next = AaMessage::receive(AASYSCOM_WAIT_FOREVER); // skips refused messages
        return next.id() == 2 && lastDrop().major == 11 ? 7 : 0;
    };
    // With 100 bytes the payload is inline, and a receiver without support must refuse even that.
    void* m = AaSysComLargeMsgCreate(1, 100, 1);
    u32 euId;
    // The function passed to the new EU cannot capture anything, so it reaches the body and the
    // result through static variables.
    static u32 (*body)(void*) = withoutSupport;
    static u32 result;
    ASSERT_EQ(AaSysComEuCreateAndStartExternalJoin(
                  &euId, "plain", [](void* a) { return result = body(a); }, 4096,
                  EAaProEuSchedulingPolicy_Background, 16, 0, &m, sizeof m),
              0u);
    EXPECT_EQ(AaProEuWaitForEu(euId, 5000), 0);
    EXPECT_EQ(result, 7u);
}
