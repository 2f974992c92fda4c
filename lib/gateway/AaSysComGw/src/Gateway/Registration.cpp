// Requests that add and remove routes. Each handler uses a copy of the request; only tails are read from the
// message itself.
#include "AaClock.h"
#include "AaConfigRad.h"
#include "AaSysComMsg.h"
#include "Gateway.h"
#include "Print.h"

namespace AaSysComGw {

using namespace AaSysComCommon;
using Common::Utils;

namespace {

EAaSysComGwStatus validate(const char* function, EAaSysComGwProtocol protocol,
                           std::initializer_list<TAaSysComSicad> addresses)
{
    if (protocol == EAaSysComGwProtocol_Unknown || protocol >= EAaSysComGwProtocol_Last) {
        print.wrn("%s(): Invalid protocol %d.", function, int(protocol));
        return EAaSysComGwStatus_InvalidProtocol;
    }
    for (const TAaSysComSicad address : addresses)
        if (!aaSysComNid(address) || !aaSysComCpid(address)) {
            print.wrn("%s(): Invalid SIC address 0x%08x.", function, address);
            return EAaSysComGwStatus_InvalidParameter;
        }
    return EAaSysComGwStatus_Ok;
}

template <class Endpoint>
Endpoint& endText(Endpoint& endpoint)
{
    endpoint.address[sizeof endpoint.address - 1] = '\0';
    return endpoint;
}

// Returns true if the port was in the upper half of the word.
bool normalise(SAaSysComGwIpAddress& endpoint)
{
    endText(endpoint);
    if (endpoint.port <= UINT16_MAX)
        return false;
    endpoint.port /= toUpperHalf(1);
    return true;
}

bool normalise(AaSysComGwRegReq& request)
{
    const bool local = normalise(request.localIp), remote = normalise(request.remoteIp);
    return local || remote;
}

SAaSysComGwIpAddressExt extend(const SAaSysComGwIpAddress& endpoint)
{
    SAaSysComGwIpAddressExt extended{{}, endpoint.port, EAaSysComGwIpVer_IPv4};
    std::ranges::copy(endpoint.address, extended.address);
    return extended;
}

const SAaSysComGwIpAddressExt& extend(const SAaSysComGwIpAddressExt& endpoint)
{
    return endpoint;
}

// For requests without a prefix length. The remote address determines it.
template <class Request>
AaSysComGwRegReqLpm withPrefix(const Request& request)
{
    return {request.localSicad,
            request.remoteSicad,
            getMaskLenFromWildcards(request.remoteSicad),
            extend(request.localIp),
            extend(request.remoteIp),
            request.protocol,
            request.retainMsgHeader,
            request.msgId};
}

const AaSysComGwRegReqLpm& withPrefix(const AaSysComGwRegReqLpm& request)
{
    return request;
}

EAaSysComGwStatus convert(const char* function, const AaSysComGwRegReqLpm& request,
                          CAaSysComGwRouteEntry& route)
{
    const SAaSysComGwIpAddressExt &local = request.localIp, &remote = request.remoteIp;
    if (const auto status = Utils::convertLocalIpAddressToBinary(local.ipVersion, local.address, local.port,
                                                                 &route.localIp)) {
        print.wrn("%s(): Local IP is not valid in registration.", function);
        return status;
    }
    if (const auto status =
            Utils::convertIpAddressToBinary(remote.ipVersion, remote.address, remote.port, &route.remoteIp)) {
        print.wrn("%s(): Remote IP is not valid in registration.", function);
        return status;
    }
    route.localSicad = request.localSicad;
    route.remoteSicad = request.remoteSicad | createMask(request.remoteSicMaskLen);
    route.remoteSicValidBits = request.remoteSicMaskLen;
    route.protocol = request.protocol;
    route.retainMsgHeader = request.retainMsgHeader;
    route.msgId = TAaSysComMsgId(request.msgId);
    route.anyLocalPort = local.port == 0;
    return EAaSysComGwStatus_Ok;
}

void printTcpFailure(EAaSysComGwStatus status)
{
    print.wrn("%s(): Failed to add additional TCP parameters, status=%d.", "setTcpParameters", int(status));
}

} // namespace

// --- Routes

CNMapGw::Outcome CNMapGw::registerRoute(const char* function, const Registration& registration)
{
    const AaSysComGwRegReqLpm& request = registration.fields;
    if (const auto status = validate(function, request.protocol, {request.localSicad, request.remoteSicad}))
        return {status};
    if (request.remoteSicMaskLen > sicBits) {
        print.err("Route request: Remote SIC mask length is out of the range, remoteSicMaskLen=%u.",
                  request.remoteSicMaskLen);
        return {EAaSysComGwStatus_InvalidParameter};
    }
    const auto route = std::make_shared<CAaSysComGwRouteEntry>();
    if (const auto status = convert(function, request, *route))
        return {status};
    route->sixteenBitPorts = registration.sixteenBitPorts;
    if (route->protocol == EAaSysComGwProtocol_TCP)
        route->protocolData = fillTcpParameters(registration.tail, route->retainMsgHeader);

    u32 routeId = 0;
    const EAaSysComGwStatus status = router_.addRoute(route, routeId);
    router_.printRoutes();
    if (status) {
        print.wrn("%s(): Failed to add route, LSIC=0x%x, RSIC=0x%x, protocol=%d, status=%d.", function,
                  route->localSicad, route->remoteSicad, int(route->protocol), int(status));
        return {status, routeId};
    }
    return {completeRoute(*route), routeId, Common::Endpoint(route->localIp).port};
}

// If this fails, the route stays, and the requester gets its id.
EAaSysComGwStatus CNMapGw::completeRoute(const CAaSysComGwRouteEntry& route)
{
    constexpr const char* function = "addHopForReRouting";
    if (route.protocol == EAaSysComGwProtocol_TCP)
        if (const auto status = router_.getTransport(route.protocol)->addClient(route)) {
            printTcpFailure(status);
            return status;
        }
    if (!AaConfigRadGetValue(rerouteParameter))
        return EAaSysComGwStatus_Ok;
    print.inf("%s(): Adding a message re-direction hop for destination 0x%x.", function, route.remoteSicad);
    if (router_.addReroutingHop(route.routeId, route.remoteSicad))
        return EAaSysComGwStatus_Ok;
    print.wrn("%s(): Hop registration (message re-routing) for destination 0x%x failed.", function,
              route.remoteSicad);
    return EAaSysComGwStatus_InternalError;
}

void CNMapGw::handleRegistration(AaMessage& message)
{
    auto request = message.as<AaSysComGwRegReq>();
    const bool sixteenBitPorts = normalise(request);
    const Outcome outcome = registerRoute(__func__, {withPrefix(request), {}, sixteenBitPorts});
    AaSysComGwRegReply reply{request, outcome.status, outcome.routeId,
                             outcome.localPort(request.localIp.port)};
    if (const auto route = router_.table().findRouteWithID(outcome.routeId); route && route->sixteenBitPorts)
        for (u32* port : {&reply.request.localIp.port, &reply.request.remoteIp.port, &reply.localPort})
            *port = toUpperHalf(*port);
    send(message.replyWith(AASYSCOM_GW_REG_REPLY_MSG, reply), __func__, "AASYSCOM_GW_REG_REPLY_MSG");
}

void CNMapGw::handleTcpRegistration(AaMessage& message)
{
    auto request = message.as<AaSysComGwRegTcpReq>();
    normalise(request.route);
    Outcome outcome{EAaSysComGwStatus_InvalidProtocol};
    if (request.route.protocol == EAaSysComGwProtocol_TCP)
        outcome = registerRoute(__func__,
                                {withPrefix(request.route),
                                 message.bytes().subspan(sizeof request.route, sizeof request.parameters)});
    else
        print.wrn("%s(): Invalid protocol %d.", __func__, int(request.route.protocol));
    send(message.replyWith(AASYSCOM_GW_REG_TCP_REPLY_MSG,
                           AaSysComGwRegTcpReply{request, outcome.status, outcome.routeId}),
         __func__, "AASYSCOM_GW_REG_TCP_REPLY_MSG");
}

template <class Request, class Reply>
void CNMapGw::registerWithTail(AaMessage& message, const char* function, const char* complaint)
{
    const auto tail = tailOf<Request>(message);
    if (!tail)
        return refuse(message);
    auto request = message.as<Request>();
    endText(request.localIp);
    endText(request.remoteIp);
    const Outcome outcome = registerRoute(function, {withPrefix(request), *tail});
    auto reply = replyRepeating<Reply>(request);
    reply.status = outcome.status;
    reply.routeId = outcome.routeId;
    reply.localPort = outcome.localPort(request.localIp.port);
    if (!createReplyWithTail(message, reply, *tail).send(own_))
        print.err("%s: %s", function, complaint);
}

void CNMapGw::handleExtRegistration(AaMessage& message)
{
    registerWithTail<AaSysComGwRegReqExt, AaSysComGwRegRespExt>(
        message, __func__, "Failed to create reply message AASYSCOM_GW_REG_REPLY_MSG");
}

void CNMapGw::handleLpmRegistration(AaMessage& message)
{
    registerWithTail<AaSysComGwRegReqLpm, AaSysComGwRegRespLpm>(
        message, __func__, "Failed to create AASYSCOM_GW_REG_LPM_RESP_MSG message");
}

// --- Default routes

EAaSysComGwStatus CNMapGw::registerDefaultRoute(const char* function, CAaSysComGwDefRouteEntry& route,
                                                const SAaSysComGwIpAddressExt& local,
                                                std::span<const u8> tail)
{
    if (const auto status = validate(function, route.protocol, {route.receiver}))
        return status;
    if (const auto status =
            Utils::convertLocalIpAddressToBinary(local.ipVersion, local.address, local.port, &route.localIp))
        return status;
    CNMapGwAbstractTransport* transport = router_.getTransport(route.protocol);
    std::optional<TcpParameters> tcp;
    if (route.protocol == EAaSysComGwProtocol_TCP && transport) {
        if (tcp = readTcpParameters(fillTcpParameters(tail, ERetainMsgHeader_No)); !tcp) {
            print.wrn("%s(): Invalid length of protocol data, len=%u.", "areValidTcpParams",
                      u32(tail.size()));
            return EAaSysComGwStatus_InvalidParameter;
        }
        if (const auto status =
                transport->validateRequestParameters(route.protocol, ERetainMsgHeader_No, tcp->route))
            return status;
        if (!isServerRouteType(tcp->route.routeType)) { // requesters rely on this status
            print.wrn("%s(): Default TCP route can be added as server only, status=%d.", function,
                      int(EAaSysComGwStatus_Ok));
            return EAaSysComGwStatus_Ok;
        }
    }

    bool updated = false;
    EAaSysComGwStatus status = router_.addDefaultRoute(route, updated);
    router_.printRoutes();
    if (status)
        print.wrn("%s(): Failed to add default route, receiver=0x%x, protocol=%d, status=%d.", function,
                  route.receiver, int(route.protocol), int(status));
    if (status || !tcp)
        return status;
    status =
        updated ? transport->updateDefaultReceiver(route, *tcp) : transport->addDefaultReceiver(route, *tcp);
    if (!status)
        return status;
    printTcpFailure(status);
    return EAaSysComGwStatus_InvalidParameter;
}

void CNMapGw::handleDefRouteRegistration(AaMessage& message)
{
    auto request = message.as<AaSysComGwDefRouteRegReq>();
    CAaSysComGwDefRouteEntry route{{}, request.protocol, request.receiver, TAaSysComMsgId(request.msgId)};
    route.sixteenBitPorts = normalise(request.localIp);
    const EAaSysComGwStatus status = registerDefaultRoute(__func__, route, extend(request.localIp), {});

    // The reply has its port in the upper half of the word if the default route that now serves the socket
    // was requested in this way.
    SInSocketKey socket(route.localIp, route.protocol);
    const CAaSysComGwDefRouteEntry* serving = router_.table().getDefaultRoute(socket);
    socket.endpoint.address = {};
    if (!serving)
        serving = router_.table().getDefaultRoute(socket);
    if (serving && serving->sixteenBitPorts)
        request.localIp.port = toUpperHalf(request.localIp.port);
    send(message.replyWith(AASYSCOM_GW_REG_DEF_ROUTE_REPLY_MSG,
                           AaSysComGwDefRouteRegReply{request, status, request.localIp.port}),
         __func__, "AASYSCOM_GW_REG_DEF_ROUTE_REPLY_MSG");
}

void CNMapGw::handleDefRouteExtRegistration(AaMessage& message)
{
    const auto tail = tailOf<AaSysComGwDefRouteRegReqExt>(message);
    if (!tail)
        return refuse(message);
    auto request = message.as<AaSysComGwDefRouteRegReqExt>();
    CAaSysComGwDefRouteEntry route{{}, request.protocol, request.receiver, TAaSysComMsgId(request.msgId)};
    route.extended = true;
    const EAaSysComGwStatus status = registerDefaultRoute(__func__, route, endText(request.localIp), *tail);
    auto reply = replyRepeating<AaSysComGwDefRouteRegRespExt>(request);
    reply.status = status;
    reply.localPort = request.localIp.port;
    send(createReplyWithTail(message, reply, *tail), __func__, "AASYSCOM_GW_REG_DEF_ROUTE_REPLY_MSG");
}

// --- Removal

void CNMapGw::handleRegistrationRemoval(AaMessage& message)
{
    const u32 routeId = message.as<AaSysComGwDeRegReq>().routeId;
    print.inf("Received request to remove route ID%d (sender=0x%08x)", int(routeId), message.sender());
    if (!router_.removeReroutingHop(routeId))
        print.wrn("Failed to remove rerouting hop for route ID%d", int(routeId));
    EAaSysComGwStatus status = router_.removeRoute(routeId);
    router_.printRoutes();
    if (status == EAaSysComGwStatus_RouteNotFound) {
        print.wrn("Could not find route with ID%d, cannot remove registration", int(routeId));
        status = EAaSysComGwStatus_Ok;
    }
    send(message.replyWith(AASYSCOM_GW_DEREG_REPLY_MSG, AaSysComGwDeRegReply{routeId, status}), __func__,
         "AASYSCOM_GW_DEREG_REPLY_MSG");
}

// Sends the reply later, when the peers have noticed the removal. The gateway itself must not wait, because
// its queue would fill up.
void CNMapGw::handleDeregisterAllRequest(AaMessage& message)
{
    constexpr u64 settlingTime = 250 * aaMillisecond;
    print.inf("Received request to remove all routes from 0x%x", message.sender());
    const EAaSysComGwStatus status = router_.removeAllRoutes();
    heldReplies_.push_back(
        {aaNow() + settlingTime, message.replyWith(AASYSCOM_GW_DEREG_ALL_RESP_MSG, status)});
}

} // namespace AaSysComGw
