// Notifies a subscriber that a link has changed, for both gateways. While the subscriber has too many unread
// messages, only the newest status of each link is kept, and sent later. So a link that changes all the time
// cannot fill the pool.
#pragma once
#include "AaSysComGwMessages.h"

namespace AaSysComGw::Common {

struct LinkStatus {
    TAaSysComMsgId id; // of the indication; its payload is the next two, then zeros up to size
    u32 subject;       // a route's id or a subscription's transaction id
    EAaSysComGwRouteStatus status;
    u32 size = sizeof(AaSysComGwRouteStatusInd);
};

// False: no message could be created, so the subscriber gets no notification.
bool sendLinkStatus(const LinkStatus& link, TAaSysComSicad subscriber, TAaSysComSicad sender);

} // namespace AaSysComGw::Common
