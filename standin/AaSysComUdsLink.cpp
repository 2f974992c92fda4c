// Until the UNIX-socket link comes: no route can be added to it.
#include "AaSysComLinkInternal.h"

#define WEAK __attribute__((weak))

WEAK u32 AaSysComUdsLinkAddRoute(const SAaSysComUdsLinkRouteRegReq*, EAaSysComUdsLinkStatus* status)
{
    if (status)
        *status = EAaSysComUdsLinkStatus_NoAnswer;
    return 0;
}
WEAK EAaSysComUdsLinkStatus AaSysComUdsLinkRemoveRoute(u32)
{
    return EAaSysComUdsLinkStatus_NotFound;
}
WEAK u32 AaSysComLinkAddShellCommands()
{
    return 0;
}
WEAK u32 AaSysComLinkAddUdsRouteImp(const SAaSysComUdsLinkRouteRegReq*, EAaSysComUdsLinkStatus* status)
{
    if (status)
        *status = EAaSysComUdsLinkStatus_NoAnswer;
    return 0;
}
WEAK EAaSysComUdsLinkStatus AaSysComLinkRemoveUdsRouteImp(u32)
{
    return EAaSysComUdsLinkStatus_NotFound;
}
WEAK SAaSysComUdsLinkRoute* AaSysComLinkUdsRouteListCopyImp(u16* count)
{
    if (count)
        *count = 0;
    return nullptr;
}
WEAK void aaSysComUdsLinkOpen() {}
WEAK bool aaSysComUdsRoutingEnabled()
{
    return false;
}
WEAK void aaSysComUdsWatchRoutingTag() {}
