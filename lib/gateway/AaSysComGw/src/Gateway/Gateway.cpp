#include "Gateway.h"
#include "AaClock.h"
#include "AaConfigRad.h"
#include "AaSysComInternal.h"
#include "AaSysComMsg.h"
#include "Common/Statistics.h"
#include "IPC.h"
#include "Print.h"

namespace AaSysComGw {

namespace {

using Dur = EAaSysComGwDur;
using Count = EAaSysComGwCount;

void printHeader(const std::string& text, const AaMessage& message)
{
    print.wrn("%s ID=0x%X RCV=0x%08X SND=0x%08X LEN=0x%X", text.c_str(), message.id(), message.receiver(),
              message.sender(), message.size());
}

// For messages that any process or peer can send.
void printRefused(const char* text, const AaMessage& message,
                  std::source_location line = std::source_location::current())
{
    if (aaSysComShouldLogRefusal(message.get(), line))
        printHeader(text, message);
}

// The reply to a request that is too short: zeros, and the status if it has one.
struct Refusal {
    u32 size = 0; // 0: the request has no reply
    std::optional<u32> statusOffset;
};
template <class Reply>
constexpr Refusal refusal{sizeof(Reply), offsetof(Reply, status)};

AaMessage awaitCreateMessage()
{
    constexpr u32 patienceUs = 10'000'000;
    for (;;) {
        AaMessage message = AaMessage::receive(patienceUs);
        if (message.id() == AASYSCOM_GW_CREATE_MSG)
            return message;
        if (message)
            printHeader("Unknown msg received when waiting only AASYSCOM_GW_CREATE_MSG, discarding", message);
        else
            print.wrn("nmap_gw: create message not received yet");
    }
}

} // namespace

struct CNMapGw::Request {
    TAaSysComMsgId id;
    u32 leastPayload;
    void (CNMapGw::*handle)(AaMessage&);
    Refusal refusal;
    std::optional<std::pair<Dur, Count>> statistics;
};

std::span<const CNMapGw::Request> CNMapGw::requests()
{
    using G = CNMapGw;
    constexpr std::pair registration{Dur::Registration, Count::Registrations};
    constexpr std::pair defRegistration{Dur::DefRegistration, Count::DefRegistrations};
    constexpr std::pair routeInfo{Dur::RouteInfo, Count::RouteInfos};
    constexpr u32 leastName = sizeof "";
    static constexpr Request table[] = {
        {AASYSCOM_GW_REG_REQ_MSG, sizeof(AaSysComGwRegReq), &G::handleRegistration,
         refusal<AaSysComGwRegReply>, registration},
        {AASYSCOM_GW_REG_TCP_REQ_MSG, sizeof(AaSysComGwRegTcpReq), &G::handleTcpRegistration,
         refusal<AaSysComGwRegTcpReply>, registration},
        {AASYSCOM_GW_REG_EXT_REQ_MSG, offsetof(AaSysComGwRegReqExt, protocolData), &G::handleExtRegistration,
         refusal<AaSysComGwRegRespExt>, registration},
        {AASYSCOM_GW_REG_LPM_REQ_MSG, offsetof(AaSysComGwRegReqLpm, protocolData), &G::handleLpmRegistration,
         refusal<AaSysComGwRegRespLpm>, registration},
        {AASYSCOM_GW_REG_DEF_ROUTE_REQ_MSG, sizeof(AaSysComGwDefRouteRegReq), &G::handleDefRouteRegistration,
         refusal<AaSysComGwDefRouteRegReply>, defRegistration},
        {AASYSCOM_GW_REG_DEF_ROUTE_EXT_REQ_MSG, offsetof(AaSysComGwDefRouteRegReqExt, protocolData),
         &G::handleDefRouteExtRegistration, refusal<AaSysComGwDefRouteRegRespExt>, defRegistration},
        {AASYSCOM_GW_DEREG_REQ_MSG,
         sizeof(AaSysComGwDeRegReq),
         &G::handleRegistrationRemoval,
         refusal<AaSysComGwDeRegReply>,
         {{Dur::Deregistration, Count::Deregistrations}}},
        {AASYSCOM_GW_DEREG_ALL_REQ_MSG,
         0,
         &G::handleDeregisterAllRequest,
         {},
         {{Dur::DeregAll, Count::DeregAlls}}},
        {AASYSCOM_GW_ROUTE_INFO_REQ_MSG, sizeof(AaSysComGwRouteInfoReq), &G::handleRouteInfoRequest,
         refusal<AaSysComGwRouteInfoReply>, routeInfo},
        {AASYSCOM_GW_ROUTE_INFO_EXT_REQ_MSG, sizeof(AaSysComGwRouteInfoReq), &G::handleRouteInfoExtRequest,
         refusal<AaSysComGwRouteInfoReplyExt>, routeInfo},
        {AASYSCOM_GW_ROUTE_SUPERVISION_REQ_MSG,
         sizeof(AaSysComGwRouteSupervisionReq),
         &G::handleRouteSupervisionRequest,
         refusal<AaSysComGwRouteSupervisionResp>,
         {{Dur::RouteSupervision, Count::RouteSupervisions}}},
        {AASYSCOM_GW_DEF_ROUTE_SUPERVISION_REQ_MSG,
         sizeof(AaSysComGwDefRouteSupervisionReq),
         &G::handleDefRouteSupervisionRequest,
         refusal<AaSysComGwDefRouteSupervisionResp>,
         {{Dur::DefRouteSupervision, Count::DefRouteSupervisions}}},
        {AASYSCOM_GW_STATS_REQ_MSG, sizeof(u32), &G::handleStatisticsRequest},
        {AASYSCOM_GW_STATS_GET_REQ_MSG, leastName, &G::handleStatisticsGet, {sizeof(u32)}},
        {AASYSCOM_GW_STATS_GETMEASUREMENTS_REQ_MSG,
         leastName,
         &G::handleStatisticsGetMeasurements,
         {sizeof(AaSysComGwStatsMeasurements)}},
        {AASYSCOM_GW_STATS_RESET_REQ_MSG, leastName, &G::handleStatisticsReset}};
    return table;
}

std::vector<AaServer::Row> CNMapGw::rows()
{
    std::vector<AaServer::Row> rows;
    for (const Request& request : requests())
        rows.push_back({request.id, request.leastPayload, [this, &request](AaMessage& message) {
                            if (!request.statistics)
                                return (this->*request.handle)(message);
                            const CNMapGwStatistics::Measured measured(request.statistics->first);
                            (this->*request.handle)(message);
                            CNMapGwStatistics::instance().increment(request.statistics->second);
                        }});
    return rows;
}

CNMapGw::CNMapGw(TAaSysComSicad own) : own_(own), router_(own), server_(print, "AaSysComGw", rows())
{
    server_.onUnknown = [](AaMessage& message) { printRefused("Unknown message received", message); };
    server_.onShort = [this](AaMessage& message) { refuse(message); };
    if (AaConfigRadGetValue(statisticsParameter) == 1)
        CNMapGwStatistics::instance().enable();
}

void CNMapGw::send(AaMessage reply, const char* function, const char* name) const
{
    if (!reply.send(own_))
        print.err("%s: Failed to create reply message %s", function, name);
}

void CNMapGw::refuse(AaMessage& request)
{
    printRefused("Incomplete request received", request);
    const Refusal& refusal = std::ranges::find(requests(), request.id(), &Request::id)->refusal;
    if (!refusal.size)
        return;
    AaMessage reply = request.createReply(TAaSysComMsgId(request.id() + 1), refusal.size);
    if (reply && refusal.statusOffset)
        aaStore(reply.payload() + *refusal.statusOffset, EAaSysComGwStatus_InvalidParameter);
    reply.send(own_);
}

// Uses IPC_receive, because SysCom's own receive call would process messages that only pass through.
AaMessage CNMapGw::receive()
{
    while (!heldReplies_.empty() && heldReplies_.front().due <= aaNow()) {
        send(std::move(heldReplies_.front().reply), "handleDeregisterAllRequest",
             "AASYSCOM_GW_DEREG_ALL_RESP_MSG");
        heldReplies_.pop_front();
    }
    u32 size = 0;
    void* buffer;
    if (heldReplies_.empty()) [[likely]] {
        buffer = IPC_receive(&size);
    } else {
        const u64 due = heldReplies_.front().due;
        buffer = IPC_receiveWithTimeout(u32((due - std::min(due, aaNow())) / aaMillisecond + 1), &size);
    }
    if (!buffer) [[unlikely]] {
        if (IPC_msgQueueLengthGet(AaProEuCurrent()) == UINT32_MAX) // the queue no longer exists
            server_.stop();
    } else if (size < aaSysComHeaderSize || aaMsg::length(buffer) > size) [[unlikely]] {
        print.wrn("%s: Discarding %u bytes that are no SysCom message", __func__, size);
        IPC_msgBufFree(&buffer);
    }
    return AaMessage(buffer);
}

void CNMapGw::runLegacy()
{
    while (!server_.isOver())
        if (AaMessage message = receive())
            handleMessages(message);
    heldReplies_.clear();
    router_.removeAllRoutes();
    router_.terminate();
}

void CNMapGw::handleMessages(AaMessage& message)
{
    const CNMapGwStatistics::Measured measured(Dur::Handling);
    const TAaSysComSicad receiver = message.receiver();
    if (aaMsg::isLarge(message.get())) [[unlikely]] // it is no request and cannot be sent
        printRefused("Invalid message received", message);
    else if (receiver == own_ || receiver == aaSysComAddress(aaSysComCpid(own_), AASYSCOM_NODE_LOCAL))
        server_.dispatch(message);
    else
        handleOutgoing(message);
}

bool CNMapGw::isValidOutgoingMsg(const AaMessage& message) const
{
    if (aaSysComNid(message.receiver()) != aaSysComNid(own_)) [[likely]] {
        if (aaSysComCpid(message.receiver()) != AASYSCOM_CP_RCVONLY)
            return true;
        print.wrn(
            "Msg receiver Cpid is AASYSCOM_CP_RCVONLY (0xfffd) which is disallowed for message sending");
        return false;
    }
    const bool reroutes = AaConfigRadGetValue(rerouteParameter) != 0;
    print.in(__func__).dbg(
        reroutes
            ? "Msg receiver nid is the same as our own, allowed as message re-directionn is enabled"
            : "Msg receiver nid is the same as our own, this is an invalid msg. (Rerouting is not enabled)");
    return reroutes;
}

void CNMapGw::handleOutgoing(AaMessage& message)
{
    const CNMapGwStatistics::Measured measured(Dur::Output);
    if (!isValidOutgoingMsg(message)) [[unlikely]]
        return printRefused("Invalid message received", message);
    CNMapGwStatistics& statistics = CNMapGwStatistics::instance();
    const EAaSysComGwStatus status = router_.routeOutgoingMsg(message);
    if (!status) [[likely]]
        return statistics.increment(Count::Output);
    if (aaSysComShouldLogLoss(message.get()))
        printHeader("Failed to route outgoing message! " + Common::Utils::getHelpInfo(status), message);
    statistics.increment(Count::DeliveryFailed);
    if (status == EAaSysComGwStatus_RouteNotFound)
        statistics.increment(Count::NoRoute);
    reportUndelivered(std::move(message), status);
}

u32 aaSysComGw(void*)
{
    constexpr u32 maxPduSize = 0xFFFF;
    AaMessage create = awaitCreateMessage();
    const TAaSysComSicad own = create.receiver(), starter = create.sender();
    create.reset();
    // Never destroyed: the transports' threads use it, and this one may be ended before them.
    static CNMapGw* gateway;
    gateway = new CNMapGw(own);
    print.inf("AaSysCom Gw identification (0x%x) acquired from (0x%x)", own, starter);
    AaSysComLinkRegister(aaSysComCpid(own), aaSysComCpid(own), 0, 0, maxPduSize);
    AaMessage::create(AASYSCOM_GW_READY_IND_MSG, sizeof(u32), starter).send(own);
    gateway->runLegacy();
    return 0;
}

} // namespace AaSysComGw
