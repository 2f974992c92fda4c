// How both gateways tell a subscriber that a link has changed. A link can change without end, and a
// subscriber need not read: while it doesn't keep up, only the newest status of each link is kept for it, and
// sent when it has read the others.
#pragma once
#include "AaSysComGwMessages.h"

namespace AaSysComGw::Common {

struct LinkStatus {
    TAaSysComMsgId id; // of the indication; its payload is the next two, then zeros up to size
    u32 subject;       // a route's id or a subscription's transaction id
    EAaSysComGwRouteStatus status;
    u32 size = sizeof(AaSysComGwRouteStatusInd);
};

// False: there was no message to be had, and the subscriber will not hear of it.
bool tellLinkStatus(const LinkStatus& link, TAaSysComSicad subscriber, TAaSysComSicad sender);

} // namespace AaSysComGw::Common
