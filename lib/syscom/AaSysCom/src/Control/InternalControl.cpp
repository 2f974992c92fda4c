// This EU changes the node's links for all processes. It serves only EUs of its own node, because a request
// from outside could close the links to all other nodes.
#include "AaMem.h"
#include "AaServiceEu.h"
#include "AaSysComInternal.h"
#include "AaSysComLinkInternal.h"
#include "AaSysComStart.h"
#include "IPC.h"
#include "Print.h"
#include <algorithm>

namespace {

constexpr AaLightPrint controlPrint{aaRadKey("AaSysComControl")};
constexpr const char* euName = "AaSysComInternalControl";

// False when the reply can't be created.
bool reply(const AaMessage& request, const void* payload, u32 size)
{
    AaMessage message = request.createReply(u16(request.id() + 1), size);
    if (message && size)
        std::memcpy(message.payload(), payload, size);
    return message.send();
}

void hopAdded(const AaMessage& request)
{
    const auto hop = request.as<SAaSysComLinkHopAddedReq>();
    AaSysComLinkHopAddedImpl(hop.linkId, hop.destination, hop.isBind);
    reply(request, nullptr, 0);
}

void hopRemoved(const AaMessage& request)
{
    const auto hop = request.as<SAaSysComLinkHopRemovedReq>();
    AaSysComLinkHopRemovedImpl(hop.nodeId, hop.linkId);
    reply(request, nullptr, 0);
}

void copyRoutes(const AaMessage& request)
{
    u16 count = 0;
    SAaSysComUdsLinkRoute* routes = AaSysComLinkUdsRouteListCopyImp(&count);
    constexpr u32 most = aaSysComMaxPayload / sizeof(SAaSysComUdsLinkRoute);
    if (count > most)
        controlPrint.in(euName).wrn("Max payload size exceeded. List entry count limited from %u to %u",
                                    count, most);
    const u32 copied = routes ? std::min<u32>(count, most) : 0;
    if (!reply(request, routes, u32(copied * sizeof(SAaSysComUdsLinkRoute))))
        controlPrint.wrn("%s: AaSysComMsgCreateReply for AASYSCOM_UDSLINK_ROUTESLIST_COPY_RESP_MSG failed.",
                         euName);
    if (routes)
        AaMemUnRef(&routes);
}

void socketStatistics(const AaMessage& request)
{
    SAaSysComLinkSocketStatsResp response{};
    response.nodeId = request.as<u16>();
    response.found = AaSysComLinkGetSocketStats(response.nodeId, &response.stats);
    reply(request, &response, sizeof response);
}

void addRoute(const AaMessage& request)
{
    SAaSysComUdsLinkRouteRegResp response{request.as<SAaSysComUdsLinkRouteRegReq>(), 0, 0};
    EAaSysComUdsLinkStatus status = EAaSysComUdsLinkStatus_Failed;
    response.routeId = AaSysComLinkAddUdsRouteImp(&response.request, &status);
    response.status = status;
    reply(request, &response, sizeof response);
}

void removeRoute(const AaMessage& request)
{
    const u32 routeId = request.as<u32>();
    const SAaSysComUdsLinkRouteDeregResp response{routeId, request.size() < sizeof routeId
                                                               ? EAaSysComUdsLinkStatus_Failed
                                                               : AaSysComLinkRemoveUdsRouteImp(routeId)};
    if (!reply(request, &response, sizeof response))
        controlPrint.wrn("%s: AaSysComMsgCreateReply for AASYSCOM_UDS_LINK_ROUTE_DEREG_RESP_MSG failed.",
                         euName);
}

// Returns true if the EU that owns the sender's address has queued the message. Messages from other nodes are
// queued by a link's EU, even if their header contains a sender on this node.
bool isFromThisNode(const void* message)
{
    return aaSysComOwnerHere(aaMsg::sender(message)) == IPC_sender(message);
}

template <void (*serve)(const AaMessage&)>
void forThisNode(AaMessage& request)
{
    if (controlPrint.isOn())
        AaSysComMsgHeaderPrint(Dbg, controlPrint.featureId, "AaSysComInternalControl(): message received",
                               request.get());
    if (isFromThisNode(request.get()))
        serve(request);
    else
        controlPrint.wrn("%s: request 0x%04X from 0x%08X is not of this node - destroyed.", euName,
                         request.id(), request.sender());
}

void AaSysComInternalControl()
{
    AaServer server(
        controlPrint, euName,
        {
            {AASYSCOM_LINK_HOP_ADDED_REQ_MSG, sizeof(SAaSysComLinkHopAddedReq), forThisNode<hopAdded>},
            {AASYSCOM_LINK_HOP_REMOVED_REQ_MSG, sizeof(SAaSysComLinkHopRemovedReq), forThisNode<hopRemoved>},
            {AASYSCOM_UDSLINK_ROUTESLIST_COPY_REQ_MSG, 0, forThisNode<copyRoutes>},
            {AASYSCOM_LINK_SOCKET_STATS_REQ_MSG, sizeof(u16), forThisNode<socketStatistics>},
            {AASYSCOM_UDS_LINK_ROUTE_REG_REQ_MSG, sizeof(SAaSysComUdsLinkRouteRegReq), forThisNode<addRoute>},
            {AASYSCOM_UDS_LINK_ROUTE_DEREG_REQ_MSG, 0, forThisNode<removeRoute>},
        });
    server.onUnknown = [](AaMessage& message) {
        controlPrint.wrn("%s: no support for received msgId(0x%04X) - destroyed.", euName, message.id());
    };
    server.run();
}

constinit AaServiceEu
    controlEu({euName, {AASYSCOM_INTERNAL_CONTROL_CPID}, 2048, 7, EAaProEuSchedulingPolicy_RealTime},
              AaSysComInternalControl);

} // namespace

void AaSysComInternalControlInit()
{
    const AaServiceEu::Start result = controlEu.start();
    if (result == AaServiceEu::Start::NoEu)
        controlPrint.wrn("%s: AaSysComInternalControl creation failed!", euName);
    else if (result == AaServiceEu::Start::NoCpid)
        controlPrint.wrn("%s: registration failed.", euName);
}
