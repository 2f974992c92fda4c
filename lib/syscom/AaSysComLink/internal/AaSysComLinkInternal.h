// What the rest of SysCom asks of the link layer.
#pragma once
#include "AaSysComLink.h"

// Routing tables to links, from any process: a request to the internal control EU, answered within 5 s.
void AaSysComLinkHopAdded(u32 linkId, TAaSysComSicad destination, u32 isBind);
void AaSysComLinkHopRemoved(u32 nodeId, u32 linkId);

// Executed by the internal control EU.
void AaSysComLinkHopAddedImpl(u32 linkId, TAaSysComSicad destination, u32 isBind);
void AaSysComLinkHopRemovedImpl(u32 nodeId, u32 linkId);
i32 AaSysComLinkGetSocketStats(TAaSysComNid nodeId, SAaPEXOSysComSocketStats* stats);
struct SAaSysComUdsLinkRoute {
    SAaSysComUdsLinkRouteRegReq route;
    u32 routeId;
};
static_assert(sizeof(SAaSysComUdsLinkRouteRegReq) == 20 && sizeof(SAaSysComUdsLinkRoute) == 24);
u32 AaSysComLinkAddUdsRouteImp(const SAaSysComUdsLinkRouteRegReq* request, EAaSysComUdsLinkStatus* status);
EAaSysComUdsLinkStatus AaSysComLinkRemoveUdsRouteImp(u32 routeId);
SAaSysComUdsLinkRoute* AaSysComLinkUdsRouteListCopyImp(u16* count); // the caller frees it

// The router. Sending consumes the message.
i32 AaSysComLinkCanSendInEuContext();
void AaSysComLinkSendViaEuContextSocket(void** message);

// Start-up.
void AaSysComLinkSendigInEuContext(i32 value); // 1 switches it on, anything else off
void AaSysComLinkSetSocketRxBufferSize();
void AaSysComLinkSetDefaultUdsPath(); // without effect
void AaSysComLinkAddDefaultSocketHop();
void AaSysComLinkAddDefaultUDSLinks();
