#include "Subscribers.h"
#include "AaSysComGwLinkStatus.h"
#include "Print.h"

namespace AaSysComKernelGw {

void Subscribers::remove(const SubscriberKey& key, Subscriber subscriber)
{
    if (const auto found = byKey_.find(key);
        found != byKey_.end() && found->second.erase(subscriber) && found->second.empty())
        byKey_.erase(found);
}

void Subscribers::notify(const SubscriberKey& key, EAaSysComGwRouteStatus status) const
{
    if (const auto found = byKey_.find(key); found != byKey_.end())
        for (const Subscriber& subscriber : found->second)
            notify(subscriber, status);
}

void Subscribers::notify(Subscriber subscriber, EAaSysComGwRouteStatus status) const
{
    if (!AaSysComGw::Common::sendLinkStatus({AASYSCOM_GW_ROUTE_STATUS_IND_MSG, subscriber.routeId, status},
                                            subscriber.sicad, sender_))
        print.in(__func__).wrn("Failed to create notification message, id=%#x target=%#x.",
                               AASYSCOM_GW_ROUTE_STATUS_IND_MSG, subscriber.sicad);
}

} // namespace AaSysComKernelGw
