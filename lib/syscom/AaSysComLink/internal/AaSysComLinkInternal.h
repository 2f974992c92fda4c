// The functions of the link layer for the rest of SysCom.
#pragma once
#include "AaSysComLink.h"

struct SAaPEXOSysComSocketStats {
    u8 bytes[24]; // as returned by the socket family, see SysComNet.h
};

// Requests to the internal control EU, which changes the links for all processes. Payload fields are in host
// order. The id of the answer is the request's id plus one.
#define AASYSCOM_LINK_HOP_ADDED_REQ_MSG 0x1311
#define AASYSCOM_LINK_HOP_REMOVED_REQ_MSG 0x1317
#define AASYSCOM_UDSLINK_ROUTESLIST_COPY_REQ_MSG 0x1319
#define AASYSCOM_LINK_SOCKET_STATS_REQ_MSG 0x13B2
#define AASYSCOM_UDS_LINK_ROUTE_REG_REQ_MSG 0x154F
#define AASYSCOM_UDS_LINK_ROUTE_DEREG_REQ_MSG 0x1551

struct SAaSysComLinkHopAddedReq {
    u32 linkId;
    u32 destination;
    u32 isBind;
};
struct SAaSysComLinkHopRemovedReq {
    u32 nodeId;
    u32 linkId;
};
struct SAaSysComLinkSocketStatsResp {
    u16 nodeId;
    u8 reserved[6];
    SAaPEXOSysComSocketStats stats; // if found
    u32 found;
    u32 reserved2;
};
struct SAaSysComUdsLinkRouteRegResp {
    SAaSysComUdsLinkRouteRegReq request;
    u32 status; // EAaSysComUdsLinkStatus
    u32 routeId;
};
struct SAaSysComUdsLinkRouteDeregResp {
    u32 routeId;
    u32 status;
};
struct SAaSysComUdsLinkRoute {
    SAaSysComUdsLinkRouteRegReq route;
    u32 routeId;
};
static_assert(sizeof(SAaSysComLinkHopAddedReq) == 12 && sizeof(SAaSysComLinkHopRemovedReq) == 8 &&
              sizeof(SAaSysComLinkSocketStatsResp) == 40 && sizeof(SAaSysComUdsLinkRouteRegReq) == 20 &&
              sizeof(SAaSysComUdsLinkRouteRegResp) == 28 && sizeof(SAaSysComUdsLinkRoute) == 24);

// Any process may call these. They wait at most 5 s for the answer of the internal control EU.
void AaSysComLinkHopAdded(u32 linkId, TAaSysComSicad destination, u32 isBind);
void AaSysComLinkHopRemoved(u32 nodeId, u32 linkId);

// Executed by the internal control EU.
void AaSysComLinkHopAddedImpl(u32 linkId, TAaSysComSicad destination, u32 isBind);
void AaSysComLinkHopRemovedImpl(u32 nodeId, u32 linkId);
u32 AaSysComLinkGetSocketStats(TAaSysComNid nodeId, SAaPEXOSysComSocketStats* stats); // 1 found

// The UNIX-socket link. The internal control EU executes these, too.
u32 AaSysComLinkAddUdsRouteImp(const SAaSysComUdsLinkRouteRegReq* request, EAaSysComUdsLinkStatus* status);
EAaSysComUdsLinkStatus AaSysComLinkRemoveUdsRouteImp(u32 routeId);
SAaSysComUdsLinkRoute* AaSysComLinkUdsRouteListCopyImp(u16* count); // release it with AaMemUnRef
void aaSysComUdsLinkOpen();                                         // creates the link, unless it exists
bool aaSysComUdsRoutingEnabled();                                   // true: hops add no routes
void aaSysComUdsWatchRoutingTag();

// For the router. Sending consumes the message, unless it returns false: then send it to the link's own EU.
i32 AaSysComLinkCanSendInEuContext();
bool AaSysComLinkSendViaEuContextSocket(void** message);

// Start-up.
void AaSysComLinkSendigInEuContext(i32 value); // 1 switches it on, anything else off
void AaSysComLinkSetSocketRxBufferSize();
void AaSysComLinkSetDefaultUdsPath(); // without effect
void AaSysComLinkAddDefaultSocketHop();
void AaSysComLinkAddDefaultUDSLinks();
