// The rules for new routes that only the IP gateway has.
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
