#include "Incoming.h"
#include "AaRTOSAccounts.h"
#include "AaSysComGw.h"
#include "AaSysComInternal.h"
#include "AaSysComImpostor.h"
#include "AaSysComPoolRoom.h"
#include "AaSysComRoutes.h"
#include "Common/Statistics.h"
#include "Print.h"

namespace AaSysComGw {

using namespace Common;

namespace {

constexpr AaFeaturePrint sysComPrint{aaRadKey("AaSysCom")};
constexpr u32 routingFailed = 15; // major code of a drop record; the minor one is the status
constexpr i32 noMinorCode = 0xFFFF;
constexpr u32 longestBuffer = 65484; // in the pool; replies may be longer than other messages
static_assert(Receiver::longestPiece + sizeof(AaSysComGwUnknownSenderIndExt) == aaSysComMaxPayload);

// The header of received bytes. If there are too few, the rest is zero.
struct Header {
    explicit Header(std::span<const u8> data)
    {
        std::ranges::copy(data.first(std::min(data.size(), sizeof bytes)), bytes);
    }
    Header(TAaSysComMsgId id, TAaSysComSicad receiver, TAaSysComSicad sender)
    {
        aaMsg::fill(bytes, id, 0, receiver, sender);
    }
    u32 word(u32 index) const { return aaLoadBig<u32>(bytes + index * sizeof(u32)); }

    alignas(u32) u8 bytes[aaSysComHeaderSize] = {};
};

EAaSysComGwStatus refuseTooLong(Header header, size_t size)
{
    if (aaSysComShouldLogRefusal())
        print.wrn("Received %zu bytes do not fit into message 0x%04x for 0x%08x, discarding message", size,
                  aaMsg::id(header.bytes), aaMsg::receiver(header.bytes));
    aaMsg::setMef(header.bytes, AaSysComMef_Normal);
    AaSysComMsgDropHistoryAddMsg(header.bytes, AASYSCOM_GW_CPID, EAaSysComMsgDropHistoryError_Gateway,
                                 routingFailed, EAaSysComGwStatus_InvalidMessageSize);
    return EAaSysComGwStatus_InvalidMessageSize;
}

// Checks received data before it gets a buffer.
EAaSysComGwStatus mayEnter(const Indication& indication, const Header& header, size_t size, size_t longest)
{
    if (size > longest) [[unlikely]]
        return refuseTooLong(header, indication.data.size());
    if (indication.mayBeDropped &&
        !aaSysComPoolHasRoomFor(header.bytes, sizeof header.bytes + size, AASYSCOM_GW_CPID)) [[unlikely]]
        return EAaSysComGwStatus_OutOfMemory;
    if (aaSysComIsImpostor(header.bytes, AASYSCOM_GW_CPID)) [[unlikely]]
        return EAaSysComGwStatus_Failure;
    if (AaRtos::Account* node = AaRtos::findAccount(aaSysComNid(aaMsg::sender(header.bytes))))
        node->hear();
    return EAaSysComGwStatus_Ok;
}

AaMessage createWith(const Header& header, std::span<const u8> prefix, std::span<const u8> data)
{
    AaMessage message(AaSysComMsgCreate(aaMsg::id(header.bytes), u32(prefix.size() + data.size()),
                                        aaMsg::receiver(header.bytes)));
    if (message) {
        AaSysComMsgSetSender(message.get(), aaMsg::sender(header.bytes));
        std::ranges::copy(data, std::ranges::copy(prefix, message.payload()).out);
    }
    return message;
}

// Delivers data that came without a header, under the given one. This header can have any message id, so the
// message is checked.
EAaSysComGwStatus deliverUnder(const Header& header, std::span<const u8> prefix, const Indication& indication)
{
    const size_t size = prefix.size() + indication.data.size();
    if (const auto refusal = mayEnter(indication, header, size, aaSysComMaxPayload)) [[unlikely]]
        return refusal;
    AaMessage message = createWith(header, prefix, indication.data);
    if (!message) [[unlikely]] {
        if (prefix.empty())
            print.wrn("%s: Failed to create message for local receiver", "restoreMessageHeader");
        else
            print.wrn("Failed to create message for default route");
        return EAaSysComGwStatus_Failure;
    }
    if (!prefix.empty())
        AaSysComMsgSetApf2B(message.get());
    return aaSysComAdmit(message.handle(), aaMsg::length(message.get()), AASYSCOM_GW_CPID) && message.send()
               ? EAaSysComGwStatus_Ok
               : EAaSysComGwStatus_Failure;
}

EAaSysComGwStatus refuseLooping(const Indication& indication)
{
    Header header(indication.data);
    aaMsg::setMef(header.bytes, AaSysComMef_Normal);
    const EndpointText peer(indication.peer);
    if (aaSysComShouldLogLoss(header.bytes))
        print.wrn("Message 0x%04x for 0x%08x would go back to <QOXMCU_65>%s</QOXMCU_65>:%hu, where it came "
                  "from, discarding message",
                  aaMsg::id(header.bytes), aaMsg::receiver(header.bytes), peer.host, peer.port);
    AaSysComMsgDropHistoryAddMsg(header.bytes, AASYSCOM_GW_CPID, EAaSysComMsgDropHistoryError_System,
                                 u32(AaSysComDrop::Looping), noMinorCode);
    return EAaSysComGwStatus_RouteNotFound;
}

EAaSysComGwStatus deliverAsItIs(const Indication& indication)
{
    const std::span<const u8> data = indication.data;
    const Header header(data);
    if (const auto refusal = mayEnter(indication, header, data.size(), longestBuffer)) [[unlikely]]
        return refusal;
    AaMessage message(aaSysComAdmitCopy(data.data(), data.size(), AASYSCOM_GW_CPID));
    if (!message) [[unlikely]] {
        const u8* bytes = header.bytes;
        if (data.size() >= aaSysComHeaderSize && aaMsg::length(bytes) == data.size())
            return EAaSysComGwStatus_Failure;
        if (aaSysComShouldLogRefusal())
            print.err("Invalid message size 0x%x in SIC message header. Expected message size 0x%x. Message: "
                      "id:0x%04x rcv:0x%08x snd:0x%08x len:0x%04x",
                      aaMsg::length(bytes), u32(data.size()), aaMsg::id(bytes), aaMsg::receiver(bytes),
                      aaMsg::sender(bytes), aaMsg::payloadSize(bytes));
        return EAaSysComGwStatus_InvalidMessageSize;
    }
    if (!AaSysComMsgIsCrcOk(message.get()) && aaSysComShouldLogRefusal()) [[unlikely]]
        AaSysComMsgHeaderPrint(Err, sysComPrint.featureId, "Message CRC error:", message.get());
    message.send();
    return EAaSysComGwStatus_Ok;
}

template <class Record>
std::span<const u8> bytesOf(const Record& record)
{
    return {reinterpret_cast<const u8*>(&record), sizeof record};
}

// The report only needs the header. A copy of the whole message could exhaust a short pool and end the node.
std::optional<Header> headerOfLost(const Indication& lost, const EndpointText& target)
{
    constexpr u32 unreported = 0x00002802; // first word of the only message whose loss is not reported
    Header header(lost.data);
    const u32 size = u32(lost.data.size());
    if (size < sizeof(u32)) {
        print.err("%s: unexpected UDPCP message size 0x%x", "handleUDPCPDeliveryErrorInd", size);
        return {};
    }
    if (header.word(0) == unreported)
        return {};
    if (aaSysComShouldLogLoss(header.bytes))
        print.wrn(
            "Msg delivery failed: id:0x%08x rcv:0x%08x snd:0x%08x len_flags:0x%08x destined to %s:%d was "
            "reported undeliverable by UDPCP",
            header.word(0), header.word(1), header.word(2), header.word(3), target.host, target.port);
    if (size < aaSysComHeaderSize || aaMsg::length(header.bytes) != size) {
        print.wrn("Invalid message size 0x%x in SIC message header, expected message size 0x%x",
                  aaMsg::length(header.bytes), size);
        return {};
    }
    if (aaMsg::isLarge(header.bytes)) // its descriptor is missing
        aaMsg::setMef(header.bytes, AaSysComMef_Normal);
    return header;
}

Header rebuiltHeader(const CAaSysComGwRouteEntry& route, const Indication& lost, const EndpointText& target)
{
    Header header(route.msgId, route.remoteSicad, route.localSicad);
    aaMsg::setLength(header.bytes, u16(aaSysComHeaderSize + lost.data.size()));
    if (aaSysComShouldLogLoss(header.bytes))
        print.wrn(
            "Msg delivery failed: id:0x%08x rcv:0x%08x snd:0x%08x len:%d destined to %s:%d was reported "
            "undeliverable by UDPCP",
            route.msgId, route.remoteSicad, route.localSicad, int(lost.data.size()), target.host,
            target.port);
    return header;
}

void recordUndelivered(const void* header, EAaSysComGwStatus status)
{
    AaSysComMsgDropHistoryAddMsg(header, AASYSCOM_GW_CPID, EAaSysComMsgDropHistoryError_Gateway,
                                 routingFailed, i32(status));
}

} // namespace

void reportUndelivered(AaMessage message, EAaSysComGwStatus status)
{
    recordUndelivered(message.get(), status);
    AaSysComReportCommError(AASYSCOM_GW_CPID, status, message.handle());
}

EAaSysComGwStatus Incoming::routeIncomingMsg(const Indication& indication)
{
    const auto received = protocolOf(indication.protocol).received;
    if (!received)
        return route(indication);
    CNMapGwStatistics& statistics = CNMapGwStatistics::instance();
    statistics.increment(*received);
    statistics.increment(EAaSysComGwCount::Input); // first, so that the receiver finds its message counted
    const CNMapGwStatistics::Measured measured(EAaSysComGwDur::Input);
    return route(indication);
}

EAaSysComGwStatus Incoming::route(const Indication& indication) const
{
    const RouteTable::Route route =
        table_.findLocal(indication.protocol, indication.connectionId, indication.peer);
    if (!route)
        return handleDefaultRouteMessages(indication);
    if (print.isOn()) [[unlikely]]
        print.in(__func__).dbg(
            "Found local route%s: ID%u (RIP=<QOXMCU_65>%s</QOXMCU_65>:%hu/%s, RSic=0x%08x)",
            Utils::compareIpAndPort(&route->remoteIp, &indication.peer) ? "" : " (ip only)", route->routeId,
            EndpointText(indication.peer).host, Endpoint(indication.peer).port,
            scgw_protocol_to_str(route->protocol), route->remoteSicad);
    if (!route->keepsHeader())
        return deliverUnder({route->msgId, route->localSicad, route->remoteSicad}, {}, indication);
    return wouldGoBack(*route, indication.data) ? refuseLooping(indication) : deliverAsItIs(indication);
}

// True if the message would go back to its peer. Two gateways that send unknown nodes' messages to each other
// would do this forever. A route to the receiver's own node is allowed, so that a tool can reach itself.
bool Incoming::wouldGoBack(const CAaSysComGwRouteEntry& route, std::span<const u8> data) const
{
    const Header header(data);
    const TAaSysComSicad receiver = aaMsg::receiver(header.bytes);
    const u16 nid = aaSysComNid(receiver);
    if (nid == aaSysComNid(own_) || nid == AASYSCOM_NODE_LOCAL || nid == AASYSCOM_NODE_MASTER) [[likely]]
        return false;
    if (!aaSysComIsAdmissible(data.data(), data.size()) ||
        !table_.leadsBackTo(route, aaMsg::sender(header.bytes), receiver))
        return false;
    const SAaSysComHop* hop = AaSysComRoutingTableFindHop(data.data());
    return hop && AaSysComRoutingTableGetLinkForHop(hop) == AASYSCOM_GW_CPID;
}

EAaSysComGwStatus Incoming::handleDefaultRouteMessages(const Indication& indication) const
{
    SAaSysComGwIpAddressExt sender = toIpAddressExt(indication.peer);
    print.in(__func__).dbg(
        "No route for message (fd=%d, RIP=<QOXMCU_65>%s</QOXMCU_65>:%hu), looking for default route",
        indication.connectionId, sender.address, u16(sender.port));
    const auto route = table_.findDefault(indication.protocol, indication.connectionId);
    if (!route) {
        if (aaSysComShouldLogRefusal())
            print.wrn("Received message from unknown sender (%s:%d), no default receiver, discarding message",
                      sender.address, int(sender.port));
        return EAaSysComGwStatus_Ok;
    }
    if (routePrint.isOn()) [[unlikely]]
        routePrint.in(__func__).dbg(
            "Found default route for <QOXMCU_65>%s</QOXMCU_65>:%hu/%s: receiver SICAD=0x%08x",
            EndpointText(route->localIp).host, Endpoint(route->localIp).port,
            scgw_protocol_to_str(route->protocol), route->receiver);
    if (!route->extended && sender.ipVersion != EAaSysComGwIpVer_IPv4) {
        print.in(__func__).wrn("this default route supports only IPv4 (<QOXMCU_65>%s</QOXMCU_65>:%d)",
                               sender.address, int(sender.port));
        return EAaSysComGwStatus_InvalidIpAddress;
    }
    const Header header(route->msgId, route->receiver, own_);
    sender.port = aaBig(route->sixteenBitPorts ? toUpperHalf(sender.port) : sender.port);
    sender.ipVersion = EAaSysComGwIpVer(aaBig(u32(sender.ipVersion)));
    if (route->extended) {
        print.in(__func__).dbg("Sending Ext message to default receiver 0x%08x", route->receiver);
        return deliverUnder(header, bytesOf(AaSysComGwUnknownSenderIndExt{sender}), indication);
    }
    print.in(__func__).dbg("Sending message to default receiver 0x%08x", route->receiver);
    AaSysComGwUnknownSenderInd prefix{{{}, sender.port}};
    aaCopyText(prefix.sender.address, sender.address);
    return deliverUnder(header, bytesOf(prefix), indication);
}

void Incoming::handleUDPCPDeliveryErrorInd(const Indication& lost)
{
    const CNMapGwStatistics::Measured measured(EAaSysComGwDur::DeliveryErrorHandling);
    CNMapGwStatistics::instance().increment(EAaSysComGwCount::DeliveryFailed);
    const EndpointText target(lost.peer);
    const RouteTable::Route route = table_.findLocal(lost.protocol, lost.connectionId, lost.peer);
    if (!route) {
        if (aaSysComShouldLogRefusal())
            print.wrn("Msg delivery failed: id:0x%08x len:%d (no route), destined to %s:%d was reported "
                      "undeliverable by UDPCP",
                      Header(lost.data).word(0), int(lost.data.size()), target.host, target.port);
        return;
    }
    const std::optional<Header> header =
        route->keepsHeader() ? headerOfLost(lost, target) : rebuiltHeader(*route, lost, target);
    if (!header)
        return;
    recordUndelivered(header->bytes, EAaSysComGwStatus_TransportError);
    aaSysComNotifyCommError(AASYSCOM_GW_CPID, EAaSysComGwStatus_TransportError, header->bytes);
}

} // namespace AaSysComGw
