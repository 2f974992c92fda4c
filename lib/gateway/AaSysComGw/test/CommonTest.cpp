// Tests of the classes that the transports share.
#include "AaRTOSLargeBlocks.h"
#include "AaSysComGw.h"
#include "Common/Epoll.h"
#include "Common/LinkNotification.h"
#include "Common/Mailbox.h"
#include "Common/SocketOptions.h"
#include "Common/UniqueId.h"
#include "Common/Whitelist.h"
#include "Endpoints.h"
#include "Router/Incoming.h"
#include "SysComNode.h"
#include <poll.h>
#include <thread>

using namespace AaSysComGw;
using namespace AaSysComGw::Common;

namespace {

TEST(GwCommon, AMailboxLosesNoWakeUpAndKeepsOrder)
{
    constexpr int count = 20000;
    Mailbox<std::unique_ptr<int>> mailbox;
    const std::jthread sender([&] {
        for (int i = 0; i < count; ++i)
            mailbox.post(std::make_unique<int>(i));
    });
    for (int expected = 0; expected < count;) {
        pollfd bell{mailbox.descriptor(), POLLIN};
        ASSERT_EQ(poll(&bell, 1, 20000), 1);
        for (const auto& record : mailbox.takeAll())
            ASSERT_EQ(*record, expected++);
    }
}

TEST(GwCommon, EpollKeepsTheFirstRecordOfASocket)
{
    const AaDescriptor writable(socket(AF_INET, SOCK_DGRAM, 0));
    const int sd = writable.get();
    Epoll epoll;
    EXPECT_EQ(epoll.add(sd, EPOLLOUT, nullptr), EEpollStatus_NotCreated);
    ASSERT_EQ(epoll.create(), EEpollStatus_Success);
    EXPECT_EQ(epoll.add(2, EPOLLOUT, nullptr), EEpollStatus_InvalidParam);
    auto record = std::make_unique<EpollMetaData>();
    const EpollMetaData* first = record.get();
    EXPECT_EQ(epoll.add(sd, EPOLLIN, std::move(record)), EEpollStatus_Success);
    EXPECT_EQ(epoll.add(sd, EPOLLIN, std::make_unique<EpollMetaData>()), EEpollStatus_AlreadyExists);
    EXPECT_EQ(epoll.modify(sd, EPOLLOUT), EEpollStatus_Success);
    epoll_event event{};
    int count = 0;
    epoll.wait(&event, 1, count, 0);
    EXPECT_TRUE(count == 1 && event.data.ptr == first);
    EXPECT_EQ(epoll.remove(sd, false), EEpollStatus_Success);
    EXPECT_EQ(epoll.removeWithoutDelete(sd, record), EEpollStatus_Success);
    EXPECT_EQ(record.get(), first);
}

TEST(GwCommon, BuffersOnlyGrowAndHoldTheLongestMessage)
{
    const AaDescriptor stream(socket(AF_INET, SOCK_STREAM, 0));
    const int sd = stream.get();
    int size = 0;
    EXPECT_EQ(SocketOptions::setRecvBuffSize(sd, 65407, false), ESocketOptionStatus_InvalidSize);
    EXPECT_EQ(SocketOptions::setBuffSize(sd, SO_KEEPALIVE, 65408), ESocketOptionStatus_OptionError);
    EXPECT_EQ(SocketOptions::setRecvBuffSize(sd, 70000, false), ESocketOptionStatus_Success);
    EXPECT_EQ(SocketOptions::setRecvBuffSizeMaxAllowed(sd, 70000, false), ESocketOptionStatus_InvalidSize);
    EXPECT_EQ(SocketOptions::setRecvBuffSizeMaxAllowed(sd, 80000, false), ESocketOptionStatus_Success);
    SocketOptions::getRecvBuffSize(sd, size, false);
    EXPECT_EQ(size, 80000);
    EXPECT_EQ(TcpSocketOptions::setKeepCnt(2, 1), ESocketOptionStatus_InvalidSocket);
    EXPECT_EQ(TcpSocketOptions::setKeepCnt(sd, 0), ESocketOptionStatus_SetFailed);
}

TEST(GwCommon, UniqueIdsAreNoDescriptors)
{
    const int id = UniqueId::getInstance().getId();
    EXPECT_GT(id, getdtablesize());
    EXPECT_EQ(UniqueId::getInstance().getId(), id + 1);
}

TEST(GwCommon, Whitelist)
{
    Whitelist list;
    list.addLocal(7);
    for (const AllowedPeer& peer :
         {AllowedPeer{at("10.0.0.1", 1), false}, {at("10.0.0.2", 1), true}, {at("10.0.0.2", 2), true}})
        list.addRemote(peer);
    list.removeRemote({at("10.0.0.2", 1), true});
    EXPECT_TRUE(list.isAllowed(7, at("10.0.0.9", 9)) && list.isAllowed(8, at("10.0.0.1", 1)) &&
                list.isAllowed(8, at("10.0.0.2", 9)));
    EXPECT_FALSE(list.isAllowed(8, at("10.0.0.1", 2)) || list.isAllowed(8, at("10.0.0.9", 1)));
}

struct GwInANode : SysComTest {
    // The first two words of each waiting message.
    static std::vector<u32> notified()
    {
        std::vector<u32> words;
        while (const AaMessage message = AaMessage::receive(0))
            words.insert(words.end(), {message.as<u32>(), message.as<u32>(sizeof(u32))});
        return words;
    }
    using Words = std::vector<u32>;
};

TEST_F(GwInANode, SubscribersAreNotifiedOfTheirOwnPeer)
{
    constexpr int listening = 5, accepted = 6;
    constexpr auto lost = EAaSysComGwRouteStatus_Lost;
    LinkNotification::SubscribersQueue routes;
    LinkNotification::SubscribersLocal defaults;
    const u32 own = address();
    for (int twice = 0; twice < 2; ++twice)
        routes.add(at("10.0.0.1", 1), listening, {11, own});
    routes.add(at("10.0.0.2", 1), listening, {12, own}, true);
    routes.addChildToParentMapping(accepted, listening);
    for (const auto& peer : {at("10.0.0.1", 1), at("10.0.0.1", 2), at("10.0.0.2", 2)})
        EXPECT_TRUE(routes.notify(peer, accepted, lost));
    EXPECT_EQ(notified(), (Words{11, lost, 12, lost}));

    routes.remove({11, own});
    routes.notify(at("10.0.0.1", 1), accepted, lost);
    routes.removeChildFromParentMapping(accepted);
    routes.notify(at("10.0.0.2", 1), accepted, lost);
    defaults.add(listening, {21, own});
    defaults.add(listening, {22, own});
    defaults.notify(listening, lost);
    defaults.remove(listening, {0, own});
    defaults.notify(listening, lost);
    EXPECT_EQ(notified(), (Words{21, lost}));
}

TEST_F(GwInANode, ASlowSubscriberGetsTheNewestStatusInTheEnd)
{
    const sockaddr_storage peer = at("10.0.0.1", 1);
    LinkNotification::SubscribersQueue routes;
    const u32 own = address();
    routes.add(peer, 1, {11, own});
    for (int i = 0; i < 10000; ++i)
        EXPECT_TRUE(routes.notify(peer, 1, EAaSysComGwRouteStatus_SetupFailed));
    EXPECT_TRUE(routes.notify(peer, 1, EAaSysComGwRouteStatus_Up));
    const size_t unread = AaSysComGetQueueLength(AaProEuCurrent());
    EXPECT_GT(unread, 100u);
    EXPECT_LT(AaSysComGetIpcMessagePoolUsage(), 10u);
    for (size_t i = 0; i < unread; ++i) // missed messages may arrive while it reads
        EXPECT_EQ(AaMessage::receive(0).as<u32>(sizeof(u32)), u32(EAaSysComGwRouteStatus_SetupFailed));
    constexpr u32 patienceUs = 20'000'000;
    EXPECT_EQ(AaMessage::receive(patienceUs).as<u32>(sizeof(u32)), u32(EAaSysComGwRouteStatus_Up));
}

TEST_F(GwInANode, AKilledSubscriberGetsNoMessages)
{
    const sockaddr_storage peer = at("10.0.0.1", 1);
    const u32 gone = aaSysComAddress(0x2000, testNid);
    LinkNotification::SubscribersQueue routes;
    routes.add(peer, 1, {11, gone});
    EXPECT_TRUE(routes.notify(peer, 1, EAaSysComGwRouteStatus_SetupFailed));
    EXPECT_NE(aaMsg::receiver(lastDrop().header), gone);
}

TEST_F(GwInANode, MessagesThatUdpcpGivesUpAreReported)
{
    RouteTable table;
    Incoming incoming(table, aaSysComAddress(AASYSCOM_GW_CPID, testNid));
    const sockaddr_storage peer = at("10.0.0.2", 1);
    for (const ERetainMsgHeader retain :
         {ERetainMsgHeader_No, ERetainMsgHeader_Yes}) // as id and connection too
        table.add(std::make_shared<CAaSysComGwRouteEntry>(
            AaSysComCommon::RouteFields{
                0x10110700, 0x13010700 + retain, 32, {}, peer, EAaSysComGwProtocol_UDPCP, retain, 0x2222},
            retain, retain));
    const u32 own = address();
    AaSysComRegisterForErrors(own);
    const auto reportedId = [&](int connection, TAaSysComMsgId id, size_t size) {
        u8 bytes[aaSysComHeaderSize];
        aaMsg::fill(bytes, id, 0, 0x13010701, own);
        incoming.handleUDPCPDeliveryErrorInd({EAaSysComGwProtocol_UDPCP, connection, peer, {bytes, size}});
        return AaMessage::receive(0).as<SAaSysComCommErrorNotif>().messageId;
    };
    EXPECT_EQ(reportedId(ERetainMsgHeader_No, 1, 3), 0x2222u);
    EXPECT_EQ(reportedId(ERetainMsgHeader_Yes, 1, aaSysComHeaderSize), 1u);
    EXPECT_TRUE(lastDrop().kind == 1 && lastDrop().major == 15 && lastDrop().minor == 3);
    EXPECT_EQ(reportedId(ERetainMsgHeader_Yes, 0x2802, aaSysComHeaderSize), 0u);
    EXPECT_EQ(reportedId(ERetainMsgHeader_Yes, 1, 8), 0u);
    AaSysComDeregisterForErrors(own);
}

TEST_F(GwInANode, ALossIsRecordedEvenIfThePoolHasNoRoomForTheMessage)
{
    RouteTable table;
    Incoming incoming(table, aaSysComAddress(AASYSCOM_GW_CPID, testNid));
    const sockaddr_storage peer = at("10.0.0.2", 1);
    table.add(std::make_shared<CAaSysComGwRouteEntry>(
        AaSysComCommon::RouteFields{
            0x10110700, 0x13010700, 32, {}, peer, EAaSysComGwProtocol_UDPCP, ERetainMsgHeader_Yes, 0x2222},
        1, 1));
    constexpr u32 size = 60000;
    std::vector<u8> lost(aaSysComHeaderSize + size);
    aaMsg::fill(lost.data(), 0x2003, size, 0x13010700, 0x10110700);
    std::vector<AaMessage> held;
    while (AaRtos::poolHasRoom(0, size))
        held.push_back(AaMessage::create(1, size, address()));
    held.push_back(AaMessage::create(1, size, address())); // the last block
    incoming.handleUDPCPDeliveryErrorInd({EAaSysComGwProtocol_UDPCP, 1, peer, lost});
    held.clear();
    EXPECT_EQ(aaMsg::id(lastDrop().header), 0x2003);
}

TEST_F(GwInANode, TheShutdownOrderClosesTheSockets)
{
    const u32 own = address(), gateway = AaSysComUserQueryEuid(AASYSCOM_GW_CPID);
    ASSERT_EQ(AaSysComGwAddRouteExt("127.0.0.1", 9, 0x1301FFFF, "127.0.0.1", 0, own, ERetainMsgHeader_Yes, 0,
                                    1, EAaSysComGwProtocol_UDP, EAaSysComGwIpVer_IPv4),
              1u);
    void* list = nullptr;
    ASSERT_EQ(GetRouteListCopy(own, &list), 0u);
    sockaddr_storage bound =
        at("127.0.0.1", u16(static_cast<AaSysComGwRouteInfoReplyExt*>(list)->entries[0].localIp.port));
    FreeRouteListCopy(&list);
    const AaDescriptor successor(socket(AF_INET, SOCK_DGRAM, 0));
    EXPECT_NE(bind(successor.get(), asSockaddr(bound), lengthOf(bound)), 0);
    AaMessage::create(AASYSCOM_EU_SHUTDOWN_MSG, 0, aaSysComAddress(AASYSCOM_GW_CPID, testNid)).send(own);
    EXPECT_EQ(AaProEuWaitForEu(gateway, 20000), 0);
    EXPECT_EQ(bind(successor.get(), asSockaddr(bound), lengthOf(bound)), 0);
}

} // namespace
