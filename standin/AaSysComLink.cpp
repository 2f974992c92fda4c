// Until the links to other nodes come: nothing leaves the node.
#include "AaSysComInternal.h"
#include "AaSysComLinkInternal.h"

#define WEAK __attribute__((weak))

WEAK u32 AaSysComUdsLinkAddRoute(const SAaSysComUdsLinkRouteRegReq* route, EAaSysComUdsLinkStatus* status)
{
    return {};
}
WEAK EAaSysComUdsLinkStatus AaSysComUdsLinkRemoveRoute(u32 routeId)
{
    return {};
}
WEAK u32 AaSysComLinkSendSocketStatsRequest(TAaSysComNid nodeId, struct SAaPEXOSysComSocketStats* stats)
{
    return {};
}
WEAK void AaSysComLinkInitCE() {}
WEAK u32 AaSysComLinkAddShellCommands()
{
    return {};
}

WEAK void AaSysComLinkHopAdded(u32 linkId, TAaSysComSicad destination, u32 isBind) {}
WEAK void AaSysComLinkHopRemoved(u32 nodeId, u32 linkId) {}
WEAK i32 AaSysComLinkCanSendInEuContext()
{
    return 0;
}
WEAK void AaSysComLinkSendViaEuContextSocket(void** message)
{
    AaSysComMsgDestroy(message);
}
