// The subscribers that are notified when a kernel route is added or removed.
#pragma once
#include "AaSysComGwMessages.h"
#include <map>
#include <set>
#include <string>

namespace AaSysComKernelGw {

struct SubscriberKey {
    std::string gwName; // the parent's
    TAaSysComNid remoteNid;
    u8 remoteNidValidBits;
    auto operator<=>(const SubscriberKey&) const = default;
};

struct Subscriber {
    u32 routeId;
    TAaSysComSicad sicad;
    auto operator<=>(const Subscriber&) const = default;
};

class Subscribers {
public:
    explicit Subscribers(TAaSysComSicad sender) : sender_(sender) {}

    void add(const SubscriberKey& key, Subscriber subscriber) { byKey_[key].insert(subscriber); }
    void remove(const SubscriberKey& key, Subscriber subscriber);
    void removeAll(const SubscriberKey& key) { byKey_.erase(key); }
    void notify(const SubscriberKey& key, EAaSysComGwRouteStatus status) const;
    void notify(Subscriber subscriber, EAaSysComGwRouteStatus status) const;

private:
    std::map<SubscriberKey, std::set<Subscriber>> byKey_;
    TAaSysComSicad sender_;
};

} // namespace AaSysComKernelGw
