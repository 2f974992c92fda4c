// Creates and removes the kernel's gateways for route entries. The kernel route itself is added when its
// child gateway has connected. The control thread uses this, with the storage's lock held.
#pragma once
#include "Common/Requests.h"
#include "Common/Storage.h"

namespace AaSysComKernelGw {

// Assigns ids in rising order, so an id is used again only after all others.
class RouteIdAllocator {
public:
    u32 reserve(); // 0: none is left
    void release(u32 id) { reserved_.erase(id); }

private:
    u32 next_ = firstRouteId;
    std::set<u32> reserved_;
};

class Validator : public AaSysComCommon::RouteEntryValidator<RouteEntry> {
public:
    using RouteEntryValidator::RouteEntryValidator;
    EAaSysComGwStatus isConflict(const RouteEntry& entry, u32& routeId) const override;

private:
    EAaSysComGwStatus isConflictAddr(const RouteEntry& entry, const RouteEntry& existing,
                                     u32 existingId) const override;
};

class RouteProgramming {
public:
    explicit RouteProgramming(Storage& storage) : storage_(storage), validator_(storage.routeEntries) {}

    // routeId returns the route's id, also for AlreadyExists. A failure leaves nothing behind.
    EAaSysComGwStatus addEntry(const std::shared_ptr<RouteEntry>& entry, u32& routeId);
    EAaSysComGwStatus removeEntry(u32 routeId);
    EAaSysComGwStatus removeAllEntries();
    bool reconnect(u32 routeId); // when its timer is due

private:
    bool addKernelGateway(RouteEntry& entry);
    std::string generateParentGwName(EAaSysComGwProtocol protocol) const;
    bool triggerListen(Gateway& gateway);
    bool joinOrConnect(RouteEntry& entry);
    bool triggerConnect(RouteEntry& entry, bool isReconnect);
    void leaveConnection(const RouteEntry& removed);

    Storage& storage_;
    Validator validator_;
    RouteIdAllocator routeIds_;
};

} // namespace AaSysComKernelGw
