/*
 * Tests the way of a message from the send call to a queue or a link, and what happens when it
 * cannot go on. Refused messages are destroyed and leave a record, which the tests read with
 * lastDrop. Messages that wait for another node are charged to that node's account, and the
 * account together with the use of the pool decides whether a sender goes on, waits or gives up.
 * Tests that fill the pool or need a slow node run in a child process, whose exit status is 0 on
 * success.
 */
#include "AaSysComLarge.h"
#include "AaClock.h"
#include "AaMessage.h"
#include "AaRTOSAccounts.h"
#include "AaSysComPacing.h"
#include "AaSysComPoolRoom.h"
#include <thread>
#include "SysComNode.h"
#include <fcntl.h>
#include <sys/mman.h>

using Router = SysComTest;

TEST_F(Router, DeliversToTheOwnerOfTheCpid)
{
    const u32 self = address();
    for (const u16 nid : {u16(testNid), u16(AASYSCOM_NODE_LOCAL)}) {
        // Six bytes, so that the terminating zero travels along and the payload can be compared as
        // a string.
        EXPECT_EQ(AaSysComMsgSendC32(0x2001, "hello", 6, aaSysComAddress(aaSysComCpid(self), nid), self), 1u);
        void* m = AaSysComMsgReceive(1000000);
        ASSERT_NE(m, nullptr);
        EXPECT_STREQ(static_cast<char*>(AaSysComMsgGetPayload(m)), "hello");
        AaSysComMsgDestroy(&m);
    }
    // Both addresses mean this node, and each message must have come exactly once.
    EXPECT_EQ(AaSysComMsgReceive(400), nullptr);
}

TEST_F(Router, NoLargeMessageGetsTheIdOfAGatewayRecord)
{
    AaSysComEuEnableLargeMessageSupport();
    EXPECT_EQ(AaSysComLargeMsgCreate(0x0511, 100000, address()), nullptr);
    const AaMessage large(AaSysComLargeMsgCreate(0x2001, 100000, address()));
    // The message must still be known as a large one after this, or its size would no longer be
    // that of the separate payload.
    AaSysComMsgSetId(large.get(), 0x0511);
    EXPECT_EQ(large.size(), 100000u);
}

TEST_F(Router, ASelectiveReceiveEndsInTimeUnderAStreamOfOtherMessages)
{
    const u32 self = address();
    std::vector<u16> filter(30001, 0x2001); // so long that the next message arrives before one is checked
    // The first entry of a filter is the number of ids after it, here 30000. None of them is
    // 0x2002, so each message costs a full pass over the list.
    filter[0] = u16(filter.size() - 1);
    const auto send = [&] { AaSysComMsgSendC32(0x2002, nullptr, 0, self, self); };
    constexpr u32 stream = 20000, backlog = 300;
    for (u32 i = 0; i < backlog; ++i)
        send();
    const u64 start = aaNow(CLOCK_THREAD_CPUTIME_ID);
    AaSysComMsgReceiveSelective(0, filter.data());
    // The first receive looks at the whole backlog, which gives the time to check one message. The
    // sender later takes three quarters of that, so new messages come faster than they can be
    // checked.
    const u64 pace = (aaNow(CLOCK_THREAD_CPUTIME_ID) - start) / backlog * 3 / 4;
    while (void* m = AaSysComMsgReceive(0))
        AaSysComMsgDestroy(&m);

    // The sender follows the receiver's processor time, so that a busy machine does not change the result.
    clockid_t receiverTime;
    ASSERT_EQ(0, pthread_getcpuclockid(pthread_self(), &receiverTime));
    std::atomic<u32> sent = 0;
    std::jthread sender([&](std::stop_token stop) {
        for (u64 next = aaNow(receiverTime); sent < stream && !stop.stop_requested();) {
            // The backlog goes out without a pause, and after it one message per pace of the
            // receiver's processor time.
            if (sent < backlog || aaNow(receiverTime) >= next) {
                send();
                next += sent++ < backlog ? 0 : pace;
            }
        }
    });
    ASSERT_TRUE(waitFor([&] { return sent >= backlog; }, 30000));
    EXPECT_EQ(AaSysComMsgReceiveSelective(1000, filter.data()), nullptr);
    // A receive that returned just when it had seen every message would last until the stream
    // ends. Half of the stream is the limit for one that watches its timeout.
    EXPECT_LE(sent, stream / 2);
}

TEST_F(Router, RecordsWhatItRefuses)
{
    // The cases below need a node with no way to other nodes.
    closeTheNode();
    const u32 self = address();
    struct Case {
        const char* what;
        u32 receiver;
        u32 sender;
        u32 major;
    } const cases[] = {
        {"no sender", self, 0, 6},
        {"CPID 0", aaSysComAddress(0, testNid), self, 4},
        {"CPID 0xFFFE", aaSysComAddress(0xFFFE, testNid), self, 4},
        {"CPID at the limit", aaSysComAddress(1792, AASYSCOM_NODE_LOCAL), self, 4},
        {"node 0", aaSysComAddress(0x600, 0), self, 3},
        {"node 0xFFFE", aaSysComAddress(0x600, 0xFFFE), self, 3},
        {"master not known", aaSysComAddress(0x600, AASYSCOM_NODE_MASTER), self, 3},
        {"nobody registered", aaSysComAddress(1791, AASYSCOM_NODE_LOCAL), self, 10},
        {"no way there", aaSysComAddress(0x600, 0x1999), self, 8},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        // Built by hand, since the cases also need a sender of 0. 1792 fails the check of the
        // range with 4, while 1791 passes it and fails with 10 because it has no owner.
        void* m = AaSysComMsgCreate(0x2001, 0, c.receiver);
        AaSysComMsgSetSender(m, c.sender);
        AaSysComMsgSend(&m);
        // The send takes the message even when it refuses it, so the caller must not use or
        // destroy it again.
        EXPECT_EQ(m, nullptr);
        const auto drop = lastDrop();
        EXPECT_EQ(aaMsg::receiver(drop.header), c.receiver);
        EXPECT_EQ(drop.major, c.major);
        EXPECT_EQ(drop.kind, u32(EAaSysComMsgDropHistoryError_Appl));
        EXPECT_EQ(drop.minor, 0xFFFF);
    }
}

TEST_F(Router, DestroysLoopingMessages)
{
    const u32 self = address();
    for (const bool fromOutside : {false, true}) {
        void* m = AaSysComMsgCreateInitialized(0x2001, 8, self);
        aaMsg::setMef(m, AaSysComMef_Trailer);
        // The payload is nothing but the trailer. Its TTL is counted down just for messages from
        // another node: from 1 it reaches 0, and the message is dropped. The own message with the
        // same TTL arrives.
        aaMsg::payload(m)[7] = 0x11; // TTL 1
        AaSysComMsgSendS(&m, fromOutside ? 0x12010700 : self);
        void* received = AaSysComMsgReceive(0);
        EXPECT_EQ(received == nullptr, fromOutside);
        AaSysComMsgDestroy(&received);
    }
    EXPECT_EQ(lastDrop().major, 2u);
}

TEST_F(Router, SelectiveReceiveLetsTheShutdownMessageThrough)
{
    const u32 self = address();
    AaSysComEuEnableCleanup();
    AaSysComMsgSendC32(0x2001, nullptr, 0, self, self);
    AaSysComMsgSendC32(0x2002, nullptr, 0, self, self);
    AaSysComMsgSendC32(AASYSCOM_EU_SHUTDOWN_MSG, nullptr, 0, self, self);
    // One id follows the count. The shutdown message is not in the list but must still come
    // through, or an EU in a selective receive could not be ended. 0x2001 is skipped and stays in
    // the queue for the plain receive at the end.
    const u16 filter[] = {1, 0x2002};
    for (const u16 expected : {0x2002, AASYSCOM_EU_SHUTDOWN_MSG}) {
        void* m = AaSysComMsgReceiveSelective(1000000, filter);
        EXPECT_EQ(AaSysComMsgGetId(m), expected);
        AaSysComMsgDestroy(&m);
    }
    void* m = AaSysComMsgReceive(0);
    EXPECT_EQ(AaSysComMsgGetId(m), 0x2001);
    AaSysComMsgDestroy(&m);
}

// Never destroys what it receives and never returns, so it can end just inside the receive call,
// and its messages are left for the cleanup.
static u32 keepMessages(void* cpid)
{
    AaSysComEuUserRegister(*static_cast<u16*>(cpid));
    for (;;)
        AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
}

TEST_F(Router, ShutdownMessageEndsAnEuInsideItsReceive)
{
    const u16 cpid = 0x650;
    u32 euId = 0;
    ASSERT_EQ(AaSysComEuCreateAndStartExternalJoin(&euId, "keeper", keepMessages, 4096,
                                                   EAaProEuSchedulingPolicy_Background, 16, 0, &cpid,
                                                   sizeof cpid),
              0u);
    // Before the registration nobody owns the CPID, and the messages would be refused.
    ASSERT_TRUE(waitFor([&] { return AaSysComUserQueryEuid(cpid) == euId; }));
    const u32 self = address(), eu = aaSysComAddress(cpid, testNid);
    const std::vector<u8> bytes(30000);
    const i32 free = AaSysComGetIpcMessagePoolFreeSize();
    AaSysComMsgSendC32(0x2001, bytes.data(), u32(bytes.size()), eu, self);
    // Queued behind the large message, so the EU already holds that one when it is told to end.
    AaSysComMsgSendC32(AASYSCOM_EU_SHUTDOWN_MSG, nullptr, 0, eu, self);
    EXPECT_EQ(AaProEuWaitForEu(euId, 5000), 0);
    // If the 30000 bytes were still held, the free size would be at least that much lower than
    // before.
    EXPECT_GT(AaSysComGetIpcMessagePoolFreeSize(), free - i32(bytes.size())) << "its message was not freed";
    EXPECT_EQ(AaSysComUserQueryEuid(cpid), 0u);
}

TEST_F(Router, AdmitsOnlyWholeMessagesThatOwnNothing)
{
    struct Case {
        const char* what;
        // The number of bytes that arrived, to be compared with the length in the header. A
        // trailer needs 8 bytes after the header of 16, so 24 is enough and 20 is not.
        size_t received;
        u16 length;
        u16 flags;
        bool admitted;
    } const cases[] = {
        {"header only", 16, 16, 0, true},
        {"with trailer", 24, 24, 3, true},
        {"trailer cut off", 20, 20, 3, false},
        {"no whole header", 10, 10, 0, false},
        {"longer than received", 16, 0xFFFF, 0, false},
        {"shorter than received", 64, 32, 0, false},
        {"claims a payload object", 296, 296, 1, false},
        {"reserved format", 64, 64, 2, false},
    };
    // A shared object that a forged descriptor names.
    const std::string victim = "/QOXMSG-victim-" + std::to_string(getpid());
    const int fd = shm_open(victim.c_str(), O_CREAT | O_RDWR, 0600);
    ASSERT_GE(fd, 0);
    close(fd);
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        // At least 16 bytes, because the header is written below even for the case that claims to
        // have received 10.
        void* m = IPC_msgBufAlloc(u32(std::max<size_t>(c.received, 16)), 0x2001, 1);
        aaMsg::setReceiver(m, 0x10110700);
        aaMsg::setSender(m, 0x13010700);
        aaMsg::setLength(m, c.length);
        aaMsg::setFlags(m, c.flags);
        if (c.received == 296) {
            // The descriptor names an existing object that the sender of the message does not own.
            // One byte of the id stays free for the terminating zero.
            SAaSysComLargeMsgDescriptor forged{1, 100000, 1, AaProEeCurrent(), 0x400000, ""};
            victim.copy(forged.id, sizeof forged.id - 1);
            std::memcpy(aaMsg::payload(m), &forged, sizeof forged);
        }
        EXPECT_EQ(aaSysComAdmit(&m, c.received, AASYSCOM_SOCKET_LINK_CPID), c.admitted);
        EXPECT_EQ(m != nullptr, c.admitted);
        if (!c.admitted) {
            const auto drop = lastDrop();
            EXPECT_EQ(drop.kind, u32(EAaSysComMsgDropHistoryError_System));
            EXPECT_EQ(drop.cpid, AASYSCOM_SOCKET_LINK_CPID);
            EXPECT_EQ(drop.major, 7u);
        }
        AaSysComMsgDestroy(&m);
    }
    // The object must still be there: destroying the refused message must not remove what its
    // descriptor names.
    EXPECT_EQ(shm_unlink(victim.c_str()), 0);
}

// Gateways send plain records to their EUs. One has the bits of a large message at the place of the flags.
TEST_F(Router, NodesThatHangLeaveRoomToTheOthers)
{
    std::vector<AaMessage> held;
    u16 node = 0x2000;
    // Tries to leave one more message for the current node. An admitted message is kept and so
    // stays charged, a refused one is destroyed on return.
    const auto leaves = [&] {
        AaMessage message(AaSysComMsgCreate(0x2001, 20000, address()));
        if (!aaSysComMayWait(message.get(), node))
            return false;
        held.push_back(std::move(message));
        return true;
    };
    // Fills the share of 24 nodes that take nothing, each until it is refused. The node after them
    // must still get a message in.
    for (; node < 0x2018; ++node)
        while (leaves())
            ;
    EXPECT_TRUE(leaves());
    EXPECT_TRUE(aaSysComPoolHasRoom());
    held.clear();
    // Destroying the messages must have taken their bytes off the accounts again.
    for (; node > 0x2000; --node)
        EXPECT_EQ(AaRtos::accountOf(node).bytes, 0);
}

TEST_F(Router, AMessageCountsOnlyForTheNodeThatItIsSentTo)
{
    AaRtos::Account &first = AaRtos::accountOf(0x2011), &second = AaRtos::accountOf(0x4011);
    AaMessage message = AaMessage::create(0x2001, 300, address());
    EXPECT_TRUE(aaSysComMayWait(message.get(), 0x2011, 100000));
    // 300 bytes and the header are 316, but the account counts the whole buffer of 512. The
    // payload outside the pool is counted separately.
    EXPECT_EQ(first.bytes, 512);
    EXPECT_EQ(first.payloads, 100000);
    EXPECT_TRUE(aaSysComMayWait(message.get(), 0x4011));
    // The first call for the new node moves the charge away from the old one. Asking again for the
    // same node must not charge twice.
    EXPECT_TRUE(aaSysComMayWait(message.get(), 0x4011));
    EXPECT_EQ(first.bytes + first.payloads, 0);
    EXPECT_EQ(second.bytes, 512);
    // The receiver is on this node, so the message no longer waits for another one.
    message.send(address());
    EXPECT_EQ(second.bytes, 0);
    EXPECT_TRUE(AaMessage::receive(0));
}

TEST_F(Router, AnIdleNodeDoesNotSeemToHangAfterASenderWasKilled)
{
    AaRtos::Account& node = AaRtos::accountOf(0x2011);
    node.take();
    node.since = 0;
    // A sender that was killed at the wrong moment can leave the count one too low. The first
    // message charged after that must still start the waiting time anew, or the old value of since
    // would look like a long silence.
    node.messages = -1;
    AaMessage message = AaMessage::create(0x2001, 300, address());
    AaRtos::charge(message.get(), node);
    EXPECT_TRUE(node.tookWithin(aaSecond));
    message.reset();
    // The account outlives the test, so the count is put right for others that use the same node.
    node.messages = 0;
}

// Its messages may be forged, or its link may work in only one direction.
TEST_F(Router, SendersWaitOnlyOnceForANodeThatSendsButTakesNothing)
{
    AaRtos::Account& node = AaRtos::accountOf(0x2011);
    // One message counts as waiting, so the node is not idle and its silence matters.
    node.messages = 1;
    for (const bool isLossReported : {true, false}) {
        node.take();
        // Hearing from the node stands in for a take just once. The first round still lets senders
        // wait, the next two do not, until the node really takes something. A reported loss must
        // not change that.
        for (const bool doWait : {true, false, false}) {
            if (isLossReported)
                node.giveUp();
            node.listen();
            node.since = 0;
            node.hear();
            EXPECT_EQ(node.tookWithin(aaSecond), doWait);
        }
    }
    node.messages = 0;
}

TEST_F(Router, NewNodesReuseTheAccountsOfNodesThatAreNoLongerUsed)
{
    const AaMessage waits = AaMessage::create(0x2001, 300, address());
    AaRtos::Account& busy = AaRtos::accountOf(1);
    // This account has a waiting message, so it must not be given to another node, although its
    // time is the oldest possible.
    AaRtos::charge(waits.get(), busy);
    busy.since = 0;
    for (u16 node = 2; node < 2000; ++node) {
        AaRtos::Account& account = AaRtos::accountOf(node);
        // A reused account belongs to the new node and starts from 0, whatever the previous owner
        // left in it.
        ASSERT_EQ(u16(account.owner), node);
        ASSERT_EQ(account.bytes, 0);
        account.bytes = -512; // as a killed process may leave it
        account.since = 0;
    }
    EXPECT_EQ(&AaRtos::accountOf(1), &busy);
}

TEST_F(Router, AReceiverThatDoesNotReadGetsLittleWhileThePoolIsShort)
{
    const u32 self = address();
    for (u32 unread = 0; unread < 300; ++unread)
        AaMessage::create(0x2001, 0, self).send(self);
    std::vector<AaMessage> held;
    // These are created but not sent, so they use up the pool without adding to the receiver's
    // queue.
    while (AaSysComGetIpcMessagePoolUsage() < 50)
        held.push_back(AaMessage::create(0x2001, 60000, self));
    EXPECT_TRUE(aaSysComKeepsUp(self));
    EXPECT_FALSE(aaSysComKeepsUp(self, 3000)) << "hundreds of those take much";
    while (AaSysComGetIpcMessagePoolUsage() < 70)
        held.push_back(AaMessage::create(0x2001, 60000, self));
    EXPECT_FALSE(aaSysComKeepsUp(self));
    // Ends with the empty message that comes when the queue has nothing left, as its id is a
    // different one.
    while (AaMessage::receive(0).id() == 0x2001)
        ;
    // The pool is still as full as before. What counts is that the receiver has nothing unread, so
    // even a large message may go to it.
    EXPECT_TRUE(aaSysComKeepsUp(self, 60000)) << "has read all";
}

AA_CHILD(sendOverASlowLink)
{
    constexpr u16 slow = 0x660, own = 0x661, there = 0x1234;
    SysComNode::attach();
    std::atomic<bool> isServed = false, takes = true;
    std::atomic<u32> taken = 0;
    std::atomic<u64> longestPause = 0;
    // Plays the link: it takes one message after at least 5 ms and stops for good once takes is
    // false. The longest pause tells later whether a busy machine, not the code, spoiled the
    // timing.
    std::thread([&] {
        AaSysComEuUserRegister(slow);
        isServed = true;
        isServed.notify_one();
        for (;;) {
            takes.wait(false);
            const u64 start = aaNow();
            usleep(5000);
            const AaMessage message = AaMessage::receive(AASYSCOM_WAIT_FOREVER);
            taken += bool(message);
            longestPause = std::max<u64>(longestPause, aaNow() - start);
        }
    }).detach();
    // The link and the route below name this CPID, so it must be registered first.
    isServed.wait(false);
    AaSysComEuUserRegister(own);
    AaSysComLinkRegister(slow, slow, 0, 0, aaSysComMaxPayload);
    // Messages for the other node go to the CPID of the slow link, whatever CPID they name there.
    AaSysComHopRegister(aaSysComAddress(0xFFFF, there), 0, slow);
    const auto timeOfSends = [&](u32 count) {
        const u64 start = aaNow();
        while (count--)
            AaMessage::create(0x2001, 60000, aaSysComAddress(0x600, there))
                .send(aaSysComAddress(own, testNid));
        return aaNow() - start;
    };
    // At 5 ms each, 300 messages take at least 1.5 s to leave. The sender therefore has to wait
    // for the link again and again, and none may get lost.
    constexpr u32 count = 300; // more than the pool holds
    timeOfSends(count);
    waitFor([] { return AaRtos::accountOf(there).bytes == 0; });
    const auto isBusy = [&] { return longestPause > 90 * aaMillisecond; }; // the machine
    const bool loses = taken != count && !isBusy();
    aaSysComSetPingDue(aaSecond / 2);
    // 900 messages would need at least 4.5 s at the speed of the link. With a ping due the sender
    // may not wait that long.
    const bool isLate = timeOfSends(3 * count) > 2 * aaSecond && !isBusy();
    aaSysComSetPingDue(0);
    AaRtos::Account& node = AaRtos::accountOf(there);
    // The count never comes down to a low value here, but the node keeps taking. That has to be
    // enough to let a single message through within a second.
    node.messages += 1000; // as if others sent faster than it reads
    std::atomic<bool> isSent = false;
    std::thread reads([&] {
        // Ends after 3000 rounds at the latest, so the join below cannot block if the send hangs.
        for (u32 ms = 0; ms < 3000 && !isSent; ++ms, usleep(1000))
            node.take();
    });
    const bool isHeldUp = timeOfSends(1) > aaSecond;
    isSent = true;
    reads.join();
    node.messages -= 1000;
    // From here on the node hangs. The first sends may wait until it is given up, but the 1000
    // after them must go through without waiting, and the registered sender must be told of the
    // loss.
    takes = false;
    AaSysComRegisterForErrors(aaSysComAddress(own, testNid));
    timeOfSends(count);
    const bool waitsForNothing = timeOfSends(1000) > aaSecond;
    const AaMessage notification = AaMessage::receive(0);
    const bool lacksNotification = !notification || notification.id() != AASYSCOM_COMM_ERROR_NOTIF_MSG;
    // Each failed condition sets its own bit, so the status tells which one it was: 4, for
    // example, means that the notification did not come.
    return loses | waitsForNothing << 1 | lacksNotification << 2 | isLate << 3 | isHeldUp << 4;
}

TEST_F(Router, ASenderWaitsForASlowNodeButNotForOneThatHangs)
{
    EXPECT_EQ(TestProcess("sendOverASlowLink").wait(), 0);
}

AA_CHILD(sendBesideAFlood)
{
    SysComNode::attach();
    AaSysComEuUserRegister(0x661);
    AaRtos::Account &flooded = AaRtos::accountOf(0x2011), &other = AaRtos::accountOf(0x2012);
    std::vector<AaMessage> held;
    // Fills the pool up to the given percentage with messages that are all charged to one node.
    // The messages are kept, so the level does not fall again.
    const auto flood = [&](u32 percent) {
        while (AaSysComGetIpcMessagePoolUsage() < percent) {
            held.push_back(AaMessage::create(0x2001, 20000, 0));
            AaRtos::charge(held.back().get(), flooded);
        }
    };
    flood(60);
    // This node has just taken something, so the full account of the other node must not slow down
    // its two messages.
    other.take();
    const u64 start = aaNow();
    for (u32 i = 0; i < 2; ++i) {
        held.push_back(AaMessage::create(0x2001, 300, 0));
        aaSysComMayWait(held.back().get(), 0x2012);
    }
    const bool isLate = aaNow() - start > aaSecond / 8;
    // Small in the pool, but with a payload of 24 bytes outside it, which is accounted for as
    // well.
    const auto sendLarge = [&](u16 node) {
        held.push_back(AaMessage::create(0x2001, 300, 0));
        return aaSysComMayWait(held.back().get(), node, 24);
    };
    aaSysComSetPingDue(1); // now this thread never waits
    // At 60 percent there is still room, so the message must be admitted at once by a thread that
    // may not wait.
    const bool isRefused = !sendLarge(0x2012);
    aaSysComSetPingDue(0);
    flood(66);
    AaMessage large = AaMessage::create(0x2001, 20000, 0);
    AaRtos::charge(large.get(), AaRtos::accountOf(0x2013));
    std::thread answer([&] {
        // The message that waits for this node goes away after 0.3 s, which shows that the node
        // still takes. A sender must not have given up by then.
        usleep(300000);
        large.reset();
    });
    const bool isGivenUp = !sendLarge(0x2013);
    answer.join();
    flood(75);
    // A node with nothing waiting must still be served at 75 percent.
    const bool isStopped = !sendLarge(0x2014);
    flood(95); // messages for silent nodes must not exhaust the pool
    // The last term is the opposite of the others: at 95 percent the message has to be refused, so
    // being admitted is the failure.
    return isLate | isRefused << 1 | isGivenUp << 2 | isStopped << 3 | sendLarge(0x2015) << 4;
}

TEST_F(Router, NobodyWaitsBecauseAnotherNodeUsesMostOfThePool)
{
    EXPECT_EQ(TestProcess("sendBesideAFlood").wait(), 0);
}

AA_CHILD(sendManyLargeMessages)
{
    SysComNode::attach();
    AaSysComEuUserRegister(0x661);
    AaRtos::accountOf(0x2011).take();
    // A fixed size of 128 MiB makes the result independent of the memory of the machine.
    aaSysComInfo()->largePoolSize = aaSysComInfo()->largePoolFree = 128 << 20;
    std::vector<AaMessage> held;
    // Stops after 1000 messages or half a second, as the calls may begin to wait when the share of
    // the node is used up.
    for (const u64 start = aaNow(); held.size() < 1000 && aaNow() < start + aaSecond / 2;) {
        held.push_back(AaMessage::create(0x2001, 24, 0));
        // One byte more than fits inline, so each message counts as a large one.
        aaSysComMayWait(held.back().get(), 0x2011, aaSysComLargeMaxInline + 1);
    }
    // The senders have used what they may, but a link must still be able to pass messages on to
    // this node.
    return !aaSysComMayPassOn(0x2011);
}

TEST_F(Router, AFloodOfLargeMessagesHoldsUpNoLink)
{
    EXPECT_EQ(TestProcess("sendManyLargeMessages").wait(), 0);
}

// Many applications that start together ask the daemon for so much.
TEST_F(Router, ABusyNodeGetsAllThatTheDaemonSends)
{
    constexpr u16 link = 0x662, there = 0x2011;
    constexpr u32 own = aaSysComAddress(link, testNid), receiver = aaSysComAddress(0x600, there);
    // The test is itself the link to the other node, so it receives here what is routed there.
    AaSysComEuUserRegister(link);
    AaSysComLinkRegister(link, link, 0, 0, aaSysComMaxPayload);
    AaSysComHopRegister(aaSysComAddress(0xFFFF, there), 0, link);
    AaRtos::accountOf(there).take();
    struct {
        u32 used; // percent of the pool, by an application that keeps them
        u32 count;
    } const cases[] = {{0, 6000 /* more than may wait in the pool */}, {80, 500}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.used);
        std::vector<AaMessage> kept;
        while (AaSysComGetIpcMessagePoolUsage() < c.used)
            kept.push_back(AaMessage::create(0x2001, 20000, 0));
        // The thread is joined before anything is read. All messages must therefore be accepted
        // without waiting for the reader, or the test would get stuck here.
        std::thread([=] {
            for (u32 i = 0; i < c.count; ++i)
                AaMessage::with(0x2001, i, receiver).send(own);
            AaMessage damaged = AaMessage::create(0x2002, 0, receiver); // the echo service returns such ones
            // A length of 0 is less than the header itself. Such a message must not upset the
            // accounts.
            aaMsg::setLength(damaged.get(), 0);
            damaged.send(own);
        }).join();
        for (u32 i = 0; i < c.count;) {
            const AaMessage message = AaMessage::receive(1000000);
            // The loop stops after the last numbered message, so the damaged one of the first case
            // can still be in the queue when the second case starts. The numbers must come without
            // a gap and in order.
            if (message.id() != 0x2002)
                ASSERT_EQ(message.as<u32>(), i++);
        }
    }
}

// They never let the number of waiting messages fall.
TEST_F(Router, TheDaemonReachesANodeThatApplicationsFlood)
{
    constexpr u16 link = 0x662, there = 0x2012;
    constexpr u32 own = aaSysComAddress(link, testNid), receiver = aaSysComAddress(0x600, there);
    AaSysComEuUserRegister(link);
    AaSysComLinkRegister(link, link, 0, 0, aaSysComMaxPayload);
    AaSysComHopRegister(aaSysComAddress(0xFFFF, there), 0, link);
    AaRtos::Account& node = AaRtos::accountOf(there);
    // Makes the account look as if a thousand messages were waiting, while the thread below shows
    // that the node goes on taking.
    node.messages += 1000;
    const std::jthread reads([&](std::stop_token stop) {
        for (; !stop.stop_requested(); usleep(1000))
            node.take();
    });
    // The sender is the link's own address, and its message must get through although the count
    // stays high.
    AaMessage::create(0x2001, 0, receiver).send(own);
    EXPECT_TRUE(AaMessage::receive(2000000));
    node.messages -= 1000;
}

TEST_F(Router, LeavesForeignRecordsAlone)
{
    // Called for its effect: it gives this thread an address and with it a queue.
    address();
    void* m = IPC_msgBufAlloc(24, 0x0BBB, 1);
    // In a message of this library this value marks a payload object. The record does not come
    // through the send functions, so the receive must hand it over as it is and not look for such
    // an object.
    aaMsg::setFlags(m, 1);
    IPC_send(&m, AaProEuCurrent());
    m = AaSysComMsgReceive(0);
    EXPECT_EQ(AaSysComMsgGetId(m), 0x0BBB);
    AaSysComMsgDestroy(&m);
}
