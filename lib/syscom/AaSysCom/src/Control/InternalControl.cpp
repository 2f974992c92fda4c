// The EU that changes the links of the node, on behalf of every process. It serves EUs of its own node only:
// a request from outside could close the ways to all other nodes.
#include "AaMem.h"
#include "AaSysComInternal.h"
#include "AaSysComLinkInternal.h"
#include "AaSysComStart.h"
#include "IPC.h"
#include "Print.h"
#include <algorithm>

namespace {

constexpr AaFeaturePrint controlPrint{aaRadKey("AaSysComControl")};
constexpr const char* euName = "AaSysComInternalControl";

// Sends a reply with this payload. False when it can't be created.
bool reply(const void* request, const void* payload, u32 size)
{
    void* message = AaSysComMsgCreateReply(u16(aaMsg::id(request) + 1), size, request);
    if (!message)
        return false;
    if (size)
        std::memcpy(aaMsg::payload(message), payload, size);
    AaSysComMsgSend(&message);
    return true;
}

void hopAdded(const void* request, const u8* payload)
{
    const auto hop = aaLoad<SAaSysComLinkHopAddedReq>(payload);
    AaSysComLinkHopAddedImpl(hop.linkId, hop.destination, hop.isBind);
    reply(request, nullptr, 0);
}

void hopRemoved(const void* request, const u8* payload)
{
    const auto hop = aaLoad<SAaSysComLinkHopRemovedReq>(payload);
    AaSysComLinkHopRemovedImpl(hop.nodeId, hop.linkId);
    reply(request, nullptr, 0);
}

void copyRoutes(const void* request, const u8*)
{
    u16 count = 0;
    SAaSysComUdsLinkRoute* routes = AaSysComLinkUdsRouteListCopyImp(&count);
    constexpr u32 most = aaSysComMaxPayload / sizeof(SAaSysComUdsLinkRoute);
    if (count > most)
        LightLoggerLogWarning(controlPrint.featureId, euName, nullptr,
                              "Max payload size exceeded. List entry count limited from %u to %u", count,
                              most);
    const u32 copied = routes ? std::min<u32>(count, most) : 0;
    if (!reply(request, routes, u32(copied * sizeof(SAaSysComUdsLinkRoute))))
        controlPrint.wrn("%s: AaSysComMsgCreateReply for AASYSCOM_UDSLINK_ROUTESLIST_COPY_RESP_MSG failed.",
                         euName);
    if (routes)
        AaMemUnRef(&routes);
}

void socketStatistics(const void* request, const u8* payload)
{
    SAaSysComLinkSocketStatsResp response{};
    response.nodeId = aaLoad<u16>(payload);
    response.found = AaSysComLinkGetSocketStats(response.nodeId, &response.stats);
    reply(request, &response, sizeof response);
}

void addRoute(const void* request, const u8* payload)
{
    SAaSysComUdsLinkRouteRegResp response{aaLoad<SAaSysComUdsLinkRouteRegReq>(payload), 0, 0};
    EAaSysComUdsLinkStatus status = EAaSysComUdsLinkStatus_Failed;
    response.routeId = AaSysComLinkAddUdsRouteImp(&response.request, &status);
    response.status = status;
    reply(request, &response, sizeof response);
}

void removeRoute(const void* request, const u8* payload)
{
    const u32 routeId = aaLoad<u32>(payload);
    const SAaSysComUdsLinkRouteDeregResp response{routeId, AaSysComLinkRemoveUdsRouteImp(routeId)};
    if (!reply(request, &response, sizeof response))
        controlPrint.wrn("%s: AaSysComMsgCreateReply for AASYSCOM_UDS_LINK_ROUTE_DEREG_RESP_MSG failed.",
                         euName);
}

struct Request {
    u16 id;
    u32 payloadSize; // at least
    void (*serve)(const void* request, const u8* payload);
};
constexpr Request requests[] = {
    {AASYSCOM_LINK_HOP_ADDED_REQ_MSG, sizeof(SAaSysComLinkHopAddedReq), hopAdded},
    {AASYSCOM_LINK_HOP_REMOVED_REQ_MSG, sizeof(SAaSysComLinkHopRemovedReq), hopRemoved},
    {AASYSCOM_UDSLINK_ROUTESLIST_COPY_REQ_MSG, 0, copyRoutes},
    {AASYSCOM_LINK_SOCKET_STATS_REQ_MSG, sizeof(u16), socketStatistics},
    {AASYSCOM_UDS_LINK_ROUTE_REG_REQ_MSG, sizeof(SAaSysComUdsLinkRouteRegReq), addRoute},
    {AASYSCOM_UDS_LINK_ROUTE_DEREG_REQ_MSG, sizeof(u32), removeRoute}};

// What another node sent was put into the queue by a link's EU, whatever its header says.
bool isFromThisNode(const void* message)
{
    const u32 sender = aaMsg::sender(message);
    const u16 nid = aaSysComNid(sender);
    return (nid == AASYSCOM_NODE_LOCAL || nid == aaSysComOwnNid()) &&
           aaSysComCpidOwner(aaSysComCpid(sender)) == IPC_sender(message);
}

void serve(const void* message)
{
    const u16 id = aaMsg::id(message);
    const Request* request =
        std::find_if(std::begin(requests), std::end(requests), [=](const Request& r) { return r.id == id; });
    if (request == std::end(requests))
        controlPrint.wrn("%s: no support for received msgId(0x%04X) - destroyed.", euName, id);
    else if (aaMsg::isLarge(message) || aaMsg::payloadSize(message) < request->payloadSize)
        controlPrint.wrn("%s: request 0x%04X of %u bytes is too short - destroyed.", euName, id,
                         aaMsg::payloadSize(message));
    else if (!isFromThisNode(message))
        controlPrint.wrn("%s: request 0x%04X from 0x%08X is not of this node - destroyed.", euName, id,
                         aaMsg::sender(message));
    else
        request->serve(message, aaMsg::payload(message));
}

u32 AaSysComInternalControl(void*)
{
    if (!AaSysComEuUserRegister(AASYSCOM_INTERNAL_CONTROL_CPID)) {
        controlPrint.wrn("%s: registration failed.", __func__);
        return 0;
    }
    for (;;) {
        void* message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
        if (!message)
            continue;
        if (LightLoggerIsFlagActive(controlPrint.featureId))
            AaSysComMsgHeaderPrint(Dbg, controlPrint.featureId, "AaSysComInternalControl(): message received",
                                   message);
        serve(message);
        AaSysComMsgDestroy(&message);
    }
}

} // namespace

void AaSysComInternalControlInit()
{
    TAaProEuId euId;
    if (AaSysComEuCreateAndStartWithPolicy(&euId, euName, AaSysComInternalControl, 2048,
                                           EAaProEuSchedulingPolicy_RealTime, 7, 0, nullptr, 0, 0))
        controlPrint.wrn("%s: AaSysComInternalControl creation failed!", __func__);
}
