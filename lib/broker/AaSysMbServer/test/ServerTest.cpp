/*
 * Tests the server from both sides of a network of two nodes. The fixture starts the server once,
 * registers a route to node 0x1012 and sends the commands of that node by hand, while TestUser
 * clients go through the real broker of this node. Messages for both nodes are read with next(),
 * which turns each into a short text to compare. Each step has to read all it causes, because a
 * leftover message would be taken for the answer to the next step. The last test checks
 * AaMbNodeList alone, without a server.
 */
#include "AaClock.h"
#include "AaFormat.h"
#include "AaMessage.h"
#include "AaSysMbInfo.h"
#include "AaSysMbServer.h"
#include "AaWire.h"
#include "BrokerNode.h"
#include "NodeList.h"
#include "Statistics.h"

namespace {

constexpr TAaSysComNid farNid = 0x1012;
// The node id is in the upper half and the cpid in the lower: 0x10120777. A test adds 1 or 2 to
// get further publishers on the same node.
constexpr TAaSysComSicad farClient = u32(farNid) << 16 | 0x777;
constexpr TAaSysComCpid linkCpid = 0x650;
constexpr u32 nodeTimeoutMs = 300;

// This node is the master. The test is the link to a second node, and plays the local broker there.
class ServerTest : public BrokerTest {
protected:
    ServerTest()
    {
        // The static makes this run once per process, and later tests find the server running. The
        // timeout is set before the server exists. The master id follows AaSysMbServerInit, whose
        // observers start the server when they have seen both node ids.
        static const bool started = [] {
            AaConfigTagSetU32("qox.service.aasysmb.node.timeout", nodeTimeoutMs);
            AaSysMbServerInit();
            return AaConfigTagSetU16("qox.service.aasyscom.masternid", testNid) == 0;
        }();
        EXPECT_TRUE(started && waitFor([] { return aaMbIsServerOnline(localSysMbInfo) == 1; }));
        EXPECT_EQ(linkCpid, AaSysComEuUserRegister(linkCpid));
        AaSysComLinkRegister(linkCpid, linkCpid, 0, 0, 65392);
        hop_ = AaSysComHopRegister(AaSysComSicadGet(0xFFFF, farNid), 1, linkCpid);
        EXPECT_NE(0u, hop_);
    }
    ~ServerTest() override
    {
        // The server outlives the test, so the items of the far node have to go before another
        // test connects under the same id. Reading one message waits for the answer while the hop
        // still leads here.
        if (connected_) {
            toServer(AASYSMB_FLUSH_CMD_MSG,
                     {aaMbAgentClient, 2, 0, 255, u32(farNid) << 16 | 0xFFFF, 0, 0, 0});
            next();
        }
        AaSysComHopDeregister(hop_);
        AaSysComLinkDeregister(linkCpid);
    }

    static TAaSysComSicad server() { return AaSysComSicadGet(AASYSMB_SERVER_CPID, testNid); }

    // Sends in the name of header.sicad, so the server sees a client or broker of either node.
    // Publications and forwards get their size from data alone, 5 for "hello", and a message 4
    // bytes longer than header, data and tail.
    static void toServer(TAaSysComMsgId id, SAaSysMbHeader header, const std::string& data = "",
                         const std::string& tail = "")
    {
        const bool carries = id == AASYSMB_PUBL_CMD_MSG || id == AASYSMB_FWD_CMD_MSG;
        if (carries)
            header.size = u16(data.size());
        void* message = AaSysComMsgCreateInitialized(
            id, u32(sizeof header + data.size() + tail.size()) + (carries ? 4 : 0), server());
        auto* payload = static_cast<char*>(AaSysComMsgGetPayload(message));
        memcpy(payload, &header, sizeof header);
        memcpy(payload + sizeof header, (data + tail).data(), data.size() + tail.size());
        AaSysComMsgSendS(&message, header.sicad);
    }
    void publishFar(u16 id, const std::string& text, u32 mode, u32 agent = aaMbAgentClient)
    {
        toServer(AASYSMB_PUBL_CMD_MSG, {agent, mode, 0, EAaSysMbZone_Global, farClient, 0, id, 0}, text);
    }
    // With aaMbAgentLocal the far broker reports a subscription that it holds, as it does after
    // connecting. Otherwise a client there makes a new one.
    void subscribeFar(u16 id, u32 mode, u32 agent = aaMbAgentClient)
    {
        toServer(agent == aaMbAgentLocal ? AASYSMB_SUBS_NOTIF_MSG : AASYSMB_SUBS_CMD_MSG,
                 {agent, mode, 0, EAaSysMbZone_Global, farClient, 0, id, 0});
    }

    // Waits until the local broker has passed on this client's commands. Commands of the far node go directly
    // to the server and could overtake them.
    void passOn(const TestUser& client) { EXPECT_EQ("", received({&client})); }

    // The next message: to this node "id=text", to the far node "id:msgId mode text".
    std::string next(u32 timeoutUs = 2000000)
    {
        void* message = AaSysComMsgReceive(timeoutUs);
        if (!message)
            return "nothing";
        const TAaSysComMsgId id = AaSysComMsgGetId(message);
        payload.assign(static_cast<const char*>(AaSysComMsgGetPayload(message)),
                       AaSysComMsgGetPayloadSize(message));
        char text[64];
        // A message to the far node that is shorter than a header is printed as "id=text", too.
        // This happens when an item goes straight to farClient. Binary payloads are printed only
        // up to their first zero byte, so tests compare the id in front and then read the payload
        // member.
        if (AaSysComSicadGetNid(AaSysComMsgGetReceiver(message)) == farNid &&
            payload.size() >= sizeof header) {
            memcpy(&header, payload.data(), sizeof header);
            snprintf(text, sizeof text, "%04X:%04X %X %s", id, header.msgId, header.oper,
                     payload.substr(sizeof header, header.size).c_str());
        } else {
            snprintf(text, sizeof text, "%04X=%s", id, payload.c_str());
        }
        AaSysComMsgDestroy(&message);
        return text;
    }
    // The order between messages to the two nodes is not fixed, and sorting makes the result
    // comparable. A missing message appears as "nothing" at the end, because it sorts behind the
    // hexadecimal ids.
    std::string nextSorted(int count)
    {
        std::vector<std::string> all;
        for (int i = 0; i < count; ++i)
            all.push_back(next());
        std::sort(all.begin(), all.end());
        std::string joined;
        for (const auto& one : all)
            joined += (joined.empty() ? "" : "|") + one;
        return joined;
    }
    // Announces the far broker and expects sync back in the answer, which is "08D4:0000 0 " by
    // default. With AASYSMB_SYNC_NOTIF_MSG the server expects a list of the node's items later. A
    // failed ASSERT leaves only this function, not the test. If that was the first connection,
    // connected_ stays false and the destructor sends no flush.
    void connectFar(u16 sync = 0, u32 ch = 0, u32 oper = aaMbOperReturnStored)
    {
        toServer(AASYSMB_RESET_IND_MSG,
                 {aaMbAgentLocal, oper, ch, 0, u32(farNid) << 16 | AASYSMB_LOCAL_CPID, 0, sync, 0});
        char expected[32];
        snprintf(expected, sizeof expected, "08D4:%04X 0 ", sync);
        ASSERT_EQ(expected, next());
        connected_ = true;
    }

    // Both describe the message that next() read last, but a message to this node leaves header as
    // it was.
    std::string payload;
    SAaSysMbHeader header{};

private:
    u32 hop_;
    bool connected_ = false;
};

} // namespace

TEST_F(ServerTest, CarriesBetweenNodes)
{
    TestUser me;
    connectFar();
    // From far to here: to global subscriptions, and only once.
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7201, me.address(), 0, EAaSysMbZone_Global));
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7202, me.address(), 0, EAaSysMbZone_Local));
    passOn(me);
    // The only subscription to 0x7202 is local, and a publication from another node must not reach
    // it.
    publishFar(0x7202, "unheard", 1);
    publishFar(0x7201, "hello", 1);
    EXPECT_EQ("08A1:7201 1 hello|08A1:7202 1 unheard|7201=hello",
              nextSorted(3)); // the far node keeps its own publication
    // From here to far.
    subscribeFar(0x7203, 0);
    EXPECT_EQ("08A2:7203 0 ", next());
    ASSERT_EQ(0u, publish(0x7203, me.address(), "answer", 0, EAaSysMbZone_Global));
    EXPECT_EQ("08A1:7203 0 answer", next());
    // A newer publication of the same id replaces the one of the other node.
    ASSERT_EQ(0u, publish(0x7201, me.address(), "newer", 1, EAaSysMbZone_Global));
    // 08A0 tells the far node that its "hello" is replaced, while the subscriber here gets the new
    // text.
    EXPECT_EQ("08A0:7201 0 |7201=newer", nextSorted(2));
    // A late subscriber on the other node gets the stored one.
    subscribeFar(0x7201, 0);
    EXPECT_EQ("08A1:7201 1 newer|08A2:7201 0 ", nextSorted(2));
    // Mode 2 does not mix with others.
    publishFar(0x7201, "refused", 2);
    // 0x7201 is stored with mode 1, so the server refuses mode 2. The far node gets 08A0 again,
    // this time with 6661 in oper.
    EXPECT_EQ("08A0:7201 6661 ", next());
}

TEST_F(ServerTest, AStoredPublicationDoesNotFollowANewerOne)
{
    TestUser me;
    connectFar();
    const auto publish = [](u32 publisher, const char* text) {
        toServer(AASYSMB_PUBL_CMD_MSG,
                 {aaMbAgentClient, 2, 0, EAaSysMbZone_Global, farClient + publisher, 0, 0x7251, 0}, text);
    };
    // Plays the far broker that returns a stored publication to one subscriber, whose address is
    // in the third field.
    const auto giveBack = [&](u32 publisher) {
        toServer(AASYSMB_FWD_CMD_MSG,
                 {aaMbAgentLocal, 2, me.address(), aaMbZoneOne, farClient + publisher, 0, 0x7251, 0}, "old");
    };
    for (const u32 publisher : {0, 1, 2}) {
        publish(publisher, "old");
        EXPECT_EQ("08A1:7251 2 old", next());
    }
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7251, me.address(), 0, EAaSysMbZone_Global));
    // The server asks the far node for its stored publications. The test answers by hand, one
    // publisher at a time, so that a newer publication can come in between.
    EXPECT_EQ("08A2:7251 F011 ", next());
    giveBack(0);
    EXPECT_EQ("7251=old", next());
    publish(1, "new");
    EXPECT_EQ("08A1:7251 2 new|7251=new", nextSorted(2));
    // Publisher 1 has delivered "new" since the request, so its "old" must vanish. Publisher 2 has
    // sent nothing newer and its "old" still arrives: the order counts per publisher, not per id.
    giveBack(1);
    EXPECT_EQ("nothing", next(30000));
    giveBack(2);
    EXPECT_EQ("7251=old", next());
}

TEST_F(ServerTest, SubscribersForStoredPublicationsGetThemEvenIfTheirNodePublishesNewerOnes)
{
    TestUser me;
    connectFar();
    // The opposite of the test above. These subscriptions ask for what was stored when they were
    // made, so "newer" is not delivered to them and must not hold back "stored", although it has
    // replaced it by then.
    for (const u32 mode : {EAaSysMbSubsMode_ExistOnly, EAaSysMbSubsMode_OneShot}) {
        publishFar(0x7257, "stored", 1);
        EXPECT_EQ("08A1:7257 1 stored", next());
        ASSERT_EQ(0u, AaSysMbSubscribe(0x7257, me.address(), mode, EAaSysMbZone_Global));
        ASSERT_EQ(0u, publish(0x7257, me.address(), "newer", 1, EAaSysMbZone_Global));
        EXPECT_EQ("08A0:7257 0 |08A2:7257 F011 ", nextSorted(2));
        toServer(AASYSMB_FWD_CMD_MSG, {aaMbAgentLocal, 1, me.address(), aaMbZoneOne, farClient, 0, 0x7257, 0},
                 "stored");
        EXPECT_EQ("7257=stored", next());
    }
}

TEST_F(ServerTest, APublicationForOneTakerGoesStraightToItAndLeavesItsSuccessorAlone)
{
    TestUser me;
    connectFar();
    publishFar(0x7253, "old", 3);
    EXPECT_EQ(0u, AaSysMbSubscribe(0x7253, me.address(), 3, EAaSysMbZone_Global));
    // The subscription is now bound to "old", which the far node is to deliver without the server.
    // The test does not play that delivery, so the reads below show that "new" does not take its
    // place.
    EXPECT_EQ("08A1:7253 3 old|08A2:7253 F00F ", nextSorted(2));
    publishFar(0x7253, "new", 3);
    EXPECT_EQ("08A1:7253 3 new", next());
    publishFar(0x7253, "new", 3, aaMbAgentLocal); // its node hands it over after a loss
    EXPECT_EQ("nothing", next(30000));
}

TEST_F(ServerTest, AnOlderBrokerGetsNoForwardForOneSubscriber)
{
    TestUser me;
    // Only a broker that announces aaMbOperReturnStored gets a forward for a single subscriber.
    // The second round connects without it, and the server must not go by the earlier
    // announcement. Silence is checked for 30 ms instead of 2 s.
    for (const u32 oper : {aaMbOperReturnStored, 0u}) { // the node restarts with an older broker
        connectFar(0, 0, oper);
        toServer(AASYSMB_FWD_CMD_MSG, {aaMbAgentLocal, 3, farClient, aaMbZoneOne, me.address(), 0, 0x7255, 0},
                 "taken");
        EXPECT_EQ(oper ? "08A1:7255 3 taken" : "nothing", next(oper ? 2000000 : 30000));
    }
}

TEST_F(ServerTest, TheNewestPublicationStaysInWhateverOrderTheNodesSendThem)
{
    TestUser me;
    connectFar();
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7241, me.address(), 0, EAaSysMbZone_Global));
    ASSERT_EQ(0u, publish(0x7241, me.address(), "here", 1, EAaSysMbZone_Global));
    EXPECT_EQ("7241=here", next());
    // The third field carries the time of publication on the scale of aaMbClock(), so the test
    // decides which publication is the older one.
    const auto handOver = [](u32 published, const char* text) {
        toServer(AASYSMB_PUBL_CMD_MSG,
                 {aaMbAgentLocal, 1, published, EAaSysMbZone_Global, farClient, 0, 0x7241, 0}, text);
    };
    handOver(aaMbClock() - 1'000'000'000, "older"); // possibly from before the machine started
    EXPECT_EQ("08A0:7241 0 ", next());
    handOver(aaMbClock() + 1, "newer");
    EXPECT_EQ("7241=newer", next());
    // A publication keeps its age when other nodes hand over theirs. Withdrawn publications count too.
    handOver(aaMbClock() - 500, "again");
    EXPECT_EQ("7241=again", next());
    ASSERT_EQ(0u, publish(0x7241, me.address(), "last", 1, EAaSysMbZone_Global));
    EXPECT_EQ("08A0:7241 0 |7241=last", nextSorted(2));
    ASSERT_EQ(0u, AaSysMbUnpublish(0x7241, me.address(), EAaSysMbZone_Global));
    // The withdrawal must reach the server first. Otherwise "older" would be refused because of
    // "last", and the test would show nothing about withdrawn publications.
    passOn(me);
    handOver(aaMbClock() - 500, "older");
    EXPECT_EQ("08A0:7241 0 ", next());
}

TEST_F(ServerTest, WhatANodeHandsOverAfterALossReplacesNothingNewer)
{
    TestUser me;
    connectFar(AASYSMB_SYNC_NOTIF_MSG);
    // The empty list completes the first handover, so the indication with aaMbChResumes continues
    // a known state instead of starting anew.
    const SAaSysMbSyncList none = {farNid, 0, 0, 0, 0, 0};
    AaSysComMsgSendC(AASYSMB_SYNC_NOTIF_MSG, &none, sizeof none, server(), farClient, 0);
    connectFar(AASYSMB_SYNC_NOTIF_MSG, aaMbChResumes);
    for (const u32 mode : {EAaSysMbPublMode_KeptPerId, EAaSysMbPublMode_KeptPerPublisher}) {
        // Each mode gets its own id, because the two do not mix under one.
        const u16 id = u16(0x7244 + mode);
        ASSERT_EQ(0u, AaSysMbSubscribe(id, me.address(), 0, EAaSysMbZone_Global));
        passOn(me);
        publishFar(id, "newer", mode); // the node has not got it back yet when it hands over
        // The equals sign matches only the delivery to this node. The text for the far node has a
        // space in front of "newer".
        EXPECT_NE(std::string::npos, nextSorted(2).find("=newer"));
        publishFar(id, "older", mode, aaMbAgentLocal);
        EXPECT_EQ("nothing", next(30000));
    }
}

TEST_F(ServerTest, ANodeThatRestartsDuringItsFirstHandoverStartsAnew)
{
    TestUser me;
    connectFar(AASYSMB_SYNC_NOTIF_MSG);
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7249, me.address(), 0, EAaSysMbZone_Global));
    ASSERT_EQ(0u, publish(0x724A, me.address(), "kept", 1, EAaSysMbZone_Global));
    passOn(me);
    subscribeFar(0x724A, 0, aaMbAgentLocal);
    EXPECT_EQ("08A1:724A 1 kept", next());
    publishFar(0x7249, "older", EAaSysMbPublMode_KeptPerPublisher, aaMbAgentLocal);
    EXPECT_NE(std::string::npos, next().find("=older"));
    // This indication discards what the node has handed over so far. That is why the repeated
    // subscription gets "kept" again, and why "newer" is delivered although it is only handed
    // over.
    connectFar(AASYSMB_SYNC_NOTIF_MSG); // before it has sent its list
    subscribeFar(0x724A, 0, aaMbAgentLocal);
    EXPECT_EQ("08A1:724A 1 kept", next());
    publishFar(0x7249, "newer", EAaSysMbPublMode_KeptPerPublisher, aaMbAgentLocal);
    EXPECT_NE(std::string::npos, next(300000).find("=newer"));
    publishFar(0x7249, "newest", EAaSysMbPublMode_KeptPerPublisher);
    EXPECT_NE(std::string::npos, nextSorted(2).find("=newest"));
    // The client has published "newest" itself by now, so what its broker hands over for it is
    // older and is dropped without an answer.
    publishFar(0x7249, "newer", EAaSysMbPublMode_KeptPerPublisher, aaMbAgentLocal);
    EXPECT_EQ("nothing", next(30000));
}

// The server may be busy for longer than the timeout before it reads a repeated indication.
TEST_F(ServerTest, ALateIndicationMeansARestartOnlyIfTheNodeHasItems)
{
    TestUser me;
    connectFar(AASYSMB_SYNC_NOTIF_MSG);
    ASSERT_EQ(0u, AaSysMbSubscribe(AASYSMB_GLOBAL_NODE_LIST_MSG, me.address(), EAaSysMbSubsMode_NewOnly,
                                   EAaSysMbZone_Global));
    passOn(me);
    // 301000 us, just over the 300 ms that the fixture sets as timeout.
    constexpr u32 longerUs = (nodeTimeoutMs + 1) * 1000;
    usleep(longerUs);
    // The node has no items yet, so this counts as a repetition. If the server took it for a
    // restart, a node list would arrive before the answer and connectFar() would fail.
    connectFar(AASYSMB_SYNC_NOTIF_MSG);
    // Its list is lost. Commands of this older layout are not counted.
    const SAaSysMbHeader item = {aaMbAgentLocal, 0, 0, EAaSysMbZone_Global, farClient, 0, 0x7261, 0};
    AaSysComMsgSendC(AASYSMB_SUBS_NOTIF_MSG, &item, offsetof(SAaSysMbHeader, rsv), server(), farClient, 0);
    usleep(longerUs);
    // Not through connectFar(), because the node list comes before the answer this time.
    toServer(AASYSMB_RESET_IND_MSG, {aaMbAgentLocal, aaMbOperReturnStored, 0, 0,
                                     u32(farNid) << 16 | AASYSMB_LOCAL_CPID, 0, AASYSMB_SYNC_NOTIF_MSG, 0});
    EXPECT_EQ("0C5E=", next().substr(0, 5));
    EXPECT_EQ(8u, payload.size()); // without the node
}

TEST_F(ServerTest, CountsTheCommandsBetweenItAndANode)
{
    connectFar();
    subscribeFar(0x7231, 0);
    publishFar(0x7231, "x", 2);
    publishFar(0x7231, "x", 1);
    EXPECT_EQ("08A1:7231 1 x|08A1:7231 2 x|08A2:7231 0 ", nextSorted(3));
    // The stored publication is from the same node, so no 08A0 with 6661 follows as in
    // CarriesBetweenNodes. The next message is already the answer to the question.
    publishFar(0x7231, "refused", 2); // its own node refuses it, too
    const SAaSysMbInfoHead question = {1, aaMbInfoStatistics, 0, 0};
    AaSysComMsgSendC(AASYSMB_INFO_REQ_MSG, &question, sizeof question, server(),
                     AaSysComSicadGet(AASYSMB_LOCAL_CPID, farNid), 0);
    EXPECT_EQ("1426", next().substr(0, 4));
    const auto answer = aaLoad<SAaSysMbInfoHead>(payload.data());
    EXPECT_EQ(std::pair(4u, 5u), std::pair(answer.sent, answer.received));
}

TEST_F(ServerTest, AnItemThatOneReceiverTakesIsDeliveredOnce)
{
    TestUser me;
    connectFar();
    // A subscriber on the far node takes it, so this node must not keep it.
    subscribeFar(0x7211, 3);
    EXPECT_EQ("08A2:7211 3 ", next());
    ASSERT_EQ(0u, publish(0x7211, me.address(), "one", 3, EAaSysMbZone_Global));
    EXPECT_EQ("08A1:7211 3 one", next());
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7211, me.address(), 2, EAaSysMbZone_Global));
    // If "one" were kept here, this subscription would get it as a second taker.
    EXPECT_EQ("nothing", next(30000));
    // Stored here and taken by a one-shot subscription there, which ends with it.
    ASSERT_EQ(0u, publish(0x7212, me.address(), "two", 3, EAaSysMbZone_Global));
    passOn(me);
    subscribeFar(0x7212, 3);
    // "two" is not for this node, where nobody has subscribed to 0x7212 yet. It goes straight to
    // farClient, and its 3 bytes are too short for a header, so next() prints it like a local
    // message.
    EXPECT_EQ("08A2:7212 3 |08CB:7212 0 |7212=two", nextSorted(3));
    ASSERT_EQ(0u, publish(0x7212, me.address(), "three", 3, EAaSysMbZone_Global));
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7212, me.address(), 0, EAaSysMbZone_Global));
    // The subscription on the far node has ended with "two", or it would have taken "three".
    EXPECT_EQ("7212=three", next());
    received({&me});
    EXPECT_EQ(1u, storage[4]); // the node list
}

TEST_F(ServerTest, APeersChannelFieldMakesNoSecondOffer)
{
    TestUser me;
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7213, me.address(), 3, EAaSysMbZone_Global));
    passOn(me);
    // A client sets aaMbChAgain itself here. The item must still be treated as a first offer and
    // reach the waiting subscriber.
    toServer(AASYSMB_PUBL_CMD_MSG,
             {aaMbAgentClient, 3, aaMbChAgain, EAaSysMbZone_Global, me.address(), 0, 0x7213, 0}, "one");
    EXPECT_EQ("7213=one", next());
}

TEST_F(ServerTest, ChecksTheItemsThatANodeSends)
{
    TestUser me;
    connectFar(AASYSMB_SYNC_NOTIF_MSG);
    subscribeFar(0x7221, 0, aaMbAgentLocal);
    publishFar(0x7222, "kept", 1, aaMbAgentLocal);
    const auto list = [](std::vector<u32> words) {
        return std::string(reinterpret_cast<const char*>(words.data()), words.size() * 4);
    };
    const auto sendList = [&](const std::string& data) {
        void* message = AaSysComMsgCreate(AASYSMB_SYNC_NOTIF_MSG, u32(data.size()), server());
        memcpy(AaSysComMsgGetPayload(message), data.data(), data.size());
        AaSysComMsgSendS(&message, farClient);
    };
    // Reads what the server knows of the far node. Its record is the second one, at offset 32 + 40
    // = 72 of 112 bytes. The result of next() is not needed, only the payload that it stores.
    const auto nodeInfo = [&] {
        const u32 request[] = {7, aaMbInfoNodes, 0, 0};
        AaSysComMsgSendC(AASYSMB_INFO_REQ_MSG, request, sizeof request, server(), me.address(), 0);
        next();
        SAaSysMbNodesHead head;
        SAaSysMbNodeInfo info = {};
        memcpy(&head, payload.data(), sizeof head);
        EXPECT_EQ(7u, head.info.seqId);
        EXPECT_EQ(2u, head.nodes);
        EXPECT_EQ(sizeof head + 2 * sizeof info, payload.size());
        memcpy(&info, payload.data() + sizeof head + sizeof info, sizeof info);
        EXPECT_EQ(farNid, info.nodeId);
        return info;
    };
    // In 32 bits the two counts add up to 0, which would fit this list without entries. A check of
    // the sum alone would let it pass.
    sendList(list({farNid, 2, 0, 0x80000000, 0x80000000, 0})); // impossible counts
    sendList("short");
    // Only bit 0 is set: the node sends lists, but neither of these two was accepted as one.
    EXPECT_EQ(1, nodeInfo().flags);
    // Two commands sent, one subscription and one publication, then their trace ids in that order.
    sendList(list({farNid, 2, 0, 1, 1, 0, AaSysMbMakeTraceId(0x7221, farClient),
                   AaSysMbMakeTraceId(0x7222, farClient)}));
    const SAaSysMbNodeInfo info = nodeInfo();
    // 1 + 2 + 4: the node sends a list, it was checked, and nothing was missing.
    EXPECT_EQ(7, info.flags);
    EXPECT_EQ(1, info.bufferedSubsBeforeCheck);
    EXPECT_EQ(1, info.bufferedPubsBeforeCheck);
    EXPECT_EQ(2, info.reportedSent);
    connectFar(AASYSMB_SYNC_NOTIF_MSG); // the node has restarted, even if this soon
    // The subscription from before the restart must not be counted for the new connection.
    EXPECT_EQ(0, nodeInfo().bufferedSubsBeforeCheck);
}

TEST_F(ServerTest, AnswersPeersThatBuildTheirCommands)
{
    TestUser me;
    const auto send = [&](u32 sicad, u32 mode) {
        toServer(AASYSMB_PUBL_CMD_MSG, {aaMbAgentRaw, mode, 0, EAaSysMbZone_Global, sicad, 0, 0x7231, 0},
                 "data");
    };
    send(me.address(), 0); // confirmed by the local broker
    EXPECT_EQ("0BA7=", next().substr(0, 5));
    // The result is at offset 28 of the answer: 0 for an accepted command, 6 for mode 9 below.
    EXPECT_EQ(0u, aaLoad<u32>(payload.data() + 28));
    send(me.address(), 9);
    EXPECT_EQ("0BA7=", next().substr(0, 5));
    EXPECT_EQ(6u, aaLoad<u32>(payload.data() + 28));
    send(0x22220001, 0); // can't be answered, but is counted
    const u32 request[] = {9, aaMbInfoStatistics, 0, 0};
    AaSysComMsgSendC(AASYSMB_INFO_REQ_MSG, request, sizeof request, server(), me.address(), 0);
    next();
    // 16 bytes of head and 324 bytes of counters.
    ASSERT_EQ(340u, payload.size());
    SAaSysMbServerStats stats;
    memcpy(&stats, payload.data() + 16, sizeof stats);
    EXPECT_EQ(3u, stats.apiMessages);
    // Mode 9 and the sender on the unknown node 0x2222. Only the second one also counts as an
    // invalid node.
    EXPECT_EQ(2u, stats.apiErrors);
    EXPECT_EQ(1u, stats.invalidNodes);
    EXPECT_EQ(0x22220001u, stats.lastInvalidNode.sender);
}

// Runs as a process of its own and reports through its exit code whether the first letters of its
// messages were "kac". The "k" is from "kept", which the parent has stored before. The "a" arrives
// through the first subscription and the "c" through the second.
AA_CHILD(globalSubscriber)
{
    AaSysTimeBlockSignals();
    SysComNode::attach();
    AaSysMbInitEe();
    AaConfigTagSetU16("qox.service.aasyscom.ownnid", testNid);
    AaSysComEuUserRegister(0x690);
    AaSysMbSubscribe(0x7241, AaSysComSicadGet(0x690, testNid), 0, EAaSysMbZone_Global);
    const auto publish = [](char letter) {
        void* publication =
            AaSysMbPrepare(1, 0x7241, AaSysComSicadGet(0x690, testNid), 0, EAaSysMbZone_Global);
        memcpy(publication, &letter, 1);
        AaSysMbPublish(&publication);
    };
    const auto unsubscribe = [] {
        AaSysMbUnsubscribe(0x7241, AaSysComSicadGet(0x690, testNid), EAaSysMbZone_Global);
    };
    publish('a');
    unsubscribe();
    // No subscription of this client exists at this moment, so "b" must not turn up among the
    // letters.
    publish('b');
    // EAaSysMbSubsMode_NewOnly keeps "kept" from arriving a second time.
    AaSysMbSubscribe(0x7241, AaSysComSicadGet(0x690, testNid), EAaSysMbSubsMode_NewOnly, EAaSysMbZone_Global);
    publish('c');
    std::string letters;
    // Ends after three letters, or when nothing arrives for 3 s. The letters are then too few and
    // the exit code is 1.
    while (const AaMessage message = letters.size() < 3 ? AaMessage::receive(3000000) : AaMessage())
        letters += message.as<char>();
    _exit(letters == "kac" ? 0 : 1); // without unsubscribing
}

TEST_F(ServerTest, ARestartedSubscriberStartsAnew)
{
    TestUser me;
    ASSERT_EQ(0u, publish(0x7241, me.address(), "kept", 1, EAaSysMbZone_Global));
    // Each round uses the same address, whose subscription the previous process has left behind.
    // It must count as a new subscriber, or "kept" would not arrive and the "k" would be missing.
    for (int i = 0; i < 3; ++i) {
        TestProcess subscriber("globalSubscriber");
        EXPECT_EQ(0, subscriber.wait());
    }
}

TEST(NodeList, ShowsEachStateOnce)
{
    AaMbServerNodes nodes;
    const auto add = [&](TAaSysComNid id) {
        nodes.emplace_back(SAaSysMbServerNode{.id = id, .eventId = 0, .connectTicks = 0});
    };
    using Ids = std::vector<TAaSysComNid>;
    AaMbNodeList list;
    add(1);
    add(2);
    list.toggle(1, AaMbNodeList::Up);
    list.toggle(2, AaMbNodeList::Up);
    EXPECT_EQ((Ids{1, 2}), list.current(nodes));
    EXPECT_EQ((Ids{1, 2}), list.advance());
    // Node 1 restarts, node 3 comes and goes.
    list.toggle(1, AaMbNodeList::Down);
    list.toggle(1, AaMbNodeList::Up);
    list.toggle(3, AaMbNodeList::Up);
    list.toggle(3, AaMbNodeList::Down);
    // The vector holds 1 and 2 all the time, so the list works out earlier states from the waiting
    // changes. The first state shows 1 gone and 3 present, the second 1 back and 3 gone. Taken
    // together the changes would cancel out, and nobody would see the restart.
    EXPECT_EQ((Ids{2, 3}), list.current(nodes));
    // advance() returns the nodes that were new in the state just shown: 3 here, 1 in the next
    // step.
    EXPECT_EQ((Ids{3}), list.advance());
    EXPECT_TRUE(list.isWaiting());
    EXPECT_EQ((Ids{1, 2}), list.current(nodes));
    EXPECT_EQ((Ids{1}), list.advance());
    EXPECT_FALSE(list.isWaiting());
}
