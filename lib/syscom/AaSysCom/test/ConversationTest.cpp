/*
 * Tests requests and answers between threads, with a server thread that doubles the numbers it is
 * sent. SetUp() starts that thread and waits until it has stored its address in service, and
 * TearDown() stops it with a message and joins it. In between, the tests ask through aaAsk() or
 * AaAsker and check which messages and queues are left afterwards. The semaphore mayGoOn holds the
 * server inside a handler, which makes its answers late. The last test ends the transport under a
 * server and an asker.
 */
#include "AaSysComAsk.h"
#include "AaSysComServer.h"
#include "SysComNode.h"
#include <semaphore>
#include <thread>

namespace {

constexpr u16 doubleReq = 0x2000, doubleResp = 0x2001, stopReq = 0x2002, holdReq = 0x2003;
// The limit for waits that should succeed. Waits that should fail use 1000 instead, to keep the
// tests short.
constexpr u32 patience = 10'000'000;

class Conversation : public SysComTest {
protected:
    void SetUp() override
    {
        thread_ = std::thread([this] {
            AaSysComMsgQueueCreate();
            const auto twice = [](AaMessage& m) { m.replyWith(doubleResp, 2 * m.as<u32>()).send(); };
            // Each entry joins an ID with a payload size and a handler. The stop handler refers to
            // server before it is constructed, which works because it is not called until run()
            // handles a message.
            AaServer server(AaFeaturePrint{0}, "test",
                            {{doubleReq, sizeof(u32), twice},
                             {stopReq, 0, [&](AaMessage&) { server.stop(); }},
                             {holdReq, 0, [this](AaMessage&) { mayGoOn.acquire(); }}});
            // Stored only when the queue and the server exist, since SetUp() takes a value other
            // than 0 as the sign that requests can be sent.
            service = address();
            server.run();
            AaSysComMsgQueueDelete();
        });
        ASSERT_TRUE(waitFor([this] { return service != 0; }));
        AaSysComMsgQueueCreate();
    }
    void TearDown() override
    {
        // Makes run() return, so that the thread can delete its queue and end; without it join()
        // would not return. A test that holds the server must release it before this point.
        AaAsker().send(AaMessage::create(stopReq, 0, service));
        thread_.join();
    }

    std::atomic<u32> service = 0;
    std::binary_semaphore mayGoOn{0};
    std::thread thread_;
};

TEST_F(Conversation, AskingLeavesTheThreadsOtherMessagesAlone)
{
    AaSysComEuEnableCleanup();
    const u32 own = address();
    AaMessage::with(doubleResp, u32(7), own).send(own); // looks like the answer
    AaMessage::create(0x2005, 0, own).send(own);
    AaMessage::create(AASYSCOM_EU_SHUTDOWN_MSG, 0, own).send(own);

    // The queue already has a doubleResp with 7. The result 42, twice 21, shows that the answer
    // comes from the server and not from that message.
    EXPECT_EQ(42u, aaAsk(AaMessage::with(doubleReq, u32(21), service), patience).as<u32>());

    std::multiset<u16> left;
    while (const AaMessage message = AaMessage::receive(0))
        left.insert(message.id());
    EXPECT_EQ((std::multiset<u16>{doubleResp, 0x2005, AASYSCOM_EU_SHUTDOWN_MSG}), left);
}

TEST_F(Conversation, TheAnswerOutlivesTheQueueThatWasMadeForIt)
{
    // A new thread has no queue, so one has to be made for the question, and it is gone again when
    // aaAsk() returns. The answer must still own its memory in the pool, which is why the free
    // size may grow only at reset().
    std::thread([this] {
        AaMessage answer = aaAsk(AaMessage::with(doubleReq, u32(21), service), patience);
        EXPECT_FALSE(AaSysComMsgQueueExists());
        EXPECT_EQ(42u, answer.as<u32>());
        const i32 before = AaSysComGetIpcMessagePoolFreeSize();
        answer.reset();
        EXPECT_GT(AaSysComGetIpcMessagePoolFreeSize(), before) << "it had been released already";
    }).join();
}

TEST_F(Conversation, AskingLeavesTheTransportsQueueToItsThread)
{
    std::thread([this] {
        const auto ask = [this] { return aaAsk(AaMessage::with(doubleReq, u32(21), service), patience); };
        // This queue belongs to the thread and not to the asker, so the first question must leave
        // it in place. The second question is asked without any queue.
        IPC_msgQueueCreate(nullptr, 0);
        EXPECT_EQ(42u, ask().as<u32>());
        EXPECT_TRUE(AaSysComMsgQueueExists());
        IPC_msgQueueDestroy();
        EXPECT_FALSE(AaSysComMsgQueueExists());
        EXPECT_EQ(42u, ask().as<u32>());
    }).join();
}

TEST_F(Conversation, ALateAnswerIsNotTakenForTheNextOne)
{
    // The server blocks in this handler, so the request with 21 gets no answer in time. After the
    // release it answers 42 and then 6, and next must skip the 42 that was meant for the earlier
    // asker.
    AaAsker().send(AaMessage::create(holdReq, 0, service));
    EXPECT_FALSE(aaAsk(AaMessage::with(doubleReq, u32(21), service), 1000));
    const AaAsker next;
    next.send(AaMessage::with(doubleReq, u32(3), service));
    mayGoOn.release();
    EXPECT_EQ(6u, next.await({doubleResp}, patience).as<u32>());
}

TEST_F(Conversation, ShortAndUnknownRequestsReachNoHandler)
{
    const AaAsker asker;
    // This payload has 2 bytes where the handler needs 4, and 0x2009 has no handler. The only
    // answer is therefore 6, for the third request, and the last wait finds nothing.
    asker.send(AaMessage::with(doubleReq, u16(1), service));
    asker.send(AaMessage::with(0x2009, u32(2), service));
    EXPECT_EQ(6u, asker.ask(AaMessage::with(doubleReq, u32(3), service), patience).as<u32>());
    EXPECT_FALSE(asker.await({doubleResp}, 1000));
}

AA_CHILD(serverWithoutTransport)
{
    SysComNode::attach();
    AaSysComMsgQueueCreate();
    // The transport ends before run() starts, so run() must return by itself or the parent would
    // wait in vain.
    IPC_ExitEe();
    AaServer(AaFeaturePrint{0}, "test", {}).run();
    return 0;
}

// With large messages, destroying a queue receives the rest, and a receive call may end the thread.
AA_CHILD(stopWhileAsking)
{
    SysComNode::attach();
    std::atomic<u32> asking = 0;
    std::thread thread([&] {
        AaSysComEuEnableLargeMessageSupport();
        const AaAsker asker;
        // Set just before the wait, so IPC_ExitEe() may come shortly before await() or during it.
        // The thread must end in both cases, or join() hangs.
        asking = 1;
        asker.await({doubleResp}, AASYSCOM_WAIT_FOREVER);
    });
    waitFor([&] { return asking != 0; });
    IPC_ExitEe();
    thread.join();
    return 0;
}

TEST_F(Conversation, TheEndOfTheTransportEndsServersAndAskers)
{
    EXPECT_EQ(0, TestProcess("serverWithoutTransport").wait());
    EXPECT_EQ(0, TestProcess("stopWhileAsking").wait());
}

} // namespace
