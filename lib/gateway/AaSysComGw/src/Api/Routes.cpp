// The route functions: each builds a request in the calling thread and waits for its reply.
#include "AaMem.h"
#include "AaSysComAsk.h"
#include "AaSysComGw.h"
#include "AaSysComGwRecords.h"
#include "AaSysComGwRouteList.h"
#include "AaSysComGwUtils.h"
#include "AaSysComMsg.h"
#include "Print.h"

using namespace AaSysComGw;
using AaSysComCommon::listCookie;
using AaSysComCommon::RouteList;
using Common::Utils;

namespace {

constexpr u32 patienceUs = 6'000'000;
constexpr u16 anyCpid = 0xFFFF;
constexpr TAaSysComSicad ipGateway = aaSysComAddress(AASYSCOM_GW_CPID, AASYSCOM_NODE_LOCAL);
constexpr TAaSysComSicad kernelGateway = aaSysComAddress(AASYSCOM_KERNELGW_CPID, AASYSCOM_NODE_LOCAL);

// The texts that a function prints if it gets no reply; %s is its name.
struct Complaints {
    const char* noAddress;
    const char* noRequest;
    const char* noReply;
    u32 severity = Err;
};

// Returns the reply, or an empty message if it is too short for a Reply.
template <class Reply>
AaMessage ask(const char* function, AaMessage request, const Complaints& complaints)
{
    const AaAsker asker;
    const char* complaint = !asker     ? complaints.noAddress
                            : !request ? complaints.noRequest
                                       : complaints.noReply;
    AaMessage reply = asker.ask(std::move(request), patienceUs);
    if (reply.size() >= sizeof(Reply))
        return reply;
    print(complaints.severity, complaint, function);
    return {};
}

bool isIpVersion(EAaSysComGwIpVer version)
{
    return version == EAaSysComGwIpVer_IPv4 || version == EAaSysComGwIpVer_IPv6;
}

// True if one of the checks is true. Prints the text of the first one.
bool refuses(const char* function, std::initializer_list<std::pair<bool, const char*>> checks)
{
    const auto failed = std::ranges::find(checks, true, &std::pair<bool, const char*>::first);
    if (failed != checks.end())
        print.err("%s: %s", function, failed->second);
    return failed != checks.end();
}

// Removes a route that was added, but has no connection or no hop. Otherwise, the next call would return it
// as an existing one. Returns 0.
u32 discardIncomplete(u32 routeId)
{
    if (routeId)
        AaSysComGwRemoveRoute(routeId);
    return 0;
}

u32 addNodeRoute(const char* function, const char* remoteAddress, TAaSysComNid remoteNode,
                 const char* localAddress, const int* port, EAaSysComGwProtocol protocol)
{
    constexpr EAaSysComGwReliability reliable = 1;
    if (refuses(function, {{!port, "MasterPort is NULL"}}))
        return 0;
    return AaSysComGwAddRouteExt(remoteAddress, u32(*port), aaSysComAddress(anyCpid, remoteNode),
                                 localAddress, u32(*port), aaSysComAddress(anyCpid, AaSysComGetOwnNid()),
                                 ERetainMsgHeader_Yes, 0, reliable, protocol, EAaSysComGwIpVer_IPv4);
}

EAaSysComGwStatus supervise(const char* function, const AaSysComGwRouteSupervisionReq& request)
{
    if (!request.routeId) {
        print.err("%s(): Passing invalid route id %u!", function, request.routeId);
        return EAaSysComGwStatus_InvalidParameter;
    }
    if (!Utils::isValidSubscriber(request.subscriber)) {
        print.err("%s(): Passing invalid subscriber 0x%x!", function, request.subscriber);
        return EAaSysComGwStatus_InvalidParameter;
    }
    const TAaSysComSicad gateway = AaSysComGwIsGwRouteId(request.routeId) ? ipGateway : kernelGateway;
    const AaMessage reply = ask<AaSysComGwRouteSupervisionResp>(
        function, AaMessage::with(AASYSCOM_GW_ROUTE_SUPERVISION_REQ_MSG, request, gateway),
        {"%s(): Failed to intialize syscom communication!",
         "%s(): Failed to create supervision request message!",
         "%s(): Did not receive the AASYSCOM_GW_ROUTE_SUPERVISION_RESP_MSG!"});
    if (!reply)
        return EAaSysComGwStatus_InternalError;
    const EAaSysComGwStatus status = reply.as<AaSysComGwRouteSupervisionResp>().status;
    if (status)
        print.err("%s(): %s for events failed with status %d, type=%u, route=%u, subscriber=0x%x!", function,
                  request.type == EAaSysComGwRouteSubReqType_Subscribe ? "Subscribing" : "Unsubscribing",
                  int(status), request.type, request.routeId, request.subscriber);
    return status;
}

EAaSysComGwStatus superviseDefault(const char* function, const AaSysComGwDefRouteSupervisionReq& request)
{
    if (!Utils::isValidIPversion(request.localIp))
        return EAaSysComGwStatus_InvalidIpAddress;
    if (!Utils::isValidProtocol(request.protocol))
        return EAaSysComGwStatus_InvalidProtocol;
    if (!Utils::isValidSubscriber(request.subscriber))
        return EAaSysComGwStatus_InvalidParameter;
    const AaMessage reply = ask<AaSysComGwDefRouteSupervisionResp>(
        function, AaMessage::with(AASYSCOM_GW_DEF_ROUTE_SUPERVISION_REQ_MSG, request, ipGateway),
        {"%s(): Failed to initialize syscom communication.",
         "%s(): Failed to create supervision request message.",
         "%s(): Did not receive the AASYSCOM_GW_DEF_ROUTE_SUPERVISION_RESP_MSG, msgId=0x1562.", Wrn});
    if (!reply)
        return EAaSysComGwStatus_InternalError;
    const EAaSysComGwStatus status = reply.as<AaSysComGwDefRouteSupervisionResp>().status;
    if (status)
        print.in(function).wrn("Operation failed with status %d, transId=%u.", int(status),
                               request.transactionId);
    return status;
}

constexpr AaLightPrint listPrint{aaRadKey("AaSysCom")};

} // namespace

u32 AaSysComGwAddRouteExt(const char* remoteAddress, u32 remotePort, TAaSysComSicad remoteSicad,
                          const char* localAddress, u32 localPort, TAaSysComSicad localSicad,
                          ERetainMsgHeader retain, TAaSysComMsgId msgId, EAaSysComGwReliability rel,
                          EAaSysComGwProtocol protocol, EAaSysComGwIpVer ipVersion)
{
    if (refuses(__func__, {{!remoteAddress, "Remote IP address is NULL"},
                           {!remoteSicad, "Remote SIC address is invalid"},
                           {!localAddress, "Local IP address is NULL"},
                           {!localSicad, "Local SIC address is invalid"},
                           {!protocol, "Protocol is Unknown"},
                           {!isIpVersion(ipVersion), "Unsupported version of IP protocol"}}))
        return 0;
    AaSysComGwRegReqExt request{
        localSicad, remoteSicad, {{}, localPort, ipVersion}, {{}, remotePort, ipVersion}, protocol, retain,
        msgId,      rel};
    aaCopyText(request.localIp.address, localAddress);
    aaCopyText(request.remoteIp.address, remoteAddress);
    const AaMessage message = ask<AaSysComGwRegRespExt>(
        __func__, AaMessage::with(AASYSCOM_GW_REG_EXT_REQ_MSG, request, ipGateway),
        {"%s: AaSysCom communication init failed.", "%s: Message creation for adding the route failed.",
         "%s: Did not receive the AASYSCOM_GW_REG_EXT_RESP_MSG."});
    if (!message)
        return 0;
    const auto reply = message.as<AaSysComGwRegRespExt>();
    if (reply.status == EAaSysComGwStatus_Ok) {
        print.inf("%s: The route Registration is succesfull", __func__);
    } else if (reply.status == EAaSysComGwStatus_AlreadyExists) {
        print.err("%s: The route,routeid: %d is already present.", __func__, int(reply.routeId));
    } else {
        print.err("%s: The route Registration failed with status,%d.", __func__, int(reply.status));
        return discardIncomplete(reply.routeId);
    }
    return reply.routeId;
}

u32 AaSysComGwAddRoute(const char* remoteAddress, TAaSysComNid remoteNode, const char* localAddress,
                       int* masterPort)
{
    return addNodeRoute(__func__, remoteAddress, remoteNode, localAddress, masterPort,
                        EAaSysComGwProtocol_UDPCP);
}

u32 AaSysComGwAddRouteSCTP(const char* remoteAddress, TAaSysComNid remoteNode, const char* localAddress,
                           int* masterPort)
{
    return addNodeRoute(__func__, remoteAddress, remoteNode, localAddress, masterPort,
                        EAaSysComGwProtocol_SCTP);
}

u32 AaSysComGwAddRouteLpm(const AaSysComGwRegReqLpm* request)
{
    if (refuses(__func__, {{!request, "Registration request LPM parameters are GLO_NULL!"}}) ||
        refuses(__func__, {{!request->remoteSicad, "Remote SIC address is invalid!"},
                           {!request->localSicad, "Local SIC address is invalid!"},
                           {!request->protocol, "Protocol is unknown!"}}))
        return 0;
    if (!isIpVersion(request->localIp.ipVersion) || !isIpVersion(request->remoteIp.ipVersion)) {
        print.err("%s: Unsupported version of IP protocol (LIPver=%d, RIPver=%d)!", __func__,
                  int(request->localIp.ipVersion), int(request->remoteIp.ipVersion));
        return 0;
    }
    // A longer tail is refused anyway. The limit only prevents an overflow in the sums below.
    const u32 tail = std::min(request->protocolDataLen, aaSysComMaxPayload);
    AaMessage copy = AaMessage::create(AASYSCOM_GW_REG_LPM_REQ_MSG, sizeof *request + tail, ipGateway);
    if (copy)
        std::memcpy(copy.payload(), request, offsetof(AaSysComGwRegReqLpm, protocolData) + tail);
    const AaMessage message = ask<AaSysComGwRegRespLpm>(
        __func__, std::move(copy),
        {"%s: AaSysCom comunication init failed!", "%s: Message creation for adding the route failed!",
         "%s: Did not receive the AASYSCOM_GW_REG_LPM_RESP_MSG!"});
    if (!message)
        return 0;
    const auto reply = message.as<AaSysComGwRegRespLpm>();
    if (reply.status == EAaSysComGwStatus_Ok) {
        print.inf("%s: The route registration is successful (id=%u)", __func__, reply.routeId);
    } else if (reply.status == EAaSysComGwStatus_AlreadyExists) {
        print.wrn("%s: The route with id %u already exists.", __func__, reply.routeId);
    } else {
        print.err("%s: The route Registration failed with status %d!", __func__, int(reply.status));
        return discardIncomplete(reply.routeId);
    }
    return reply.routeId;
}

u32 AaSysComGwRemoveRoute(u32 routeId)
{
    const AaMessage reply = ask<AaSysComGwDeRegReply>(
        __func__, AaMessage::with(AASYSCOM_GW_DEREG_REQ_MSG, AaSysComGwDeRegReq{routeId}, ipGateway),
        {"%s: AaSysCom comunication init failed.", "%s: Message creation for removing the route failed.",
         "%s: Did not receive the AASYSCOM_GW_DEREG_REPLY_MSG."});
    if (!reply)
        return 0;
    if (const EAaSysComGwStatus status = reply.as<AaSysComGwDeRegReply>().status) {
        print.err("%s: The route Deregistration failed with status,%d.", __func__, int(status));
        return 0;
    }
    print.inf("%s: The route: %d was deleted.", __func__, int(routeId));
    return 1;
}

u32 AaSysComGwGetIpAddressFromNid(TAaSysComNid node, char* address)
{
    constexpr u32 start = offsetof(AaSysComGwRouteInfoReply, entries);
    constexpr u32 groupWildcard = AaSysComCommon::createMask(8); // of a route to 256 nodes
    if (refuses(__func__, {{!node, "The given nid is invalid."}, {!address, "The address buffer is NULL."}}))
        return 0;
    const AaMessage message = ask<AaSysComGwRouteInfoReply>(
        __func__,
        AaMessage::with(AASYSCOM_GW_ROUTE_INFO_REQ_MSG, AaSysComGwRouteInfoReq{listCookie, 1}, ipGateway),
        {"%s: AaSysCom comunication init failed.", "%s: Could not allocate memory for route info message.",
         "%s: Route info reply not received in expected timeframe."});
    if (!message)
        return 0;
    const auto list = message.as<AaSysComGwRouteInfoReply>();
    if (list.status || !aaFits(message.size(), start, sizeof list.entries, list.routeCount)) {
        print.in(__func__).dbg("Unexpected status 0x%x in route info reply.", list.status);
        return 0;
    }
    print.inf("Number of routes received =%d.", int(list.routeCount));
    for (u32 i = 0; i < list.routeCount; ++i) {
        const auto route = message.as<AaSysComGwRouteInfo>(u32(start + i * sizeof list.entries));
        print.inf("%s: Comparing %d %d\n", __func__, node, aaSysComNid(route.remoteSicad));
        if (aaSysComNid(route.remoteSicad) == node ||
            route.remoteSicad == (aaSysComAddress(0, node) | groupWildcard)) {
            aaCopyText(address, sizeof route.remoteIp.address, route.remoteIp.address);
            return 1;
        }
    }
    return 0;
}

EAaSysComGwStatus AaSysComGwSubscribeForEvents(u32 routeId, TAaSysComSicad subscriber)
{
    return supervise(__func__, {EAaSysComGwRouteSubReqType_Subscribe, routeId, subscriber});
}

EAaSysComGwStatus AaSysComGwUnsubscribeFromEvents(u32 routeId, TAaSysComSicad subscriber)
{
    return supervise(__func__, {EAaSysComGwRouteSubReqType_Unsubscribe, routeId, subscriber});
}

EAaSysComGwStatus AaSysComGwSubscribeForEventsDefRoute(SAaSysComGwIpAddressExt local,
                                                       EAaSysComGwProtocol protocol,
                                                       TAaSysComSicad subscriber, u32 transactionId)
{
    return superviseDefault(
        __func__, {EAaSysComGwRouteSubReqType_Subscribe, local, protocol, subscriber, transactionId});
}

EAaSysComGwStatus AaSysComGwUnsubscribeFromEventsDefRoute(SAaSysComGwIpAddressExt local,
                                                          EAaSysComGwProtocol protocol,
                                                          TAaSysComSicad subscriber, u32 transactionId)
{
    return superviseDefault(
        __func__, {EAaSysComGwRouteSubReqType_Unsubscribe, local, protocol, subscriber, transactionId});
}

u32 GetRouteListCopy(TAaSysComSicad own, void** copy)
{
    const AaSysComGwRouteInfoReq request{listCookie, copy != nullptr};
    const TAaSysComNid node = AaSysComGetOwnNid();
    if (copy)
        *copy = nullptr;
    if (!AaMessage::with(AASYSCOM_GW_ROUTE_INFO_EXT_REQ_MSG, request,
                         node ? aaSysComAddress(AASYSCOM_GW_CPID, node) : ipGateway)
             .send(own)) {
        listPrint.wrn("[%s](%d) Could not allocate memory for route info message.", __func__, __LINE__);
        return 1;
    }
    RouteList list{{.cookie = request.cookie, .details = request.details, .lastFrame = 1}};
    if (const std::string complaint = list.collect(); !complaint.empty()) {
        listPrint.wrn("[%s](%d) %s", __func__, __LINE__, complaint.c_str());
        return 1;
    }
    if (!copy)
        return 0;
    const u32 size = u32(sizeof list.head + list.entries.size() * sizeof list.head.entries);
    auto* block = static_cast<u8*>(AaMemMalloc(size));
    listPrint.in(__func__).dbg("finished %u frames %u bytes error=%u.", list.frames, size, u32(!block));
    if (!block) {
        listPrint.wrn("[%s](%d) Failed to allocate memory for route list copy.", __func__, __LINE__);
        return 1;
    }
    std::memset(block, 0, size);
    std::memcpy(block, &list.head, RouteList::start);
    std::ranges::copy(std::as_bytes(std::span(list.entries)),
                      reinterpret_cast<std::byte*>(block + RouteList::start));
    *copy = block;
    return 0;
}

void FreeRouteListCopy(void** copy)
{
    if (copy && *copy) {
        AaMemUnRef(copy);
        *copy = nullptr;
    }
}
