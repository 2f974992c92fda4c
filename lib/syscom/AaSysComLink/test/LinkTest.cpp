#include "AaSysComLinkInternal.h"
#include "AaClock.h"
#include "AaMessage.h"
#include "AaSysComPacing.h"
#include "AaSysComPoolRoom.h"
#include "Sockets/SysComSocket.h"
#include "Threads/SocketReceiver.h"
#include "AaSysTime.h"
#include "ForeignPeer.h"
#include "SysComNode.h"
#include <csignal>
#include <filesystem>
#include <sys/resource.h>
#include <thread>

namespace {

constexpr u16 otherNid = 0x1201;
constexpr u16 foreignNid = 0x1301;

// Sends payloads of all sizes to a node's echo service. Returns true if all came back unchanged.
bool ping(u16 nid, u32 count)
{
    const u32 self = aaSysComAddress(AaSysComEuUserRegister(0), AaSysComGetOwnNid());
    std::vector<u8> noise(aaSysComMaxPayload + 1);
    for (size_t i = 0; i < noise.size(); ++i)
        noise[i] = u8(i * i >> 3);
    for (u32 i = 0; i < count; ++i) {
        const u32 size = i % 16 ? i % 500 : i == 0 ? aaSysComMaxPayload : i * 7919 % aaSysComMaxPayload;
        void* m = AaSysComMsgCreate(0x0976, size, aaSysComAddress(AASYSCOM_CONTROL_ECHO_CPID, nid));
        std::copy_n(noise.begin() + (i & 1), size, aaMsg::payload(m));
        AaSysComMsgSendS(&m, self);
        void* back = AaSysComMsgReceive(5000000);
        const bool isSame =
            back && aaMsg::sender(back) == aaSysComAddress(AASYSCOM_CONTROL_ECHO_CPID, nid) &&
            aaMsg::payloadSize(back) == size &&
            std::equal(noise.begin() + (i & 1), noise.begin() + (i & 1) + size, aaMsg::payload(back));
        AaSysComMsgDestroy(&back);
        if (!isSame)
            return false;
    }
    return true;
}

class LinkTest : public SysComTest {
protected:
    static void SetUpTestSuite() { SysComNode::get(); }
    // Fragments the pool, as if one of two slow readers has caught up: much is free, but in small pieces.
    std::vector<AaMessage> scatterPool() const
    {
        std::vector<AaMessage> held;
        while (aaSysComPoolHasRoom())
            held.push_back(AaMessage::create(0x2003, 900, self_));
        for (size_t i = 0; i < held.size(); ++i)
            if (i % 16 != 0)
                held[i].reset();
        return held;
    }
    u32 self_ = address();
};

} // namespace

AA_CHILD(otherNode)
{
    SysComNode::startOther(otherNid);
    puts("up");
    puts(ping(testNid, 3000) ? "good" : "bad");
    pause(); // the parent may still use it
    return 0;
}

TEST_F(LinkTest, TwoNodesPingEachOther)
{
    TestProcess other("otherNode");
    ASSERT_EQ(other.readLine(), "up");
    EXPECT_TRUE(ping(otherNid, 3000));
    EXPECT_EQ(other.readLine(), "good");
}

TEST_F(LinkTest, AKilledNodeIsReachedAgainAfterItsRestart)
{
    for (int life = 0; life < 2; ++life) {
        TestProcess other("otherNode");
        ASSERT_EQ(other.readLine(), "up");
        EXPECT_TRUE(ping(otherNid, 10));
        other.kill(SIGKILL);
        other.wait();
        AaSysComMsgSendC32(0x2003, nullptr, 0, aaSysComAddress(0x610, otherNid), self_);
        EXPECT_EQ(lastDrop().minor, EHOSTUNREACH);
    }
}

TEST_F(LinkTest, PeersExchangePlainMessages)
{
    const ForeignPeer peer("1301.fffe");
    ASSERT_TRUE(peer.isBound());
    const std::vector<u8> expected = {
        0,         0,    0x20, 0x03, 0x13, 0x01, 0x07, 0x00, 0x10, 0x11, u8(self_ >> 8),
        u8(self_), 0x00, 0x14, 0,    0,    'A',  'B',  'C',  'D'};
    for (const bool inEuContext : {false, true}) { // sent by the link's EU, or by the sending thread itself
        AaSysComLinkSendigInEuContext(inEuContext);
        AaSysComMsgSendC(0x2003, "ABCD", 4, aaSysComAddress(0x700, foreignNid), self_, 0);
        EXPECT_EQ(peer.receive(), expected);
    }

    for (const size_t size : {0, 5, 8176, 8177, 65392}) { // around the size up to which messages are copied
        const std::vector<u8> sent =
            ForeignPeer::message(0x2004, self_, 0x13010700, std::vector<u8>(size, 0x5A));
        ASSERT_TRUE(peer.send("1011.fffe", sent));
        void* m = AaSysComMsgReceive(5000000);
        ASSERT_NE(m, nullptr) << size;
        EXPECT_TRUE(std::equal(sent.begin(), sent.end(), static_cast<u8*>(AaSysComMsgGetBulkMsg(m)),
                               static_cast<u8*>(AaSysComMsgGetBulkMsg(m)) + AaSysComMsgGetBulkMsgLength(m)));
        AaSysComMsgDestroy(&m);
    }
}

TEST_F(LinkTest, MessagesToAbsentNodesAreRecorded)
{
    EXPECT_EQ(AaSysComRegisterForErrors(self_), 1u);
    for (const bool inEuContext : {false, true}) {
        const u16 nid = inEuContext ? 0x1999 : 0x1998;
        AaSysComLinkSendigInEuContext(inEuContext);
        AaSysComMsgSendC32(0x2003, nullptr, 0, aaSysComAddress(0x610, nid), self_);
        void* notification = AaSysComMsgReceive(5000000);
        ASSERT_NE(notification, nullptr);
        EXPECT_EQ(aaMsg::id(notification), AASYSCOM_COMM_ERROR_NOTIF_MSG);
        AaSysComMsgDestroy(&notification);
        const auto drop = lastDrop();
        EXPECT_EQ(aaMsg::receiver(drop.header), aaSysComAddress(0x610, nid));
        EXPECT_EQ(drop.kind, u32(EAaSysComMsgDropHistoryError_System));
        EXPECT_EQ(drop.major, 16u);
        EXPECT_EQ(drop.minor, EHOSTUNREACH);
    }
    AaSysComDeregisterForErrors(self_);
}

// Whatever arrives, the node continues to work.
TEST_F(LinkTest, HostileDatagramsChangeNothing)
{
    const ForeignPeer peer("1301.fffe");
    const auto message = [](u16 id, u16 cpid, const std::vector<u8>& payload = {}) {
        return ForeignPeer::message(id, aaSysComAddress(cpid, testNid), 0x13010700, payload);
    };
    const auto withHeader = [](std::vector<u8> bytes, size_t offset, u16 value) {
        aaStoreBig(bytes.data() + offset, value);
        return bytes;
    };
    constexpr size_t lengthField = 12, flagsField = 14, senderNode = 8;
    const u16 cpid = aaSysComCpid(self_);

    const std::string object = "/QOX-AASYSCOM_SHMEM_CTRL-0-" + std::string(getenv("QOX_CE_NAME"));
    std::vector<u8> descriptor(280);
    for (const auto& [offset, value] : {std::pair<size_t, u32>{0, 1}, {4, 100000}, {8, 1}})
        aaStore(descriptor.data() + offset, value);
    aaStore(descriptor.data() + 16, u64(0x400000));
    std::copy(object.begin(), object.end(), descriptor.begin() + 24);

    std::vector<u8> echoRoute(16);
    echoRoute[14] = 255;
    std::vector<u8> hopRemoved(8);
    aaStore(hopRemoved.data(), u32(0xFFFF));
    aaStore(hopRemoved.data() + 4, u32(AASYSCOM_SOCKET_LINK_CPID));
    const auto forgedRemoval =
        message(AASYSCOM_LINK_HOP_REMOVED_REQ_MSG, AASYSCOM_INTERNAL_CONTROL_CPID, hopRemoved);

    const std::vector<u8> datagrams[] = {
        std::vector<u8>(10),
        withHeader(message(0x2003, cpid), lengthField, 0xFFFF),
        withHeader(message(0x2003, cpid, descriptor), flagsField, AaSysComMef_Large),
        withHeader(message(0x2003, cpid), flagsField, AaSysComMef_Trailer),
        message(AASYSCOM_ECHO_ROUTE_REQ_MSG, cpid, echoRoute),
        message(AASYSCOM_ECHO_ROUTE_REQ_MSG, AASYSCOM_CONTROL_ECHO_CPID, echoRoute),
        message(AASYSCOM_EU_SHUTDOWN_MSG, AASYSCOM_CONTROL_ECHO_CPID),
        message(AASYSCOM_LINK_HOP_ADDED_REQ_MSG, AASYSCOM_INTERNAL_CONTROL_CPID, {1, 2, 3}),
        forgedRemoval,
        withHeader(withHeader(forgedRemoval, senderNode, testNid), senderNode + 2, cpid),
        message(AASYSCOM_USER_REGISTER_REQ_MSG, AASYSCOM_CONTROL_CPID, {1}),
        ForeignPeer::message(0x2003, aaSysComAddress(AASYSCOM_CONTROL_ECHO_CPID, testNid),
                             aaSysComAddress(AASYSCOM_CONTROL_ECHO_CPID, testNid)),
    };
    for (const auto& datagram : datagrams)
        ASSERT_TRUE(peer.send("1011.fffe", datagram));
    ASSERT_TRUE(peer.send("1011.fffe", message(0x2004, cpid)));

    void* m = nullptr; // echo-route requests reach their receiver even if they cannot be forwarded
    while ((m = AaSysComMsgReceive(5000000)) && aaMsg::id(m) == AASYSCOM_ECHO_ROUTE_REQ_MSG)
        AaSysComMsgDestroy(&m);
    ASSERT_NE(m, nullptr);
    EXPECT_EQ(aaMsg::id(m), 0x2004);
    AaSysComMsgDestroy(&m);
    EXPECT_TRUE(std::filesystem::exists("/dev/shm" + object));
    EXPECT_TRUE(ping(testNid, 10));
    SAaPEXOSysComSocketStats stats;
    EXPECT_EQ(AaSysComLinkSendSocketStatsRequest(testNid, &stats), 1u) << "the link is still there";
    EXPECT_EQ(AaSysComLinkSendSocketStatsRequest(foreignNid, &stats), 0u);
}

TEST_F(LinkTest, AMessageToTheLinkItselfDoesNotCircle)
{
    AaMessage::create(0x2003, 0, aaSysComAddress(AASYSCOM_SOCKET_LINK_CPID, testNid)).send(self_);
    EXPECT_TRUE(waitFor([] { return lastDrop().major == u32(AaSysComDrop::Looping); }));
}

// A receiver that reads when the test says so, at "1501.0700".
struct OwnReceiver {
    OwnReceiver()
    {
        socket->create();
        socket->bind(0x1501, 0x700);
    }
    ~OwnReceiver() { std::filesystem::remove(std::string(getenv("QOX_SYSCOM_NET")) + "/1501.0700"); }

    const std::shared_ptr<AaSysComLink::SysComSocket> socket =
        std::make_shared<AaSysComLink::SysComSocket>(AaSysComLink::SocketMode::Blocking);
    AaSysComLink::SocketReceiver receiver{socket, 0};
};

TEST_F(LinkTest, NothingStaysOfARefusedDatagram)
{
    OwnReceiver own;
    const ForeignPeer peer("1301.fffe");
    ASSERT_TRUE(peer.send("1501.0700", {}));
    errno = 0;
    EXPECT_NO_THROW(own.receiver.receiveMessage()) << "an empty datagram is no failure of the socket";

    AaSysComEuEnableLargeMessageSupport();
    const AaMessage large(AaSysComLargeMsgCreate(0x2003, 100000, self_));
    std::memset(large.payload(), 1, large.size());
    const auto* bytes = static_cast<const u8*>(large.get());
    ASSERT_TRUE(peer.send("1501.0700", {bytes, bytes + aaMsg::length(bytes)}));
    own.receiver.receiveMessage();
    own.receiver.flushCache();
    EXPECT_EQ(large.bytes().back(), 1) << "the payload that the datagram named is still there";
}

AA_CHILD(lastWords)
{
    SysComNode::attach();
    static const auto send = [] { AaSysComMsgSendC32(0x2003, nullptr, 0, 0x13010700, 0x10110700); };
    send();
    atexit(send);
    exit(0);
}

TEST_F(LinkTest, AnExitHandlerCanSendToAnotherNode)
{
    const ForeignPeer peer("1301.fffe");
    EXPECT_EQ(TestProcess("lastWords").wait(), 0);
    EXPECT_FALSE(peer.receive().empty());
    EXPECT_FALSE(peer.receive().empty());
}

TEST_F(LinkTest, ALastingShortageOfThePoolLeavesDropRecords)
{
    std::vector<AaMessage> held;
    while (aaSysComPoolHasRoom())
        held.push_back(AaMessage::create(0x2003, 60000, self_));
    held.push_back(AaMessage::create(0x2003, 60000, self_)); // the receiver's buffer does not matter
    const ForeignPeer peer("1301.fffe");
    ASSERT_TRUE(peer.send("1011.fffe", ForeignPeer::message(0x2005, self_, 0x13010700)));
    EXPECT_TRUE(waitFor([] { return lastDrop().major == u32(AaSysComDrop::PoolShort); }));
    EXPECT_EQ(aaMsg::id(lastDrop().header), 0x2005);
    held.clear();
    ASSERT_TRUE(peer.send("1011.fffe", ForeignPeer::message(0x2006, self_, 0x13010700)));
    EXPECT_EQ(AaMessage::receive(5000000).id(), 0x2006);
}

TEST_F(LinkTest, AFloodFromOutsideLeavesRoomInThePool)
{
    const ForeignPeer peer("1301.fffe");
    const auto datagram = ForeignPeer::message(0x2003, self_, 0x13010700, std::vector<u8>(60000));
    u32 sent = 0;
    while (sent < 1000 && peer.send("1011.fffe", datagram, 100)) // the datagrams are not read
        ++sent;
    EXPECT_LT(sent, 1000u) << "the sender has to wait";
    EXPECT_LT(AaSysComGetIpcMessagePoolUsage(), 90u);
    for (void* m; sent != 0 && (m = AaSysComMsgReceive(5000000)); --sent)
        AaSysComMsgDestroy(&m);
    EXPECT_EQ(sent, 0u);
}

TEST_F(LinkTest, APoolInPiecesRefusesBeforeItsLastLargeBlock)
{
    std::vector<AaMessage> held = scatterPool();
    EXPECT_TRUE(aaSysComPoolHasRoom(60000));
    while (aaSysComPoolHasRoom(60000))
        held.push_back(AaMessage::create(0x2003, 60000, self_));
    EXPECT_TRUE(AaMessage::create(0x2003, 60000, self_)); // the node's own
    held.clear();
    EXPECT_TRUE(aaSysComPoolHasRoom(60000));
}

TEST_F(LinkTest, ShortMessagesArriveAlsoWithoutALongBlockInThePool)
{
    OwnReceiver own;
    const ForeignPeer peer("1301.fffe");
    std::vector<AaMessage> held = scatterPool();
    while (AaMessage message = AaMessage::create(0x2003, 60000, self_))
        held.push_back(std::move(message));
    const auto longOne = ForeignPeer::message(0x2005, self_, 0x13010700, std::vector<u8>(60000));
    ASSERT_TRUE(peer.send("1501.0700", longOne));
    own.receiver.receiveMessage();
    EXPECT_EQ(lastDrop().major, u32(AaSysComDrop::PoolShort));
    ASSERT_TRUE(peer.send("1501.0700", ForeignPeer::message(0x2006, self_, 0x13010700)));
    own.receiver.receiveMessage();
    EXPECT_EQ(AaMessage::receive(5000000).id(), 0x2006);
}

TEST_F(LinkTest, ANodeThatHangsCostsItsSendersLittle)
{
    using Clock = std::chrono::steady_clock;
    const ForeignPeer peer("1301.fffe"); // reads nothing at first
    const auto dropped = [] { return lastDrop().minor == ENOBUFS; };
    const auto send = [&](u32 count) {
        for (u32 i = 0; i < count; ++i)
            AaSysComMsgSendC32(0x2003, &i, 4, aaSysComAddress(0x700, foreignNid), self_);
    };
    for (; !dropped(); usleep(1000))
        send(1);
    const auto start = Clock::now();
    send(1000);
    EXPECT_LT(Clock::now() - start, std::chrono::seconds(10));
    while (!peer.receive(10).empty())
        ;
    send(1);
    EXPECT_EQ(peer.receive().size(), 20u);
}

TEST_F(LinkTest, TheDaemonDoesNotWaitForABusyNode)
{
    constexpr u32 count = 3000; // more than fit into its socket
    const ForeignPeer peer("1301.fffe");
    const u64 start = aaNow();
    for (u32 i = 0; i < count; ++i)
        AaSysComMsgSendC32(0x2003, &i, 4, aaSysComAddress(0x700, foreignNid), self_);
    EXPECT_LT(aaNow() - start, aaSecond / 2);
    for (u32 i = 0; i < count; ++i) {
        const std::vector<u8> message = peer.receive();
        ASSERT_EQ(message.size(), 20u) << i;
        ASSERT_EQ(aaLoad<u32>(&message[16]), i);
    }
}

TEST_F(LinkTest, ANodeThatHungOnceTakesTheNextBurst)
{
    constexpr u32 count = 200; // more than fit into its socket
    const ForeignPeer peer("1301.fffe");
    const auto send = [&] {
        AaSysComMsgSendC32(0x2003, nullptr, 0, aaSysComAddress(0x700, foreignNid), self_);
    };
    for (; lastDrop().minor != ENOBUFS; usleep(1000))
        send();
    while (!peer.receive(100).empty())
        ;
    send();
    EXPECT_FALSE(peer.receive().empty());
    for (u32 i = 0; i < count; ++i)
        send();
    for (u32 i = 0; i < count; ++i)
        ASSERT_FALSE(peer.receive().empty()) << i;
}

// Several such nodes would delay its ping so much that its process is ended.
TEST_F(LinkTest, ALateThreadDoesNotWaitForANodeThatHangs)
{
    const ForeignPeer peer("1301.fffe"); // reads nothing
    constexpr u64 interval = aaSecond / 5;
    u64 start = aaNow();
    aaSysComSetPingDue(interval);
    while (!aaSysComIsLate())
        usleep(1000);
    EXPECT_GE(aaNow() - start, interval); // it may ping only once in each interval
    do {
        start = aaNow();
        AaSysComMsgSendC32(0x2003, &start, 4, aaSysComAddress(0x700, foreignNid), self_);
    } while (lastDrop().minor != ENOBUFS);
    EXPECT_LT(aaNow() - start, aaSecond);
    aaSysComSetPingDue(0);
}

TEST_F(LinkTest, AThreadSendsAgainWhenThereAreDescriptors)
{
    const ForeignPeer peer("1301.fffe");
    rlimit most;
    getrlimit(RLIMIT_NOFILE, &most);
    const rlimit none{0, most.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    AaSysComMsgSendC32(0x2003, nullptr, 0, aaSysComAddress(0x700, foreignNid), self_);
    setrlimit(RLIMIT_NOFILE, &most);
    AaSysComMsgSendC32(0x2004, nullptr, 0, aaSysComAddress(0x700, foreignNid), self_);
    const std::vector<u8> received = peer.receive();
    ASSERT_FALSE(received.empty());
    EXPECT_EQ(aaMsg::id(received.data()), 0x2004);
}

TEST_F(LinkTest, SignalsCostNoMessages)
{
    constexpr u32 count = 300;
    const ForeignPeer peer("1301.fffe");
    u32 received = 0;
    std::thread slowReader([&] {
        sigset_t alarm; // this signal is for the sender; it would end the reader's wait
        sigemptyset(&alarm);
        sigaddset(&alarm, SIGALRM);
        pthread_sigmask(SIG_BLOCK, &alarm, nullptr);
        usleep(200000);
        for (; received < count && !peer.receive().empty(); ++received)
            usleep(1000); // so that the sender has to wait for room
    });
    signal(SIGALRM, [](int) {});
    ualarm(300, 300);
    for (u32 i = 0; i < count; ++i)
        AaSysComMsgSendC32(0x2003, nullptr, 0, aaSysComAddress(0x700, foreignNid), self_);
    ualarm(0, 0);
    slowReader.join();
    EXPECT_EQ(received, count);
}

TEST_F(LinkTest, BindsReceiveForOtherNodesToo)
{
    const u32 bindId = AaSysComBindRegister(aaSysComAddress(0xFFFF, 0x1401), AASYSCOM_SOCKET_LINK_CPID);
    EXPECT_NE(bindId, 0u);
    const ForeignPeer peer("1301.fffe");
    // A message from the link that is for another node does not go back to the link.
    ASSERT_TRUE(peer.send("1401.ffff", ForeignPeer::message(0x2003, 0x14010700, 0x13010700)));
    EXPECT_TRUE(waitFor([] { return aaMsg::receiver(lastDrop().header) == 0x14010700; }));
    EXPECT_EQ(lastDrop().major, u32(AaSysComDrop::Looping));
    ASSERT_TRUE(peer.send("1011.fffe", ForeignPeer::message(0x2003, self_, 0x13010700)));
    void* m = AaSysComMsgReceive(5000000);
    EXPECT_NE(m, nullptr);
    AaSysComMsgDestroy(&m);
    EXPECT_EQ(AaSysComRoutingTableRemoveBind(bindId), bindId);
    EXPECT_EQ(AaSysComRoutingTableRemoveBind(bindId), 0u);
}

// Here, the link's own EU sends, so messages for the hanging node wait there.
TEST_F(LinkTest, ANodeThatHangsDoesNotFillThePool)
{
    const ForeignPeer peer("1301.fffe");
    AaSysComLinkSendigInEuContext(false);
    for (u32 i = 0, poolSize = 16 << 20; i < 2 * poolSize / 65536; ++i) {
        void* m = AaSysComMsgCreate(0x2003, 60000, aaSysComAddress(0x700, foreignNid));
        AaSysComMsgSendS(&m, self_);
        AaSysTimeSleep(1, EAaSysTimeScale_Milliseconds);
    }
    EXPECT_TRUE(waitFor([] { return AaSysComGetIpcMessagePoolUsage() < 5; }));
    AaSysComLinkSendigInEuContext(true);
}

TEST_F(LinkTest, ANodeThatHangsDoesNotHoldUpTheLinksOwnEu)
{
    const ForeignPeer hanging("1301.fffe"), healthy("1401.fffe");
    AaSysComLinkSendigInEuContext(false);
    const u32 former = lastDrop().minor;
    for (u32 i = 0; i < 100; ++i) // more than fit into its socket
        AaSysComMsgSendC32(0x2003, &i, 4, 0x13010700, self_);
    AaSysComMsgSendC32(0x2004, nullptr, 0, 0x14010700, self_);
    EXPECT_FALSE(healthy.receive().empty());
    EXPECT_EQ(lastDrop().minor, former) << "long before messages to the other are given up";
    AaSysComLinkSendigInEuContext(true);
}

TEST_F(LinkTest, ANodeIsReachedByItsNewId)
{
    const ForeignPeer peer("1301.fffe");
    const u16 newNid = 0x1012, cpid = aaSysComCpid(self_);
    AaConfigTagSetU16("qox.service.aasyscom.ownnid", newNid);
    EXPECT_TRUE(
        peer.send("1012.fffe", ForeignPeer::message(0x2003, aaSysComAddress(cpid, newNid), 0x13010700)));
    void* m = AaSysComMsgReceive(5000000);
    EXPECT_NE(m, nullptr);
    AaSysComMsgDestroy(&m);
    AaConfigTagSetU16("qox.service.aasyscom.ownnid", testNid);
}

TEST_F(LinkTest, LivesAsLongAsAHopUsesIt)
{
    SAaPEXOSysComSocketStats stats;
    const auto isThere = [&] { return AaSysComLinkSendSocketStatsRequest(testNid, &stats) != 0; };
    u32 everywhere;
    AaSysComHopGetId(AASYSCOM_ADDRESS_ANY, AASYSCOM_SOCKET_LINK_CPID, &everywhere);
    const u32 first = AaSysComHopRegister(0x1301FFFF, 1, AASYSCOM_SOCKET_LINK_CPID);
    const u32 second = AaSysComHopRegister(0x13010700, 1, AASYSCOM_SOCKET_LINK_CPID);
    AaSysComHopDeregister(everywhere);
    AaSysComHopDeregister(first);
    EXPECT_TRUE(isThere());
    AaSysComHopDeregister(second);
    EXPECT_FALSE(isThere());
    AaSysComHopRegister(AASYSCOM_ADDRESS_ANY, 255, AASYSCOM_SOCKET_LINK_CPID);
    EXPECT_TRUE(isThere());
}
