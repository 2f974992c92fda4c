// The IP gateway's own rules for a new route, beside those that both gateways have.
#pragma once
#include "RouteEntry.h"

namespace AaSysComGw {

class Validator : public AaSysComCommon::RouteEntryValidator<CAaSysComGwRouteEntry> {
public:
    using RouteEntryValidator::RouteEntryValidator;
    EAaSysComGwStatus isConflict(const CAaSysComGwRouteEntry& entry, u32& routeId) const override;

private:
    EAaSysComGwStatus isConflictAddr(const CAaSysComGwRouteEntry& entry,
                                     const CAaSysComGwRouteEntry& existing, u32 existingId) const override;
};

} // namespace AaSysComGw
