#include "AaFormat.h"
#include "AaRTOSApi.h"
#include "AaSysComInternal.h"
#include "AaSysMbCommand.h"
#include "AaSysMbInfo.h"
#include "AaWire.h"
#include "BrokerNode.h"
#include "Local/SentOn.h"
#include "Local/ServerWatch.h"
#include "Subscribers.h"

namespace {

// Plays the broker server.
class ScriptedServer {
public:
    explicit ScriptedServer(TAaSysComNid node = testNid) : node_(node)
    {
        EXPECT_EQ(AASYSMB_SERVER_CPID, AaSysComEuUserRegister(AASYSMB_SERVER_CPID));
    }
    ~ScriptedServer() { AaSysComUserDeregister(AASYSMB_SERVER_CPID); }

    // With a node other than testNid, the broker sees commands that come from that node, because
    // send() uses this address as the sender.
    TAaSysComSicad address() const { return AaSysComSicadGet(AASYSMB_SERVER_CPID, node_); }

    // Receives the next command as "id:msgId of its header".
    std::string next(u32 timeoutUs = 3000000)
    {
        // The queue belongs to the thread, so messages for a TestUser made in the same thread also
        // come out here. On a timeout, payload and header keep the values of the previous message.
        void* message = AaSysComMsgReceive(timeoutUs);
        if (!message)
            return "nothing";
        payload.assign(static_cast<const char*>(AaSysComMsgGetPayload(message)),
                       AaSysComMsgGetPayloadSize(message));
        char text[32];
        header = {};
        // A message shorter than a header leaves the remaining fields zero, so a three-byte
        // publication reads as msgId 0000.
        memcpy(&header, payload.data(), std::min(payload.size(), sizeof header));
        const TAaSysComMsgId id = AaSysComMsgGetId(message);
        // The synchronisation message begins with an SAaSysMbSyncList and not with a header, so
        // its bytes must not be read as a msgId.
        snprintf(text, sizeof text, "%04X:%04X", id, id == AASYSMB_SYNC_NOTIF_MSG ? 0 : header.msgId);
        AaSysComMsgDestroy(&message);
        return text;
    }
    void send(TAaSysComMsgId id, const SAaSysMbHeader& header, const std::string& data = "") const
    {
        // Only a forwarded publication has four more bytes after its data. They count in the
        // message size, but not in header.size.
        const bool carries = id == AASYSMB_FWD_CMD_MSG;
        void* message =
            AaSysComMsgCreateInitialized(id, u32(sizeof header + data.size() + (carries ? 4 : 0)),
                                         AaSysComSicadGet(AASYSMB_LOCAL_CPID, AASYSCOM_NODE_LOCAL));
        auto* payload = static_cast<char*>(AaSysComMsgGetPayload(message));
        memcpy(payload, &header, sizeof header);
        memcpy(payload + sizeof header, data.data(), data.size());
        AaSysComMsgSendS(&message, address());
    }

    std::string payload;
    SAaSysMbHeader header{};

private:
    const TAaSysComNid node_;
};

} // namespace

// Follows one connection through its whole life: items made offline, handover, commands in both
// directions, and the return to working alone.
TEST_F(BrokerTest, ConnectsAndSendsItsGlobalItemsToTheServer)
{
    ScriptedServer server;
    TestUser me;
    const u32 client = me.address();
    const TAaSysComSicad foreign = AaSysComSicadGet(0x777, 0x1012);
    // Items made without a server. The local ones are never handed over.
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7011, client, 0, EAaSysMbZone_Global));
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7012, client, 0, EAaSysMbZone_Local));
    ASSERT_EQ(0u, publish(0x7013, client, "global", 1, EAaSysMbZone_Global));
    ASSERT_EQ(0u, publish(0x7014, client, "local", 1, EAaSysMbZone_Local));
    received({&me});

    ASSERT_EQ(0, AaConfigTagSetU16("qox.service.aasyscom.masternid", testNid));
    ASSERT_EQ("08D5:1391", server.next());
    EXPECT_EQ(AaSysComSicadGet(AASYSMB_LOCAL_CPID, testNid), server.header.sicad);
    EXPECT_EQ(0u, aaMbIsServerOnline(localSysMbInfo));
    SAaSysMbHeader acknowledgement = {};
    acknowledgement.msgId = aaSwap(AASYSMB_SYNC_NOTIF_MSG); // the server has the other byte order
    constexpr u32 serverClock = 50'000'000;
    acknowledgement.ch = aaSwap(serverClock);
    // The content is right but the sender is a client, so the broker must stay offline. The same
    // content is then accepted from the server's address.
    AaSysComMsgSendC(AASYSMB_RESET_ACK_MSG, &acknowledgement, sizeof acknowledgement, broker(), client, 0);
    received({&me});
    EXPECT_EQ(0u, aaMbIsServerOnline(localSysMbInfo)) << "that was not the server";
    server.send(AASYSMB_RESET_ACK_MSG, acknowledgement);
    ASSERT_EQ("08A6:7013", server.next());
    // The data starts at byte 28 of the payload and has the length given in the header, here 6
    // bytes for "global".
    EXPECT_EQ("global", server.payload.substr(28, server.header.size));
    // The broker has to swap the acknowledged clock and count on from it: ch must lie between
    // 49,940,000 and 50,060,000.
    EXPECT_NEAR(serverClock, server.header.ch, 60'000);
    ASSERT_EQ("08A4:7011", server.next()); // comes second, so that it brings no replaced publication
    ASSERT_EQ("1391:0000", server.next());
    SAaSysMbSyncList list;
    // Two trace ids of four bytes follow the list: one for the subscription 0x7011, then one for
    // the publication 0x7013. The local items 0x7012 and 0x7014 are in neither count.
    ASSERT_EQ(sizeof list + 8, server.payload.size());
    memcpy(&list, server.payload.data(), sizeof list);
    EXPECT_EQ(testNid, list.nodeId);
    EXPECT_EQ(2u, list.sent);
    EXPECT_EQ(0u, list.notSent);
    EXPECT_EQ(1u, list.tracedSubs);
    EXPECT_EQ(1u, list.tracedPubs);
    EXPECT_EQ(AaSysMbMakeTraceId(0x7011, client), aaLoad<u32>(server.payload.data() + 24));
    ASSERT_TRUE(waitFor([] { return aaMbIsServerOnline(localSysMbInfo) == 1; }));
    u32 online = 0;
    EXPECT_TRUE(waitFor(
        [&] { return AaConfigTagGetU32("sys.mw.broker.server.online", &online) == 0 && online == 1; }));
    // A second handover would show up as the next message, where the unsubscription 08CB:7011 is
    // expected.
    server.send(AASYSMB_RESET_ACK_MSG, acknowledgement); // answers a repeated indication
    received({&me});

    // Clients' commands now reach the server, even those that were already on their way to the local broker.
    ASSERT_EQ(0u, AaSysMbUnsubscribe(0x7011, client, EAaSysMbZone_Global));
    EXPECT_EQ("08CB:7011", server.next());
    // This goes straight to the local broker although a server is online, and the broker must pass
    // it on.
    server.send(AASYSMB_SUBS_CMD_MSG, {aaMbAgentClient, 0, 0, EAaSysMbZone_Global, client, 0, 0x7015, 0});
    EXPECT_EQ("08A5:7015", server.next());

    // Commands of the server.
    server.send(AASYSMB_SND_CMD_MSG, {aaMbAgentServer, 0, 0, EAaSysMbZone_Global, client, 0, 0x7015, 0});
    server.send(AASYSMB_FWD_CMD_MSG, {aaMbAgentServer, 1, 0, EAaSysMbZone_Global, foreign, 3, 0x7015, 0},
                "far");
    server.send(AASYSMB_FWD_CMD_MSG, {aaMbAgentServer, 1, 0, EAaSysMbZone_Global, foreign, 3, 0x7012, 0},
                "far");
    // The client has 0x7012 only in the local zone. The "far" from node 0x1012 therefore does not
    // reach it, but this publication does, as its publisher is on this node.
    server.send(AASYSMB_FWD_CMD_MSG,
                {aaMbAgentServer, 1, 0, EAaSysMbZone_Global, client, 4, 0x7012, aaMbRawMark | aaMbReplyMark},
                "near");
    EXPECT_EQ("0<?:far 0<0:near 0<?:",
              received({&me}).substr(0, 21)); // the last one is the answer to the publisher
    // The three are 0x7013, 0x7014 and the "near" of 0x7012. Both "far" publications came with the
    // same mode, but their publisher is on another node.
    EXPECT_EQ(3u, storage[4]);                // only this node's publications are kept

    // A local publication has used up this one-shot subscription.
    server.send(AASYSMB_SND_CMD_MSG, {aaMbAgentServer, 3, 0, EAaSysMbZone_Global, client, 0, 0x7014, 0});
    // The notice to the server and the publication for the client may come in either order.
    // Sorting puts "08A0" before "7014".
    std::string got[2] = {server.next(), server.next()};
    std::sort(got, got + 2);
    EXPECT_EQ("08A0:7014", got[0]);
    EXPECT_EQ("7014:", got[1].substr(0, 5));

    // The master is gone: the node works alone again.
    ASSERT_EQ(0, AaConfigTagSetU16("qox.service.aasyscom.masternid", 0));
    ASSERT_TRUE(waitFor([] { return aaMbIsServerOnline(localSysMbInfo) == 0; }));
    ASSERT_EQ(0u, AaSysMbSubscribe(AASYSMB_GLOBAL_NODE_LIST_MSG, client, 0, EAaSysMbZone_Local));
    ASSERT_NE("nothing", server.next());
    // The node list is a count followed by the node ids, so a node that is alone gets 1 and its
    // own id.
    const u32 nodes[] = {1, testNid};
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(nodes), sizeof nodes), server.payload);
}

TEST_F(BrokerTest, AServerThatAnswersLateIsNotTakenForSilent)
{
    TestUser server, me;
    AaMbServerWatch watch;
    watch.start(false, false);
    for (u32 i = 0; i < 20; ++i) {
        watch.ask(server.address(), me.address());
        // Questions are numbered from 1. In round 5 the watch has just asked number 6 and gets the
        // answer to number 5, so one question is open at every check.
        const u32 answer[] = {i, aaMbInfoStatistics, 0, 0, 1000000 * (i + 1), 0}; // for the previous question
        void* message = AaSysComMsgCreate(AASYSMB_INFO_RESP_MSG, sizeof answer, me.address());
        memcpy(AaSysComMsgGetPayload(message), answer, sizeof answer);
        EXPECT_TRUE(watch.isSameServer(message));
        AaSysComMsgDestroy(&message);
        ASSERT_FALSE(watch.isSilentForLong()) << i;
    }
    // Twenty more questions without any answer must turn the result round, which shows that the
    // late answers alone had prevented it.
    for (u32 i = 0; i < 20; ++i)
        watch.ask(server.address(), me.address());
    EXPECT_TRUE(watch.isSilentForLong());
    watch.stopListening();
}

TEST_F(BrokerTest, AServerThatHasForgottenThisNodeIsNoticedWithItsFirstAnswer)
{
    TestUser server, me;
    AaMbServerWatch watch;
    // The second argument is true here and false in the test above. With it, even a correctly
    // numbered first answer must be refused as coming from a server that does not know this node.
    watch.start(false, true);
    watch.ask(server.address(), me.address());
    const u32 answer[] = {1, aaMbInfoStatistics, 0, 0, 1000000, 0};
    const AaMessage message = AaMessage::create(AASYSMB_INFO_RESP_MSG, sizeof answer, me.address());
    memcpy(message.payload(), answer, sizeof answer);
    EXPECT_FALSE(watch.isSameServer(message.get()));
}

// Commands stay in the list until an answer covers them. An answer takes out its own command and
// all older ones, since those were sent earlier and can get no later answer.
TEST_F(BrokerTest, AnAnswerShowsWhatWasLostBeforeIt)
{
    AaMbSentOn sent;
    const auto command = [](TAaSysComMsgId id, u32 mode, TAaSysComMsgId msgId, const char* text = "") {
        return AaMbCommand{
            nullptr,
            id,
            {aaMbAgentClient, mode, 0, EAaSysMbZone_Global, 0x10110700, u16(strlen(text)), msgId, 0},
            text};
    };
    const auto text = [](const AaMbSentOn::Items& items) {
        std::string all;
        for (const AaMbSentOn::Item& item : items)
            all += aaFormat("%04X:%04X%s ", item.id, item.header.msgId,
                            std::string(item.data.begin(), item.data.end()).c_str());
        return all;
    };
    for (const AaMbCommand& next :
         {command(AASYSMB_SUBS_CMD_MSG, 0, 0x7061), command(AASYSMB_PUBL_CMD_MSG, 1, 0x7062, "older"),
          command(AASYSMB_PUBL_CMD_MSG, 1, 0x7062, "newer"), command(AASYSMB_PUBL_CMD_MSG, 2, 0x7063, "no"),
          command(AASYSMB_UNSUBS_CMD_MSG, 0, 0x7061)})
        sent.add(next, next.header.sicad);
    // The search must go past "older", which has the same id, mode and length as "newer". All
    // three commands up to the match come out, and 0x7063 and the unsubscription stay.
    EXPECT_EQ("08A5:7061 08A6:7062older 08A6:7062newer ",
              text(sent.takeUpTo(command(AASYSMB_FWD_CMD_MSG, 1, 0x7062, "newer"))));
    // The matching command is gone, so the same answer again takes nothing, not even the commands
    // still waiting.
    EXPECT_EQ("", text(sent.takeUpTo(command(AASYSMB_FWD_CMD_MSG, 1, 0x7062, "newer"))));
    EXPECT_EQ("08A6:7063no ", text(sent.takeUpTo(command(AASYSMB_DEL_CMD_MSG, aaMbOperRefused, 0x7063))));
    // No answer has covered the unsubscription, so it comes out by its age. After that the byte
    // count must be back at zero.
    EXPECT_EQ("08CB:7061 ", text(sent.takeBefore(aaNow())));
    EXPECT_EQ(0u, sent.bytes());
}

TEST_F(BrokerTest, RepeatsItsRequestUntilAServerAnswers)
{
    ScriptedServer server;
    ASSERT_EQ(0, AaConfigTagSetU32("qox.service.aasysmb.connecttime", 150000));
    ASSERT_EQ(0, AaConfigTagSetU16("qox.service.aasyscom.masternid", testNid));
    EXPECT_EQ("08D5:1391", server.next());
    // Nothing was acknowledged, so the second request can only come from the broker's own timeout.
    EXPECT_EQ("08D5:1391", server.next(10000000)); // long after the timeout
    AaConfigTagSetU16("qox.service.aasyscom.masternid", 0);
}

TEST_F(BrokerTest, NoticesThatItsMasterIsGoneAlsoAfterItHasGivenAPublicationToAnotherNode)
{
    constexpr TAaSysComNid master = 0x1012;
    ScriptedServer server(master); // and the link to its node
    AaSysComLinkRegister(AASYSMB_SERVER_CPID, AASYSMB_SERVER_CPID, 0, 0, aaSysComMaxPayload);
    // Routes everything for node 0x1012 to the server's CPID, so that messages to any address on
    // that node end up in the queue that next() reads.
    const u32 hop = AaSysComHopRegister(AaSysComSicadGet(0xFFFF, master), 1, AASYSMB_SERVER_CPID);
    TestUser me;
    ASSERT_EQ(0u, publish(0x7081, me.address(), "job", EAaSysMbPublMode_KeptUntilTaken, EAaSysMbZone_Global));
    ASSERT_EQ(0, AaConfigTagSetU16("qox.service.aasyscom.masternid", master));
    ASSERT_EQ("08D5:1391", server.next());
    server.send(AASYSMB_RESET_ACK_MSG, {});
    ASSERT_EQ("08A6:7081", server.next());
    for (u32 i = 0; i < 3; ++i) // without an answer, the broker then listens for errors of the link
        ASSERT_EQ("1425:0000", server.next());
    // The subscriber is on the master's node, so the hop brings the publication back here. Its
    // payload is only "job", hence the msgId 0000.
    server.send(AASYSMB_SND_CMD_MSG, {aaMbAgentServer, aaMbOperSendStored, 0, EAaSysMbZone_Global,
                                      AaSysComSicadGet(0x777, master), 0, 0x7081, 0});
    ASSERT_EQ("7081:0000", server.next());
    // Imitates a question of the broker that the link could not deliver. The sender is set to the
    // local broker because the error has to get back to it.
    void* question = AaSysComMsgCreate(AASYSMB_INFO_REQ_MSG, 0, server.address());
    AaSysComMsgSetSender(question, AaSysComSicadGet(AASYSMB_LOCAL_CPID, testNid));
    AaSysComReportCommError(AASYSMB_SERVER_CPID, EHOSTUNREACH, &question);
    EXPECT_EQ("08D5:1391", server.next()); // it looks for a new server
    AaConfigTagSetU16("qox.service.aasyscom.masternid", 0);
    AaSysComHopDeregister(hop);
    AaSysComLinkDeregister(AASYSMB_SERVER_CPID);
}

// Subscribes, prints its address, waits up to 30 seconds for a message and then publishes "got".
// Its exit code is 0 only if the broker was online and the publication was accepted.
AA_CHILD(brokerClient)
{
    AaSysTimeBlockSignals();
    SysComNode::attach();
    AaSysMbInitEe();
    u32 online = 0;
    AaConfigTagGetU32("sys.mw.broker.local.online", &online);
    AaConfigTagSetU16("qox.service.aasyscom.ownnid", testNid);
    TestUser me;
    AaSysMbSubscribe(0x7031, me.address(), 0,
                     EAaSysMbZone_Local); // ends with the process, which does not unsubscribe
    printf("%u\n", me.address());
    // Output to a pipe is buffered, and a parent may wait for this line while the child is still
    // running.
    fflush(stdout);
    void* message = AaSysComMsgReceive(30000000);
    if (!message || !online)
        return 1;
    void* publication = AaSysMbPrepare(3, 0x7032, me.address(), 0, EAaSysMbZone_Local);
    memcpy(publication, "got", 3);
    return int(AaSysMbPublish(&publication));
}

TEST_F(BrokerTest, ServesOtherProcesses)
{
    TestUser me;
    // Kept by the broker, so the child gets it as soon as it subscribes, however late it starts.
    ASSERT_EQ(0u, publish(0x7031, me.address(), "x", 1));
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7032, me.address(), 0, EAaSysMbZone_Local));
    TestProcess client("brokerClient");
    EXPECT_EQ(0, client.wait());
    EXPECT_EQ("0<?:got", received({&me}));
    // One is the subscription of this process to 0x7032, the other that of the ended child to
    // 0x7031. The next publication of 0x7031 finds the child gone and must leave only the first.
    EXPECT_EQ(2u, storage[5]);
    ASSERT_EQ(0u, publish(0x7031, me.address(), "x", 0));
    received({&me});
    EXPECT_EQ(1u, storage[5]);
}

// The broker may read a subscription long after it was sent.
TEST_F(BrokerTest, LateSubscriptionsOfEndedProcessesDoNotReachTheNextOwnerOfTheirAddress)
{
    TestUser me;
    TestProcess victim("brokerClient");
    // The child prints its address after subscribing, so reading the line also makes sure that it
    // got that far before it is killed.
    const TAaSysComSicad address = TAaSysComSicad(std::stoul(victim.readLine()));
    victim.kill(SIGKILL);
    victim.wait();
    AaRtos::rtos_cleanup_zombie_eus(1); // its address is still taken
    const auto subscribeLate = [&](TAaSysComMsgId id) {
        const SAaSysMbHeader header = {aaMbAgentClient, 0, 0, EAaSysMbZone_Local, address, 0, id, 0};
        // The dead process is given as the sender, as if its command had waited in the broker's
        // queue.
        AaSysComMsgSendC(AASYSMB_SUBS_CMD_MSG, &header, sizeof header, broker(), address, 0);
    };
    received({&me});
    const u32 before = storage[5];
    subscribeLate(0x7042);
    received({&me});
    // The count may fall, because the victim's own subscription to 0x7031 can be removed
    // meanwhile, but it must not rise.
    EXPECT_GE(before, storage[5]);

    aaSysComFreeDeadCpids(); // or the node's own cleanup, whichever runs first
    // Takes the same CPID, so from here on the address in the late command belongs to a living
    // process.
    const TestUser heir(AaSysComSicadGetCpid(address));
    subscribeLate(0x7043);
    ASSERT_EQ(0u, publish(0x7043, me.address(), "kept", 1));
    received({&me, &heir});
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7043, heir.address(), 0, EAaSysMbZone_Local));
    // Had the late subscription counted for the heir, "kept" would have arrived in the previous
    // received() call, and this subscription would be a mere repetition that brings nothing.
    EXPECT_EQ("1<0:kept", received({&me, &heir}));
}

TEST_F(BrokerTest, TheFirstSubscriptionInAZoneLeavesThoseInTheOther)
{
    TestUser me;
    const TAaSysComCpid cpid = AaSysComSicadGetCpid(me.address());
    // Round 0 subscribes in the local zone and then in the global one, round 1 the other way
    // round. Index i + 1 stays within the three entries.
    const u32 zones[] = {EAaSysMbZone_Local, EAaSysMbZone_Global, EAaSysMbZone_Local};
    for (u32 i = 0; i < 2; ++i) {
        ASSERT_EQ(0u, AaSysMbSubscribe(0x7051, me.address(), 0, zones[i]));
        // Makes the next subscription in the second zone look like the first of a new owner of the
        // address. Clearing up after the former owner must not touch 0x7051 in the first zone.
        aaMbExchangeSubscriber(zones[i + 1], cpid, {1}); // another process had the address
        ASSERT_EQ(0u, AaSysMbSubscribe(0x7052, me.address(), 0, zones[i + 1]));
        ASSERT_EQ(0u, publish(0x7051, me.address(), "still", 0, zones[i]));
        EXPECT_EQ("0<0:still", received({&me}));
        ASSERT_EQ(0u, AaSysMbFlush(me.address(), EAaSysMbFlushMode_Subscriptions, EAaSysMbZone_Any));
    }
}

TEST_F(BrokerTest, AFlushLeavesWhatItsClientMakesNext)
{
    ScriptedServer server;
    TestUser me;
    ASSERT_EQ(0, AaConfigTagSetU16("qox.service.aasyscom.masternid", testNid));
    ASSERT_EQ("08D5:1391", server.next());
    server.send(AASYSMB_RESET_ACK_MSG, {});
    ASSERT_TRUE(waitFor([] { return aaMbIsServerOnline(localSysMbInfo) == 1; }));
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7061, me.address(), 0, EAaSysMbZone_Local));
    ASSERT_EQ(0u, AaSysMbFlush(me.address(), EAaSysMbFlushMode_Subscriptions, EAaSysMbZone_Any));
    ASSERT_EQ(0u, AaSysMbSubscribe(0x7062, me.address(), 0, EAaSysMbZone_Local));
    ASSERT_EQ("084E:0000", server.next());
    server.header.agent = aaMbAgentServer;
    // The server sends the flush back after the client has already subscribed to 0x7062. The
    // broker must not apply it to that newer subscription.
    server.send(AASYSMB_FLUSH_CMD_MSG, server.header);
    for (const TAaSysComMsgId id : {0x7061, 0x7062})
        ASSERT_EQ(0u, publish(id, me.address(), "next", 0));
    // Both ids were published but only one message arrives: 0x7061 was flushed and 0x7062 is still
    // subscribed.
    EXPECT_EQ("0<0:next", received({&me}));
}

AA_CHILD(globalPublisher)
{
    AaSysTimeBlockSignals();
    SysComNode::attach();
    AaSysMbInitEe();
    AaConfigTagSetU16("qox.service.aasyscom.ownnid", testNid);
    TestUser me;
    // Publishes 5000 bytes at a time without a pause for one second. The first failure ends the
    // process with 1, so an exit code of 0 means that each publication was accepted.
    for (const u64 end = aaNow() + aaSecond; aaNow() < end;) {
        void* publication = AaSysMbPrepare(5000, 0x7041, me.address(), 0, EAaSysMbZone_Global);
        if (!publication || AaSysMbPublish(&publication))
            return 1;
    }
    return 0;
}

TEST_F(BrokerTest, PublishersWaitForASlowServerOnTheirNode)
{
    ScriptedServer server;
    ASSERT_EQ(0, AaConfigTagSetU16("qox.service.aasyscom.masternid", testNid));
    ASSERT_EQ("08D5:1391", server.next());
    server.send(AASYSMB_RESET_ACK_MSG, {});
    ASSERT_TRUE(waitFor([] { return aaMbIsServerOnline(localSysMbInfo) == 1; }));
    EXPECT_EQ(0, TestProcess("globalPublisher").wait());
    // The server has read nothing since the connection, so the pool stays below this limit only if
    // the publishers were slowed down.
    EXPECT_LT(AaSysComGetIpcMessagePoolUsage(), 70u);
}

TEST_F(BrokerTest, ASlowServerOnThisNodeGetsAllThatItAsksFor)
{
    TestUser me;
    // Made before the connection, so the server gets it in the handover and can then ask for it
    // again and again.
    ASSERT_EQ(0u, publish(0x7042, me.address(), std::string(20000, 'x'), EAaSysMbPublMode_KeptPerId,
                          EAaSysMbZone_Global));
    awaitBroker(me);
    ScriptedServer server;
    ASSERT_EQ(0, AaConfigTagSetU16("qox.service.aasyscom.masternid", testNid));
    ASSERT_EQ("08D5:1391", server.next());
    server.send(AASYSMB_RESET_ACK_MSG, {});
    ASSERT_EQ("08A6:7042", server.next());
    constexpr u32 count = 2000; // several times the pool
    // Each request calls for the 20,000 bytes again, about 40 million bytes in all, while nobody
    // reads the answers yet.
    for (u32 i = 0; i < count; ++i)
        server.send(AASYSMB_SND_CMD_MSG, {aaMbAgentServer, aaMbOperReturnStored, 0, EAaSysMbZone_Global,
                                          AaSysComSicadGet(0x700, 0x2011), 0, 0x7042, 0});
    // Gives the broker time to run into the full queue before the first answer is read. Each of
    // the 2000 must still arrive.
    usleep(100000);
    for (u32 i = 0; i < count; ++i)
        ASSERT_EQ("08A1:7042", server.next()) << i;
}
