// Who wants to hear of a link's changes. Any thread may use a store; it sends without its lock. Each has an
// address of its own, which belongs to the EU that constructs it and is the sender of its indications.
#pragma once
#include "AaSysComGwUtils.h"
#include "AaSysComOwnAddress.h"
#include <map>
#include <mutex>
#include <set>

namespace AaSysComGw::Common::LinkNotification {

struct Subscriber {
    u32 routeId;
    TAaSysComSicad subscriber;
    auto operator<=>(const Subscriber&) const = default;
};

// Of routes. sd is whatever the transport knows the route's connection by for as long as the route lives.
class SubscribersQueue {
public:
    SubscribersQueue();

    // ipOnly: the route's peer may come from any port.
    bool add(const sockaddr_storage& remote, int sd, Subscriber subscriber, bool ipOnly = false);
    void remove(const sockaddr_storage& remote, int sd); // and every mapping from and to sd
    void remove(Subscriber subscriber);
    void removeAll();
    bool notify(const sockaddr_storage& remote, int sd, EAaSysComGwRouteStatus status); // true: all were told

    // An accepted connection stands for its listening one.
    void addChildToParentMapping(int child, int parent);
    void removeChildFromParentMapping(int child);

private:
    struct SubscribersMapKey {
        int sd;
        Endpoint remote;
        auto operator<=>(const SubscribersMapKey&) const = default;
    };

    const AaSysComOwnAddress own_;
    std::mutex mutex_;
    std::map<int, int> parents_;
    std::map<SubscribersMapKey, std::map<Subscriber, bool /* ipOnly */>> subscribers_;
};

struct SubscriberLocal {
    u32 transactionId;
    TAaSysComSicad subscriber; // an address subscribes once
    bool operator<(const SubscriberLocal& other) const { return subscriber < other.subscriber; }
};

// Of default routes, by their connection id.
class SubscribersLocal {
public:
    SubscribersLocal();

    void add(int key, SubscriberLocal subscriber);
    void remove(int key, SubscriberLocal subscriber);
    void remove(int key);
    void removeAll();
    bool notify(int key, EAaSysComGwRouteStatus status);

private:
    const AaSysComOwnAddress own_;
    std::mutex mutex_;
    std::map<int, std::set<SubscriberLocal>> subscribers_;
};

} // namespace AaSysComGw::Common::LinkNotification
