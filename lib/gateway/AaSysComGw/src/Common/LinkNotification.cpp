#include "LinkNotification.h"
#include "AaAssert.h"
#include "AaReport.h"
#include "AaSysComGwLinkStatus.h"
#include "Print.h"

namespace AaSysComGw::Common::LinkNotification {

SubscribersQueue::SubscribersQueue()
{
    if (!own_)
        aaFail(aaCodeSysComRegistration, "Not possible to register cpid for subscribers queue!");
}

bool SubscribersQueue::add(const sockaddr_storage& remote, int sd, Subscriber subscriber, bool ipOnly)
{
    std::unique_lock lock(mutex_);
    const auto [endpoint, isNewEndpoint] = subscribers_.try_emplace({sd, remote});
    const bool isNew = endpoint->second.emplace(subscriber, ipOnly).second;
    lock.unlock();
    print.inf(isNew ? "%s(): Successfully added subscriber, subscriber=0x%x, routeId=%u."
                    : "%s(): Subscriber already exists, subscriber=0x%x, routeId=%u.",
              "addSubscriber", subscriber.subscriber, subscriber.routeId);
    if (isNewEndpoint)
        print.inf("%s(): Successfully added remote endpoint with subscribers, subscriber=0x%x, routeId=%u.",
                  __func__, subscriber.subscriber, subscriber.routeId);
    return true;
}

void SubscribersQueue::remove(const sockaddr_storage& remote, int sd)
{
    const std::lock_guard lock(mutex_);
    subscribers_.erase({sd, remote});
    std::erase_if(parents_, [=](const auto& mapping) { return mapping.first == sd || mapping.second == sd; });
}

void SubscribersQueue::remove(Subscriber subscriber)
{
    std::unique_lock lock(mutex_);
    size_t erased = 0;
    for (auto& [key, subscribers] : subscribers_)
        erased += subscribers.erase(subscriber);
    std::erase_if(subscribers_, [](const auto& endpoint) { return endpoint.second.empty(); });
    lock.unlock();
    if (erased)
        print.inf("%s(): Successfully erased subscriber, subscriber=0x%x, routeId=%u, erasedElements=%u.",
                  "removeSubscriber", subscriber.subscriber, subscriber.routeId, u32(erased));
}

void SubscribersQueue::removeAll()
{
    const std::lock_guard lock(mutex_);
    subscribers_.clear();
    parents_.clear();
}

bool SubscribersQueue::notify(const sockaddr_storage& remote, int sd, EAaSysComGwRouteStatus status)
{
    const Endpoint peer(remote);
    std::vector<Subscriber> concerned;
    {
        const std::lock_guard lock(mutex_);
        if (const auto parent = parents_.find(sd); parent != parents_.end())
            sd = parent->second;
        for (auto at = subscribers_.lower_bound({sd, {}}); at != subscribers_.end() && at->first.sd == sd;
             ++at)
            for (const auto& [subscriber, ipOnly] : at->second)
                if (ipOnly ? at->first.remote.withoutPort() == peer.withoutPort() : at->first.remote == peer)
                    concerned.push_back(subscriber);
    }
    bool all = true;
    for (const Subscriber& each : concerned)
        if (!sendLinkStatus({AASYSCOM_GW_ROUTE_STATUS_IND_MSG, each.routeId, status}, each.subscriber,
                            own_.sicad())) {
            print.err("%s() (%s): Failed to create notification message!", "sendNotificationMessage", "");
            all = false;
        }
    return all;
}

void SubscribersQueue::addChildToParentMapping(int child, int parent)
{
    const std::lock_guard lock(mutex_);
    parents_[child] = parent;
}

void SubscribersQueue::removeChildFromParentMapping(int child)
{
    const std::lock_guard lock(mutex_);
    parents_.erase(child);
}

SubscribersLocal::SubscribersLocal()
{
    if (!own_)
        AaErrorAssertion("AASYSCOM_CP_INVALID != ownCpid", __FILE_NAME__, __LINE__);
}

void SubscribersLocal::add(int key, SubscriberLocal subscriber)
{
    const std::lock_guard lock(mutex_);
    subscribers_[key].insert(subscriber);
}

void SubscribersLocal::remove(int key, SubscriberLocal subscriber)
{
    const std::lock_guard lock(mutex_);
    const auto found = subscribers_.find(key);
    if (found != subscribers_.end() && found->second.erase(subscriber) && found->second.empty())
        subscribers_.erase(found);
}

void SubscribersLocal::remove(int key)
{
    const std::lock_guard lock(mutex_);
    subscribers_.erase(key);
}

void SubscribersLocal::removeAll()
{
    const std::lock_guard lock(mutex_);
    subscribers_.clear();
}

bool SubscribersLocal::notify(int key, EAaSysComGwRouteStatus status)
{
    std::set<SubscriberLocal> concerned;
    {
        const std::lock_guard lock(mutex_);
        if (const auto found = subscribers_.find(key); found != subscribers_.end())
            concerned = found->second;
    }
    bool all = true;
    for (const SubscriberLocal& each : concerned)
        if (!sendLinkStatus({AASYSCOM_GW_DEF_ROUTE_STATUS_IND_MSG, each.transactionId, status},
                            each.subscriber, own_.sicad())) {
            print.in(__func__).wrn("Failed to create notification message, id=%#x sicad=%#x transId=%#x.",
                                   AASYSCOM_GW_DEF_ROUTE_STATUS_IND_MSG, each.subscriber, each.transactionId);
            all = false;
        }
    return all;
}

} // namespace AaSysComGw::Common::LinkNotification
