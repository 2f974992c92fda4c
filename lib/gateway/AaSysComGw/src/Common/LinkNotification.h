// Subscribers for link changes. Any thread may use these objects, which send without holding their lock.
// Notifications are sent from an address that belongs to the EU which created the object.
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

// Subscribers for routes. sd: the transport's number for the connection, valid as long as the route exists.
class SubscribersQueue {
public:
    SubscribersQueue();

    // ipOnly: the route's peer may use any port.
    bool add(const sockaddr_storage& remote, int sd, Subscriber subscriber, bool ipOnly = false);
    void remove(const sockaddr_storage& remote, int sd); // and every mapping from and to sd
    void remove(Subscriber subscriber);
    void removeAll();
    bool notify(const sockaddr_storage& remote, int sd, EAaSysComGwRouteStatus status); // true: all got it

    // Subscribers for a listening socket (parent) also get the changes of its accepted connections (child).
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
    TAaSysComSicad subscriber; // each address can subscribe once
    bool operator<(const SubscriberLocal& other) const { return subscriber < other.subscriber; }
};

// Subscribers for default routes, by connection id.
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
