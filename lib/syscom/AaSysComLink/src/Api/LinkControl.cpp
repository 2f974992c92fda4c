// The functions with which the internal control EU changes the node's links.
#include "AaSysCom.h"
#include "Kernel/ConnectionlessLink.h"
#include "Print.h"

using namespace AaSysComLink;

namespace {

// Exists while a hop uses it. The end of the process does not destroy it, because its EUs still run.
auto& sysComSocketLink = *new std::unique_ptr<ConnectionlessLink>;

// Routes of the UNIX-socket link that were added for hops, by node id.
struct HopRoute {
    u32 routeId;
    u32 hops;
};
auto& routes = *new std::map<u16, HopRoute>;

void addSocketHop(u16 nid)
{
    if (!sysComSocketLink)
        sysComSocketLink = std::make_unique<ConnectionlessLink>(
            new SocketFactory, new SocketReceiverFactory, new SocketSenderFactory, new SocketThreadFactory);
    sysComSocketLink->linkAdded(nid);
}

void AaSysComLinkSysComSocketRemoved(u16 nid)
{
    if (!sysComSocketLink) {
        print.wrn("%s: SysComLink doesn't exist", __func__);
        return;
    }
    if (!sysComSocketLink->linkRemoved(nid))
        return;
    sysComSocketLink.reset();
    print.in("AaSysComLinkSysComSocketDestroy").dbg("SysComSocketLink destroyed");
}

void addUdsHop(u32 linkId, TAaSysComSicad destination)
{
    constexpr const char* function = "AaSysComLinkHopAddedImpl";
    aaSysComUdsLinkOpen();
    if (aaSysComUdsRoutingEnabled())
        return;
    const u16 nid = AaSysComSicadGetNid(destination);
    if ((nid & 0xFF) == 0xFF || nid >> 8 == 0xFF) {
        print.in(function).wrn("UDS routing not enable, SICAD %#x is not valid", destination);
        return;
    }
    if (const auto route = routes.find(nid); route != routes.end()) {
        ++route->second.hops;
        return;
    }
    constexpr u32 nodeBits = 16;
    const u32 type = linkId == AASYSCOM_UDS_SERVER_LINK_CPID ? EAaSysComUdsLinkRouteType_Server
                                                             : EAaSysComUdsLinkRouteType_Client;
    const SAaSysComUdsLinkRouteRegReq request{0, destination, nodeBits, destination, type};
    EAaSysComUdsLinkStatus status = EAaSysComUdsLinkStatus_Failed;
    const u32 routeId = AaSysComLinkAddUdsRouteImp(&request, &status);
    if (status == EAaSysComUdsLinkStatus_Ok) {
        routes[nid] = {routeId, 1};
        print.in(function).dbg("UDS route configured correctly, routeId=%u, status=%u", routeId, status);
    } else {
        print.in(function).wrn("Cannot configure UDS route, routeId=%u, status=%u", routeId, status);
    }
}

void removeUdsHop(u16 nid)
{
    if (aaSysComUdsRoutingEnabled())
        return;
    const auto route = routes.find(nid);
    if (route == routes.end() || --route->second.hops)
        return;
    AaSysComLinkRemoveUdsRouteImp(route->second.routeId);
    routes.erase(route);
}

} // namespace

void AaSysComLinkHopAddedImpl(u32 linkId, TAaSysComSicad destination, u32 isBind)
{
    switch (linkId) {
    case AASYSCOM_SOCKET_LINK_CPID:
        if (!isBind)
            addSocketHop(AaSysComSicadGetNid(destination));
        else if (sysComSocketLink)
            sysComSocketLink->addBindToNid(AaSysComSicadGetNid(destination));
        break;
    case AASYSCOM_UDS_SERVER_LINK_CPID:
    case AASYSCOM_UDS_CLIENT_LINK_CPID:
        addUdsHop(linkId, destination);
        break;
    }
}

void AaSysComLinkHopRemovedImpl(u32 nodeId, u32 linkId)
{
    switch (linkId) {
    case AASYSCOM_SOCKET_LINK_CPID:
        return AaSysComLinkSysComSocketRemoved(u16(nodeId));
    case AASYSCOM_UDS_SERVER_LINK_CPID:
    case AASYSCOM_UDS_CLIENT_LINK_CPID:
        return removeUdsHop(u16(nodeId));
    default:
        print.wrn("%s: Invalid link parameter=%#x", __func__, linkId);
    }
}

u32 AaSysComLinkGetSocketStats(TAaSysComNid nodeId, SAaPEXOSysComSocketStats* stats)
{
    if (sysComSocketLink)
        return sysComSocketLink->getSocketStats(nodeId, stats);
    print.wrn("%s: SysComLink doesn't exist", __func__);
    return 0;
}
