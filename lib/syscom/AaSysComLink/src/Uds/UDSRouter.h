// The table that assigns receivers to the peers of the UNIX-socket link. Only the internal control EU changes
// it, by publishing a changed copy. Readers continue with the copy that they have.
#pragma once
#include "AaSysComLinkInternal.h"

namespace AaSysComLink::Routing {

namespace UDSRouter {
// Returns the peer of the matching route with the fewest valid bits, or 0.
TAaSysComSicad matchPeer(TAaSysComSicad receiver);
} // namespace UDSRouter

namespace Utils {
// Both print why they return false.
bool checkUdsRouteRegParam(const SAaSysComUdsLinkRouteRegReq* request);
bool checkUdsRouteDeregParam(u32 routeId);
} // namespace Utils

} // namespace AaSysComLink::Routing
