// Turns route entries into the kernel's gateways and undoes them. The kernel route itself is added when its
// child has connected, mostly by the event thread. Used by the control thread under the storage's lock.
#pragma once
#include "Common/Requests.h"
#include "Common/Storage.h"

namespace AaSysComKernelGw {

// In rising order: an id comes again only after a full cycle.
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

    // routeId becomes the new route's, or with AlreadyExists that route's. A failure leaves nothing behind.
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
