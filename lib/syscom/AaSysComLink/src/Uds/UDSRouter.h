// Which peer of the UNIX-socket link serves which receivers. Only the internal control EU changes the table,
// by publishing a changed copy; readers walk the one they have taken.
#pragma once
#include "AaSysComLinkInternal.h"

namespace AaSysComLink::Routing {

namespace UDSRouter {
// Of the routes that match, the one with the fewest valid bits wins. 0: none.
TAaSysComSicad matchPeer(TAaSysComSicad receiver);
} // namespace UDSRouter

namespace Utils {
// Both print the reason of a refusal.
bool checkUdsRouteRegParam(const SAaSysComUdsLinkRouteRegReq* request);
bool checkUdsRouteDeregParam(u32 routeId);
} // namespace Utils

} // namespace AaSysComLink::Routing
