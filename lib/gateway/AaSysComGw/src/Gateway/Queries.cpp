// Requests that do not change routes: lists, supervision, statistics.
#include "AaConfigRad.h"
#include "AaSysComGwRouteList.h"
#include "Common/Statistics.h"
#include "Gateway.h"
#include "Print.h"

namespace AaSysComGw {

using namespace AaSysComCommon;
using namespace Common;

namespace {

constexpr size_t mostInOneMessage = 909, mostInOneFrame = 398;

// Routes by their ids, then default routes.
std::vector<AaSysComGwRouteInfoExt> listOf(const RouteTable& table)
{
    std::vector<AaSysComGwRouteInfoExt> list;
    for (const auto& [id, route] : table.routes())
        list.push_back({id, route->connectionId, route->localSicad, route->remoteSicad,
                        toIpAddressExt(route->localIp), toIpAddressExt(route->remoteIp), route->protocol,
                        route->retainMsgHeader, route->msgId, 0, route->tcpParameters().route});
    for (const auto& [socket, route] : table.defaultRoutes())
        list.push_back(
            {.localSicad = route.receiver, .localIp = toIpAddressExt(route.localIp), .msgId = route.msgId});
    return list;
}

AaSysComGwRouteInfo shorten(const AaSysComGwRouteInfoExt& entry)
{
    const auto endpoint = [&](const SAaSysComGwIpAddressExt& extended) {
        SAaSysComGwIpAddress result{{}, extended.port};
        if (entry.routeId && aaTextEnds(extended.address, sizeof result.address))
            aaCopyText(result.address, extended.address);
        return result;
    };
    return {entry.routeId,
            entry.fd,
            entry.localSicad,
            entry.remoteSicad,
            endpoint(entry.localIp),
            endpoint(entry.remoteIp),
            entry.protocol,
            entry.retainMsgHeader,
            entry.msgId};
}

bool isValid(const AaSysComGwRouteSupervisionReq& request)
{
    constexpr const char* function = "validateRouteSupervisionRequest";
    if (!request.routeId)
        print.err("%s(): Invalid route id %u!", function, request.routeId);
    else if (!Utils::isValidSubscriber(request.subscriber))
        print.err("%s(): Invalid receiver 0x%x!", function, request.subscriber);
    else if (request.type > EAaSysComGwRouteSubReqType_Unsubscribe)
        print.err("%s(): Invalid request type %u!", function, request.type);
    else
        return true;
    return false;
}

bool validateDefRouteSupervisionRequest(const AaSysComGwDefRouteSupervisionReq& request)
{
    if (request.type > EAaSysComGwRouteSubReqType_Unsubscribe)
        print.in(__func__).wrn("Invalid request type %d.", int(request.type));
    else if (request.protocol != EAaSysComGwProtocol_TCP)
        print.in(__func__).wrn("Invalid protocol type %d. Only TCP is supported.", int(request.protocol));
    else
        return Utils::isValidIPversion(request.localIp) && Utils::isValidSubscriber(request.subscriber);
    return false;
}

// The name in the payload, or NULL if it does not end there.
const char* nameIn(const AaMessage& request)
{
    return aaTextEnds(request.payload(), request.size()) ? reinterpret_cast<const char*>(request.payload())
                                                         : nullptr;
}

} // namespace

// --- Lists

void CNMapGw::handleRouteInfoRequest(AaMessage& message)
{
    const auto request = message.as<AaSysComGwRouteInfoReq>();
    const RouteTable& table = router_.table();
    AaSysComGwRouteInfoReply head{request.cookie, request.details, EAaSysComGwStatus_Ok,
                                  u32(table.routes().size()), u32(table.defaultRoutes().size())};
    std::vector<AaSysComGwRouteInfo> entries;
    if (request.details && (head.routeCount + head.defaultRouteCount > mostInOneMessage ||
                            !hasRoomForList(message, AASYSCOM_GW_CPID)))
        head = {request.cookie, request.details, EAaSysComGwStatus_OutOfMemory};
    else if (request.details)
        std::ranges::transform(listOf(table), std::back_inserter(entries), shorten);
    send(createList(message, head, std::span(std::as_const(entries)), std::max<size_t>(entries.size(), 1)),
         __func__, "AASYSCOM_GW_ROUTE_INFO_REPLY_MSG");
}

void CNMapGw::handleRouteInfoExtRequest(AaMessage& message)
{
    const auto request = message.as<AaSysComGwRouteInfoReq>();
    const auto list = request.details ? listOf(router_.table()) : std::vector<AaSysComGwRouteInfoExt>();
    std::span left(list);
    u32 frames = 0;
    do {
        const bool hasRoom = left.empty() || hasRoomForList(message, AASYSCOM_GW_CPID);
        if (!hasRoom)
            left = {};
        const auto entries = left.first(std::min(left.size(), mostInOneFrame));
        left = left.subspan(entries.size());
        const u32 defaults = u32(std::ranges::count(entries, 0u, &AaSysComGwRouteInfoExt::routeId));
        const AaSysComGwRouteInfoReplyExt head{request.cookie,
                                               request.details,
                                               hasRoom ? EAaSysComGwStatus_Ok : EAaSysComGwStatus_OutOfMemory,
                                               u32(entries.size()) - defaults,
                                               defaults,
                                               left.empty()};
        if (!createList(message, head, entries, entries.size() + 1).send(own_))
            return print.err("%s: Failed to create reply message AASYSCOM_GW_ROUTE_INFO_REPLY_MSG", __func__);
        ++frames;
    } while (!left.empty());
    if (request.details)
        print.in(__func__).dbg("finished send %u of %u routes (%u+%u) in %u replies", u32(list.size()),
                               u32(list.size()), u32(router_.table().routes().size()),
                               u32(router_.table().defaultRoutes().size()), frames);
    else
        print.in(__func__).dbg("finished send without details");
}

// --- Supervision

void CNMapGw::handleRouteSupervisionRequest(AaMessage& message)
{
    const auto request = message.as<AaSysComGwRouteSupervisionReq>();
    const AaSysComGwRouteSupervisionResp reply{
        request, isValid(request) ? router_.superviseRoute(request) : EAaSysComGwStatus_InvalidParameter};
    if (!message.replyWith(AASYSCOM_GW_ROUTE_SUPERVISION_RESP_MSG, reply).send(own_))
        print.err("%s(): Failed to create supervision response message!", __func__);
}

void CNMapGw::handleDefRouteSupervisionRequest(AaMessage& message)
{
    auto request = message.as<AaSysComGwDefRouteSupervisionReq>();
    SAaSysComGwIpAddressExt& endpoint = request.localIp;
    endpoint.address[sizeof endpoint.address - 1] = '\0';
    AaSysComGwDefRouteSupervisionResp reply{request.transactionId, EAaSysComGwStatus_InvalidParameter};
    sockaddr_storage local{};
    if (validateDefRouteSupervisionRequest(request))
        reply.status =
            Utils::convertLocalIpAddressToBinary(endpoint.ipVersion, endpoint.address, endpoint.port, &local);
    if (!reply.status)
        reply.status = router_.superviseDefaultRoute(request, local);
    if (!message.replyWith(AASYSCOM_GW_DEF_ROUTE_SUPERVISION_RESP_MSG, reply).send(own_))
        print.in(__func__).wrn("Failed to create supervision response message, size=%zu request=%p.",
                               sizeof reply, message.get());
}

// --- Statistics

void CNMapGw::handleStatisticsRequest(AaMessage& message)
{
    if (!message.as<u32>()) {
        CNMapGwStatistics::instance().disable();
        print.inf("handleStatisticsRequest(): GW statistics gathering disabled");
    } else if (AaConfigRadGetValue(statisticsParameter) == 1) {
        CNMapGwStatistics::instance().enable();
    } else {
        print.wrn("%s() %d: Request to enable statistics received, but rad flag %d not set.", __func__,
                  __LINE__, int(statisticsParameter));
    }
}

void CNMapGw::handleStatisticsGet(AaMessage& message)
{
    const char* name = nameIn(message);
    if (!name)
        return refuse(message);
    const u32 value = CNMapGwStatistics::instance().getByName(name);
    print.inf("%s: Get statistics %s = %d", __func__, name, int(value));
    send(message.replyWith(AASYSCOM_GW_STATS_GET_RESP_MSG, value), __func__, "AASYSCOM_GW_STATS_GET_REQ_MSG");
}

void CNMapGw::handleStatisticsGetMeasurements(AaMessage& message)
{
    using Printed = unsigned long long;
    const char* name = nameIn(message);
    if (!name)
        return refuse(message);
    const AaSysComGwStatsMeasurements values = CNMapGwStatistics::instance().getMeasurmentsByName(name);
    print.inf("%s: Get measurment statistics %s: min %llu, max: %llu, avr %llu, last %llu", __func__, name,
              Printed(values.min), Printed(values.max), Printed(values.average), Printed(values.last));
    send(message.replyWith(AASYSCOM_GW_STATS_GETMEASUREMENTS_RESP_MSG, values), __func__,
         "AASYSCOM_GW_STATS_GETMEASUREMENTS_RESP_MSG");
}

void CNMapGw::handleStatisticsReset(AaMessage& message)
{
    const char* name = nameIn(message);
    if (!name)
        return refuse(message);
    CNMapGwStatistics::instance().resetByName(name);
    print.inf("%s: Reset statistics for %s", __func__, name);
}

} // namespace AaSysComGw
