/*
 * Drives the local broker through the client functions and through commands built by hand, then
 * checks what arrives and what stays stored. A test usually creates TestUser addresses, publishes
 * and subscribes with them, and compares the text from received(): "1<2:a" means that client 1 got
 * "a" from client 2, counted by their place in the list. The tests look at storage only after
 * received(), where word 4 is the number of publications and word 5 that of subscriptions. Several
 * tests first fill the message pool, and the messages they hold must live until the check is done.
 */
#include "AaMessage.h"
#include "AaRTOSLargeBlocks.h"
#include "BrokerNode.h"
#include <future>
#include <optional>
#include <thread>

namespace {
// The first test writes these modes as digits: 0 is not kept, 1 kept per id, 2 kept per publisher
// and 3 kept until taken.
constexpr u32 kept = EAaSysMbPublMode_KeptPerId, perPublisher = EAaSysMbPublMode_KeptPerPublisher,
              untilTaken = EAaSysMbPublMode_KeptUntilTaken, notKept = EAaSysMbPublMode_NotKept;
// As digits: 0 is all, 1 new only, 2 existing only and 3 one shot.
constexpr u32 all = EAaSysMbSubsMode_All, newOnly = EAaSysMbSubsMode_NewOnly,
              existOnly = EAaSysMbSubsMode_ExistOnly, oneShot = EAaSysMbSubsMode_OneShot;
} // namespace

// Letters are steps: P<client><mode><text> publishes, S<client><mode> subscribes, U<client> unsubscribes,
// W<client> withdraws, F<client> flushes the client.
TEST_F(BrokerTest, ModesDecideWhoGetsWhat)
{
    // In the first case, client 1 subscribes to all, and client 2 publishes "a" and "b" without
    // keeping them. Client 3 subscribes after that and gets nothing. In the second case, "B"
    // replaces "A" under the same id, so client 3 gets "B" on subscribing and "x" when it is
    // published.
    const struct {
        const char *steps, *received;
    } cases[] = {
        {"S10 P20a P20b S30", "1<2:a 1<2:b"},
        {"P11A P21B S30 P10x", "3<2:B 3<1:x"},
        {"P12A P22B P12C S30", "3<2:B 3<1:C"},
        {"P11A P22B S30", "3<1:A"},                 // refused: another mode is stored
        {"P12A P22B P31C S10", "1<3:C"},            // replaces all
        {"P13A S20 S30 S10", "2<1:A"},              // the first one takes it
        {"S20 P13A S30", "2<1:A"},                  // taken at once
        {"P13A P23B S30", "3<2:B"},                 // the newer one replaces it
        {"P11A S21 P11B", "2<1:B"},                 // later ones only
        {"P11A S22 P11B", "2<1:A"},                 // stored ones only
        {"P11A S23 P11B", "2<1:A"},                 // one shot, stored
        {"S23 P11A P11B", "2<1:A"},                 // one shot, later
        {"S20 S21 P10A U2 P10B", "2<1:A"},          // a second subscription is ignored
        {"P11A W1 S20", ""},                        // withdrawn
        {"P12A P22B W1 S30", "3<2:B"},              //
        {"P12A S20 F2 F1 S30 P10x", "2<1:A 3<1:x"}, // flushed
        {"S10 P10", "1<1:"},                        // to itself, without payload
    };
    TestUser c0, c1, c2, c3;
    const std::vector<const TestUser*> clients = {&c0, &c1, &c2, &c3};
    TAaSysComMsgId id = 0x7100;
    for (const auto& test : cases) {
        // A new id for each case, so that no case can meet publications of the one before.
        ++id;
        for (const char* s = test.steps; *s; ++s) {
            if (*s == ' ')
                continue;
            const char step = *s++;
            const TAaSysComSicad client = clients[size_t(*s - '0')]->address();
            // P and S have a mode digit after the client. For the other steps s stays on the
            // client digit, and the mode computed from it is not used.
            if (step == 'P' || step == 'S')
                ++s;
            const u32 mode = u32(*s - '0');
            if (step == 'P') {
                // Text follows unless the step ends here, so "P10" publishes an empty payload. The
                // pointer is left on the last character of the step, and the loop moves past it.
                const bool text = s[1] && s[1] != ' ';
                ASSERT_EQ(0u, publish(id, client, text ? std::string(++s, 1) : "", mode));
            } else if (step == 'S') {
                ASSERT_EQ(0u, AaSysMbSubscribe(id, client, mode, EAaSysMbZone_Local));
            } else if (step == 'U') {
                ASSERT_EQ(0u, AaSysMbUnsubscribe(id, client, EAaSysMbZone_Local));
            } else if (step == 'W') {
                ASSERT_EQ(0u, AaSysMbUnpublish(id, client, EAaSysMbZone_Local));
            } else {
                ASSERT_EQ(0u, AaSysMbFlush(client, EAaSysMbFlushMode_Both, EAaSysMbZone_Any));
            }
        }
        EXPECT_EQ(test.received, received(clients)) << test.steps;
        // This flush with CPID 0xFFFF has to clear what the four clients left behind, which the
        // counts confirm after the next received().
        ASSERT_EQ(0u,
                  AaSysMbFlush(AaSysComSicadGet(0xFFFF, testNid), EAaSysMbFlushMode_Both, EAaSysMbZone_Any));
        received(clients);
        ASSERT_EQ(0u, storage[4] + storage[5]) << test.steps;
    }
}

TEST_F(BrokerTest, ASubscriberThatReadsNothingLeavesRoomInThePoolAndGetsTheNewestLater)
{
    // The three modes that store a publication; those that are not kept have a test of their own
    // below.
    for (const u32 mode : {kept, perPublisher, untilTaken}) {
        TestUser me, other;
        const TAaSysComMsgId id = TAaSysComMsgId(0x7004 + mode);
        ASSERT_EQ(0u, AaSysMbSubscribe(id, other.address(), newOnly, EAaSysMbZone_Local));
        constexpr u32 count = 1000; // several times the pool
        for (u32 i = 1; i <= count; ++i) {
            // Only the last one is a "y". With 1000 times 20000 bytes unread, the publisher would
            // run out of messages if each were queued for the subscriber.
            ASSERT_EQ(0u, publish(id, me.address(), std::string(20000, i < count ? 'x' : 'y'), mode));
            awaitBroker(me);
        }
        std::string last;
        // Waits as long as the "y" has not come, then only empties the queue. How many "x" arrive
        // before it does not matter, but nothing may follow it. If it never comes, the wait runs
        // out and the check below fails.
        while (void* message = AaSysComMsgReceive(last.starts_with('y') ? 0 : 10000000)) {
            last.assign(static_cast<const char*>(AaSysComMsgGetPayload(message)), 1);
            AaSysComMsgDestroy(&message);
        }
        EXPECT_EQ("y", last) << mode;
    }
}

TEST_F(BrokerTest, PublicationsThatAreNotKeptReachASlowSubscriberInOrderWhenThePoolIsHalfFull)
{
    TestUser me, other;
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7009, other.address(), newOnly, EAaSysMbZone_Local));
    std::vector<AaMessage> held;
    // These messages stay held to the end of the test, so the broker works with a pool that is
    // more than half full throughout.
    while (AaSysComGetIpcMessagePoolUsage() < 60)
        held.push_back(AaMessage::create(1, 50000, me.address()));
    constexpr u32 count = 2000;
    for (u32 i = 0; i < count; ++i)
        ASSERT_EQ(0u, publish(0x7009, me.address(), std::to_string(i), notKept));
    awaitBroker(me);
    // The subscriber has read nothing of 0x7009 yet. A message with another id must reach it all
    // the same, and taking that one out must not disturb the order of the rest.
    ASSERT_EQ(0u, AaSysMbSubscribe(0x700C, other.address(), oneShot, EAaSysMbZone_Local));
    ASSERT_EQ(0u, publish(0x700C, me.address(), "awaited", notKept));
    const u16 awaited[] = {1, 0x700C};
    ASSERT_TRUE(AaMessage(AaSysComMsgReceiveSelective(10000000, awaited)));
    for (u32 i = 0; i < count; ++i) {
        // A subscriber that has read gets more when the broker has handled its next message, without a pause.
        if (AaSysComGetQueueLength(AaProEuCurrent()) == 0) {
            awaitBroker(me);
            awaitBroker(me);
        }
        // No wait here: the message must be there already and carry exactly the number i, so a
        // lost, doubled or swapped one fails at once.
        const AaMessage message{AaSysComMsgReceive(0)};
        ASSERT_TRUE(message) << i;
        ASSERT_EQ(std::to_string(i),
                  std::string(reinterpret_cast<const char*>(message.payload()), message.size()));
    }
}

// Small messages, one in each long block, leave only this many long blocks for the copies of a publication.
static std::vector<AaMessage> leaveLongBlocks(const TestUser& me, size_t count)
{
    std::vector<AaMessage> all, held;
    // Small messages fill most of the pool first, so that those picked below lie spread over it.
    while (AaSysComGetIpcMessagePoolUsage() < 90)
        all.push_back(AaMessage::create(1, 100, me.address()));
    // Keeps numbers 0, 100, 200 and so on. The others are freed by the clear below, but the kept
    // ones still break up the long blocks they lie in.
    for (size_t i = 0; i < all.size(); i += 100)
        held.push_back(std::move(all[i]));
    all.clear();
    // Takes the long blocks that are still whole.
    while (AaRtos::poolHasRoom(0, 50000))
        held.push_back(AaMessage::create(1, 50000, me.address()));
    // The long messages were added last, so shortening the vector frees exactly count of them.
    // There must be at least that many, and the caller has to keep the result as long as the
    // shortage should last.
    held.resize(held.size() - count);
    return held;
}

TEST_F(BrokerTest, APublicationReachesAllSubscribersWhenTheirCopiesFindRoomOnlyLater)
{
    TestUser me, subscribers[8];
    for (const TestUser& subscriber : subscribers)
        ASSERT_EQ(0u, AaSysMbSubscribe(0x7008, subscriber.address(), newOnly, EAaSysMbZone_Local));
    // Three long blocks can't hold a copy for each of the eight subscribers, so some copies have
    // to wait.
    auto held = leaveLongBlocks(me, 3);
    ASSERT_EQ(0u, publish(0x7008, me.address(), std::string(50000, 'x'), kept));
    awaitBroker(me); // the unread copies occupy the last long blocks
    // Gives back the room. The broker must now deliver the waiting copies without another
    // publication.
    held.clear();
    // The addresses belong to one thread and share its queue, so eight receives cover the eight
    // subscribers.
    for (size_t i = 0; i < std::size(subscribers); ++i) {
        void* message = AaSysComMsgReceive(10000000);
        ASSERT_NE(nullptr, message) << i;
        AaSysComMsgDestroy(&message);
    }
}

TEST_F(BrokerTest, ALongPublicationThatFindsNoRoomDoesNotHoldUpLaterOnes)
{
    TestUser me, subscribers[2];
    for (const TestUser& subscriber : subscribers)
        for (const TAaSysComMsgId id : {0x700A, 0x700B})
            ASSERT_EQ(0u, AaSysMbSubscribe(id, subscriber.address(), newOnly, EAaSysMbZone_Local));
    // With a single long block, the long publication can reach one subscriber at most while its
    // copy stays unread.
    const auto held = leaveLongBlocks(me, 1);
    ASSERT_EQ(0u, publish(0x700A, me.address(), std::string(50000, 'x'), notKept));
    // Must reach both subscribers, including the one whose long copy is still waiting for room.
    ASSERT_EQ(0u, publish(0x700B, me.address(), "short", notKept));
    const u16 later[] = {1, 0x700B}; // the first subscriber's long one stays unread in the only long block
    for (size_t i = 0; i < std::size(subscribers); ++i)
        ASSERT_TRUE(AaMessage(AaSysComMsgReceiveSelective(10000000, later))) << i;
}

TEST_F(BrokerTest, TheNextOwnerOfAFreeAddressGetsItsPublications)
{
    const TestUser me;
    // Optional, so that the address can be given up in the middle of the test while me stays.
    std::optional<TestUser> former(std::in_place);
    const TAaSysComSicad address = former->address();
    for (const TAaSysComMsgId id : {0x7161, 0x7162}) {
        ASSERT_EQ(0u, publish(id, me.address(), "kept", kept));
        ASSERT_EQ(0u, AaSysMbSubscribe(id, address, all, EAaSysMbZone_Local));
    }
    EXPECT_EQ("1<0:kept 1<0:kept", received({&me, &*former}));
    // Nobody has unsubscribed, so the broker may still hold both subscriptions of the former owner
    // when the address gets its next one.
    former.reset();

    // The thread reports its EU and then waits, so that it can be given the address from outside
    // and gets a subscription before it has a queue.
    std::promise<u32> started;
    std::promise<void> subscribed;
    std::thread next([&] {
        started.set_value(AaProEuCurrent());
        subscribed.get_future().wait();
        AaSysComMsgQueueCreate();
        // Were this taken for a repetition of the former owner's subscription, the stored "kept"
        // would not be sent again and the first receive would fail.
        AaSysMbSubscribe(0x7162, address, all, EAaSysMbZone_Local);
        publish(0x7161, me.address(), "new", kept);
        EXPECT_EQ(0x7162, AaMessage::receive(10000000).id());
        // Subscribed below as new only, so the stored "kept" of 0x7161 must not come, only the
        // "new" published after it.
        EXPECT_EQ(0x7161, AaMessage::receive(10000000).id());
        AaSysComMsgQueueDelete();
    });
    const u32 eu = started.get_future().get();
    // Registers the thread again and again until it is given the CPID that the former owner had.
    while (AaSysComUserRegister(0, eu) != AaSysComSicadGetCpid(address))
        ;
    EXPECT_EQ(0u, AaSysMbSubscribe(0x7161, address, newOnly, EAaSysMbZone_Local)); // before it has a queue
    // The subscription has to be handled before the thread goes on and creates its queue.
    awaitBroker(me);
    subscribed.set_value();
    next.join();
}

TEST_F(BrokerTest, AnAddressKeepsItsSubscriptionsWhenAnotherThreadTakesItOver)
{
    const TestUser me;
    TAaSysComSicad address = 0;
    std::thread([&] {
        const TestUser first;
        address = first.address();
        AaSysMbSubscribe(0x7162, address, all, EAaSysMbZone_Local);
        // The broker must have booked the subscription before the thread and its user end.
        awaitBroker(first);
    }).join();
    const TestUser second(AaSysComSicadGetCpid(address));
    // second has not subscribed itself, and this publication is not stored, so only the
    // subscription made by the first thread can deliver it.
    ASSERT_EQ(0u, publish(0x7162, me.address(), "next", notKept));
    EXPECT_EQ("1<0:next", received({&me, &second}));
}

TEST_F(BrokerTest, AnAddressKeepsItsSubscriptionWhileThreadsHandItOverAndGetJobs)
{
    const TestUser me, worker;
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7163, worker.address(), all, EAaSysMbZone_Local));
    // Two threads run this at once and keep taking the same CPID from each other. Each reads its
    // queue until it is empty before it registers again.
    const auto takeOver = [&](const std::stop_token& stop) {
        AaSysComMsgQueueCreate();
        while (!stop.stop_requested()) {
            AaSysComEuUserRegister(AaSysComSicadGetCpid(worker.address()));
            while (AaMessage{AaSysComMsgReceive(0)})
                ;
        }
    };
    // Declared after the users, so at the end of the test they are stopped and joined before the
    // address goes away.
    std::jthread first(takeOver), second(takeOver);
    // Kept until taken: a job that finds no subscriber stays stored and shows up in the count
    // below.
    for (u32 i = 0; i < 5000; ++i)
        ASSERT_EQ(0u, publish(0x7163, me.address(), "job", untilTaken));
    received({&me});
    EXPECT_EQ(0u, storage[4]); // no job waits for a subscriber
    // The worker's subscription has survived the changes of owner and exists once.
    EXPECT_EQ(1u, storage[5]);
}

TEST_F(BrokerTest, GlobalItemsAreServedHereWithoutAServer)
{
    TestUser me, other;
    // The same client, addressed with the symbolic local node instead of the node's id.
    // Subscribing and unsubscribing by this form must work as with the full address.
    const TAaSysComSicad alias = AaSysComSicadGet(AaSysComSicadGetCpid(other.address()), AASYSCOM_NODE_LOCAL);
    ASSERT_EQ(0u, publish(0x7001, me.address(), "kept", kept, EAaSysMbZone_Global));
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7001, alias, all, EAaSysMbZone_Global));
    ASSERT_EQ(0u, publish(0x7001, me.address(), "new", notKept, EAaSysMbZone_Global));
    EXPECT_EQ("1<0:kept 1<0:new", received({&me, &other}));
    ASSERT_EQ(0u, AaSysMbUnsubscribe(0x7001, alias, EAaSysMbZone_Global));
    ASSERT_EQ(0u, AaSysMbUnpublish(0x7001, me.address(), EAaSysMbZone_Global));
    // The subscription is gone and this is not kept, so it must neither arrive nor be stored.
    ASSERT_EQ(0u, publish(0x7001, me.address(), "late", notKept, EAaSysMbZone_Global));
    EXPECT_EQ("", received({&me, &other}));
    EXPECT_EQ(0u, storage[4] + storage[5]);
}

TEST_F(BrokerTest, ClientFunctionsCheckWhatTheyGet)
{
    TestUser me;
    // Publication modes end at 3, so 9 and 4 are both refused.
    EXPECT_EQ(nullptr, AaSysMbPrepare(4, 0x7002, me.address(), 9, 2));
    EXPECT_EQ(nullptr, AaSysMbPrepare(4, 0x7002, me.address(), 4, 1));
    // The publisher has to be on this node.
    EXPECT_EQ(nullptr, AaSysMbPrepare(4, 0x7002, AaSysComSicadGet(5, 0x2222), 0, 1));
    // One byte above the limit; the 65360 bytes requested further down are accepted.
    EXPECT_EQ(nullptr, AaSysMbPrepare(65361, 0x7002, me.address(), 0, 1));
    // So close to the end of u32 that adding the length of a header would wrap around to a small
    // number and seem to fit.
    EXPECT_EQ(nullptr, AaSysMbPrepare(0xFFFFFFF0, 0x7002, me.address(), 0, 1));
    EXPECT_EQ(1u, AaSysMbSubscribe(0x7002, AaSysComSicadGet(0x3FF, testNid), 0, 1)); // this address is free
    EXPECT_EQ(1u, AaSysMbSubscribe(0x7002, me.address(), 4, 1));
    EXPECT_EQ(0u, AaSysMbFlush(me.address(), 2, 7));
    EXPECT_EQ(1u, AaSysMbFlush(me.address(), 3, 7));

    void* publication = AaSysMbPrepare(65360, 0x7002, me.address(), notKept, 1);
    ASSERT_NE(nullptr, publication);
    EXPECT_EQ(1u, AaSysMbSetApf(&publication, 3));
    EXPECT_EQ(0u, AaSysMbSetApf(&publication, 2));
    // A recall takes the publication back and clears the caller's pointer. The two calls after it
    // show that a null publication is refused with 1.
    EXPECT_EQ(0u, AaSysMbRecall(&publication));
    EXPECT_EQ(nullptr, publication);
    EXPECT_EQ(1u, AaSysMbPublish(&publication));
    EXPECT_EQ(1u, AaSysMbRecall(&publication));
    received({&me});
}

// Commands as peers build them: with wrong lengths, in the other byte order, and in the older layout.
TEST_F(BrokerTest, CommandsOfPeersAreCheckedAtTheDoor)
{
    TestUser me, peer;
    const u32 client = me.address();
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7003, client, all, EAaSysMbZone_Global));
    // Sends the bytes as they are, without the checks of the client functions. The format goes
    // into the message's APF and tells the broker the byte order.
    const auto send = [&](u16 id, const std::string& payload, u32 format = 0) {
        void* message = AaSysComMsgCreate(id, u32(payload.size()), broker());
        memcpy(AaSysComMsgGetPayload(message), payload.data(), payload.size());
        AaSysComMsgSetApf(message, format);
        AaSysComMsgSendS(&message, client);
    };
    // The size is only what the header claims; the data is appended by the caller and may be
    // shorter or missing.
    const auto publication = [&](u32 agent, u32 mode, u32 zone, u32 publisher, u16 size) {
        const SAaSysMbHeader header = {agent, mode, 0, zone, publisher, size, 0x7003, 0};
        return std::string(reinterpret_cast<const char*>(&header), sizeof header);
    };
    // Turns the 28 bytes of the header and leaves the data alone. Size and message id share one
    // word, so they also change places.
    const auto turned = [](std::string bytes) { // each word
        for (size_t i = 0; i + 4 <= 28; i += 4)
            std::reverse(bytes.begin() + long(i), bytes.begin() + long(i) + 4);
        return bytes;
    };
    const std::string tail(4, '\0');

    // All but the last two are invalid and are dropped.
    send(AASYSMB_PUBL_CMD_MSG, "");
    // Claims 65535 bytes but carries 8.
    send(AASYSMB_PUBL_CMD_MSG, publication(0xFFFF, 0, 1, client, 0xFFFF) + "data" + tail);
    // Claims 4 bytes but ends after the header.
    send(AASYSMB_PUBL_CMD_MSG, publication(0xFFFF, 0, 1, client, 4));
    send(AASYSMB_SUBS_CMD_MSG, "short");
    send(AASYSMB_FWD_CMD_MSG, publication(0x0F0F, 1, 15, client, 60000));
    send(AASYSMB_RESET_IND_CMD_MSG, publication(0, 0, 0, 0x22220602, 0));
    send(AASYSMB_PUBL_CMD_MSG, turned(publication(0xFFFF, 0, 1, client, 4)) + "word" + tail, 3);
    // The older layout lacks the last word of the header. With 4 bytes of data and the tail this
    // makes 32 bytes, where the current layout has 36.
    send(AASYSMB_PUBL_CMD_MSG, publication(0xFFFF, 0, 1, client, 4).substr(0, 24) + "old!" + tail);
    EXPECT_EQ("0<0:word 0<0:old!", received({&me}));
    // The forwarded command above asked to be kept, so a stored publication would mean that it was
    // accepted.
    EXPECT_EQ(0u, storage[4]);
    // The reset command above must not have set a master.
    EXPECT_EQ(0u, localSysMbInfo->masterNid);

    // Peers that build their commands themselves get answers.
    const struct {
        // The first payload is valid, and each of the others changes one field: the zone, the
        // mode, a size of 999 with only 8 bytes behind the header, and the publisher's address. A
        // status of -1 means that no reply may come at all.
        std::string payload;
        int status;
    } cases[] = {
        {publication(0xF00F, 0, 15, client, 4) + "raw!" + tail, 0},
        {publication(0xF00F, 0, 1, client, 4) + "raw!" + tail, 5},
        {publication(0xF00F, 9, 15, client, 4) + "raw!" + tail, 6},
        {publication(0xF00F, 0, 15, client, 999) + "raw!" + tail, 4},
        {publication(0xF00F, 0, 15, 0x0F010000u | AaSysComSicadGetCpid(client), 4) + "raw!" + tail, -1},
    };
    for (const auto& test : cases) {
        send(AASYSMB_PUBL_CMD_MSG, test.payload);
        int status = -1;
        bool delivered = false, isOver = false;
        // Its response marks the end of the case, so a missing reply is noticed without waiting
        // for a timeout.
        AaSysComMsgSendC(AASYSMB_LOCAL_DATA_GET_REQ_MSG, nullptr, 0, broker(), client, 0); // answered last
        while (!isOver) {
            void* message = AaSysComMsgReceive(10000000);
            ASSERT_NE(nullptr, message);
            if (AaSysComMsgGetId(message) == AASYSMB_LOCAL_DATA_GET_RESP_MSG) {
                isOver = true;
            } else if (AaSysComMsgGetId(message) == AASYSMB_PUBL_REPLY_MSG) {
                const auto* reply = static_cast<const SAaSysMbReply*>(AaSysComMsgGetPayload(message));
                // The 28-byte header of the command comes back, followed by a status of 4 bytes.
                EXPECT_EQ(32u, AaSysComMsgGetPayloadSize(message));
                EXPECT_EQ(0xF00Fu, reply->command.agent);
                EXPECT_EQ(0x7003, reply->command.msgId);
                status = int(reply->status);
            } else {
                delivered = true;
            }
            AaSysComMsgDestroy(&message);
        }
        EXPECT_EQ(test.status, status);
        // A refused command is answered, if at all, but does not reach the subscriber.
        EXPECT_EQ(test.status == 0, delivered);
    }
}
