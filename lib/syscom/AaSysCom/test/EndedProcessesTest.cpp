// Processes that end or are killed while others continue to send to them.
#include "AaMessage.h"
#include "AaSysComClient.h"
#include "AaSysComOwnAddress.h"
#include "SysComNode.h"
#include <array>
#include <csignal>
#include <thread>

namespace {

constexpr u16 firstCpid = 0x680;
// Child number i uses the CPIDs from firstCpid + 3 * i on, and sendToAll() relies on the same
// layout. Eight children thus take 0x680 to 0x697.
constexpr u32 eusPerProcess = 3;

// Registers the CPID it is given and then frees whatever arrives. The loop has no exit of its own,
// so the thread runs until the shutdown of its process ends it.
u32 drain(void* cpid)
{
    AaSysComEuUserRegister(*static_cast<u16*>(cpid));
    for (;;) {
        void* m = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
        AaSysComMsgDestroy(&m);
    }
}

class EndedProcesses : public SysComTest {
protected:
    // Sends a message of 60,000 bytes to every CPID of the children.
    void sendToAll(u32 processes)
    {
        for (u32 i = 0; i < processes * eusPerProcess; ++i) {
            void* m = AaSysComMsgCreate(0x2001, 60000, aaSysComAddress(u16(firstCpid + i), testNid));
            ASSERT_NE(m, nullptr);
            AaSysComMsgSendS(&m, self_);
        }
    }
    u32 self_ = address();
};

} // namespace

AA_CHILD(stopInOrder)
{
    SysComNode::attach();
    for (u32 i = 0; i < eusPerProcess; ++i) {
        const u16 cpid = u16(std::stoul(args[0]) + i);
        TAaProEuId euId;
        AaSysComEuCreateAndStartExternalJoin(&euId, "drain", drain, 16384,
                                             EAaProEuSchedulingPolicy_Background, 10, 0, &cpid, sizeof cpid);
        // Continues when the new EU owns its CPID, so "ready" means that all three can be reached.
        // It also keeps cpid in scope while drain() reads it.
        waitFor([=] { return AaSysComUserQueryEuid(cpid) == euId; });
    }
    puts("ready");
    // SysCom ends before the transport that it uses, and the parent goes on sending to the three
    // EUs meanwhile.
    AaSysComExitEe();
    IPC_ExitEe();
    return 0;
}

TEST_F(EndedProcesses, StopInOrderUnderLoad)
{
    constexpr u32 processes = 8;
    const char* wanted = getenv("QOX_TEST_STOPS");
    const i32 freeBefore = AaSysComGetIpcMessagePoolFreeSize();
    // Without the variable there are 16 stops, in two rounds of 8. Each round starts all 8
    // children, and std::min() keeps the unsigned count from wrapping: 10 goes to 2 and then to 0.
    for (u32 stops = wanted ? u32(std::stoul(wanted)) : 2 * processes; stops > 0;
         stops -= std::min(stops, processes)) {
        std::vector<std::unique_ptr<TestProcess>> children;
        for (u32 i = 0; i < processes; ++i)
            children.push_back(std::make_unique<TestProcess>(
                "stopInOrder", std::vector<std::string>{std::to_string(firstCpid + i * eusPerProcess)}));
        for (const auto& child : children) {
            int result = -1000;
            // The value -1000 stands for a child that has not ended yet. Each poll sends another
            // 24 messages first, so the load lasts through the whole shutdown.
            waitFor([&] { return sendToAll(processes), (result = child->wait(0)) != -1000; }, 10000);
            EXPECT_EQ(result, 0);
        }
    }
    // Afterwards none of the 24 CPIDs may have an owner, and the pool must regain its free size,
    // which can take a moment.
    for (u32 i = 0; i < processes * eusPerProcess; ++i)
        EXPECT_EQ(AaSysComUserQueryEuid(u16(firstCpid + i)), 0u);
    EXPECT_TRUE(waitFor([=] { return AaSysComGetIpcMessagePoolFreeSize() >= freeBefore; }));
}

AA_CHILD(hang)
{
    SysComNode::attach();
    // One thread takes all three CPIDs and subscribes each of them for errors. It never reads, so
    // messages sent to it stay in the pool until the process is gone.
    for (u32 i = 0; i < eusPerProcess; ++i)
        AaSysComRegisterForErrors(aaSysComAddress(AaSysComEuUserRegister(u16(firstCpid + i)), testNid));
    puts("ready");
    pause();
    return 0;
}

TEST_F(EndedProcesses, KilledProcessesLeaveNoAddressesAndNoMessages)
{
    TestProcess child("hang");
    ASSERT_EQ(child.readLine(), "ready");
    const i32 freeBefore = AaSysComGetIpcMessagePoolFreeSize();
    sendToAll(1);
    EXPECT_LT(AaSysComGetIpcMessagePoolFreeSize(), freeBefore);
    child.kill(SIGKILL);
    child.wait();
    // Each poll sends to the dead receivers again, so these later messages must be released too,
    // not only those that were queued at the kill.
    EXPECT_TRUE(waitFor([&] {
        sendToAll(1);
        return !AaSysComUserQueryEuid(firstCpid) && AaSysComGetIpcMessagePoolFreeSize() >= freeBefore;
    }));
    // They also leave the list of error subscribers, which has room for 35.
    u32 subscribers = 0;
    // A successful call adds 1 and moves on to the next address, and a failed one is repeated with
    // the same address. The count can reach 35 only when the three entries of the killed child are
    // gone.
    EXPECT_TRUE(waitFor([&] {
        subscribers += AaSysComRegisterForErrors(0x12000700 + subscribers);
        return subscribers == 35;
    }));
}

TEST_F(EndedProcesses, AClientIsNotTakenForTheNextOwnerOfItsAddress)
{
    const u32 asked = aaSysComAddress(firstCpid, testNid);
    TestProcess first("hang");
    ASSERT_EQ(first.readLine(), "ready");
    // Made while the process is alive, so it stands for this owner of the address and not for the
    // address alone.
    const AaSysComClient client(asked);
    EXPECT_TRUE(client == AaSysComClient(aaSysComAddress(firstCpid, AASYSCOM_NODE_LOCAL)));
    EXPECT_FALSE(client.isGone() || client.isProcessGone());
    first.kill(SIGKILL);
    first.wait();
    EXPECT_TRUE(client.isGone() && client.isProcessGone());
    EXPECT_TRUE(AaSysComClient(asked).isGone()); // its request was read too late

    TestProcess next("hang");
    ASSERT_EQ(next.readLine(), "ready");
    const AaSysComClient successor(asked);
    // The address is in use again, yet the old client must stay gone and differ from the new one.
    EXPECT_TRUE(client.isGone() && !(successor == client));
    EXPECT_FALSE(successor.isGone());

    // The client names a thread that has ended, but its process is this test, so only the thread
    // counts as gone.
    AaSysComClient thread;
    std::thread([&] { thread = AaSysComClient(AaSysComOwnAddress().sicad()); }).join();
    EXPECT_TRUE(waitFor([&] { return thread.isGone(); })); // join() may return before the kernel removes it
    EXPECT_FALSE(thread.isProcessGone());
}

TEST_F(EndedProcesses, ARemoteClientHasEndedWhenItsNodeNoLongerListsIt)
{
    constexpr u32 client = 0x12000700, user = 0x700, another = 0x701;
    // Each row has the CPIDs that successive lists name, and whether the client then counts as
    // ended. In the second row it is listed once and then missing twice, so it has ended. In the
    // fourth it is never missing twice in a row, so it has not.
    for (const auto& [answers, isGone] : std::initializer_list<std::pair<std::vector<u32>, bool>>{
             {{}, false},
             {{user, another, another}, true},
             {{aaSwap(user), another, another}, true}, // from a node of the other byte order
             {{user, another, user, another}, false},
             {{another, another, another}, false}}) { // its node does not list it
        AaSysComClient asked(client);
        for (const u32 named : answers) {
            const AaMessage list =
                AaMessage::with(AASYSCOM_USER_LIST_RESP_MSG, std::array{0u, 1u, named}, firstCpid);
            // The list must appear to come from the control CPID of the client's own node, as that
            // is the node whose word counts.
            AaSysComMsgSetSender(list.get(), aaSysComAddress(AASYSCOM_CONTROL_CPID, aaSysComNid(client)));
            asked.hear(list);
        }
        EXPECT_EQ(isGone, asked.isGone()) << testing::PrintToString(answers);
    }
}
