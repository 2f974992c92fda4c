/*
 * Keeps lists of subscribers to the state of a link, by socket and peer address, and sends them a
 * route status message when notify is called. handle applies a request to the lists; notify
 * collects the subscribers of the given socket and those of anySocket for the same peer. A
 * subscriber is a route id together with a sicad and stands in a list at most once. Nothing here
 * takes a lock, so one EU must call both.
 */
#include "LinkSubscribers.h"
#include "AaSysComGwLinkStatus.h"
#include "UdpcpPrint.h"

namespace AaSysComGw::Udpcp {

namespace {

void logRequest(const char* function, const char* what, const LinkRequest& request)
{
    const EndpointText peer(request.peer);
    print.inf("%s(): %s, routeId=%u, sicad=0x%x, ip=<QOXMCU_65>%s</QOXMCU_65>:%d.", function, what,
              request.who.routeId, request.who.subscriber, peer.host, peer.port);
}

} // namespace

void LinkSubscribers::handle(const LinkRequest& request)
{
    constexpr const char* function = "UDPCPTask_handleUnSubLinkRequest";
    const char* what;
    switch (request.kind) {
    case UDPCP_LinkEvents_Subscribe:
        what = "Subscribing for";
        subscribe(request);
        break;
    case UDPCP_LinkEvents_Unsubscribe:
        what = "Unsubscribing from";
        unsubscribe(request);
        break;
    case UDPCP_LinkEvents_UnsubscribeByAddress:
        what = "Unsubscribing all (by address) from";
        // Drops the whole list of this socket and peer, whatever route the request names; lists of
        // the same peer under another socket stay.
        subscribers_.erase({request.socket, request.peer});
        break;
    case UDPCP_LinkEvents_UnsubscribeAll:
        what = "Unsubscribing all from";
        subscribers_.clear();
        break;
    default:
        return print.err("%s(): Invalid event %u received!", function, request.kind);
    }
    // This also follows a request that changed nothing, such as a repeated subscription; the
    // functions above log what really happened.
    print.inf("%s(): %s events %s, routeId=%u, subscriberSicad=0x%x", function, what, "succeeded",
              request.who.routeId, request.who.subscriber);
}

void LinkSubscribers::subscribe(const LinkRequest& request)
{
    constexpr const char* function = "addSubscriberToNodeQueue";
    // For a new key this creates an empty list. It cannot contain the subscriber yet, so push_back
    // is reached and no empty list is left behind.
    auto& list = subscribers_[{request.socket, request.peer}];
    if (std::ranges::count(list, request.who))
        return logRequest(function, "Subscriber already existing on the list", request);
    logRequest(function,
               list.empty() ? "Subscriber added at the beginning of the list"
                            : "Subscriber added at the end of the list",
               request);
    list.push_back(request.who);
}

void LinkSubscribers::unsubscribe(const LinkRequest& request)
{
    constexpr const char* function = "removeSubscriberFromNodeQueue";
    const auto found = subscribers_.find({request.socket, request.peer});
    if (found == subscribers_.end())
        return logRequest(function, "Subscribers list is empty", request);
    logRequest(function,
               std::erase(found->second, request.who) ? "Subscriber removed from the list"
                                                      : "Subscriber not found on the list",
               request);
    // Without this, the map would keep an entry for every peer that once had subscribers.
    if (found->second.empty())
        subscribers_.erase(found);
}

void LinkSubscribers::notify(int socket, const sockaddr_storage& peer, EAaSysComGwRouteStatus status) const
{
    constexpr const char* function = "UDPCPLinkNotif_notifySubscribers";
    constexpr u32 size = sizeof(AaSysComGwRouteStatusInd) + sizeof(u32);
    std::vector<UDPCP_LinkSubscriber> concerned;
    // With two subscribers under socket 7 and one under anySocket, a change on socket 7 concerns
    // all three, but a change on socket 8 only the last one.
    for (const int each : {socket, anySocket})
        if (const auto found = subscribers_.find({each, peer}); found != subscribers_.end())
            concerned.insert(concerned.end(), found->second.begin(), found->second.end());
    // Returns before the address is registered, so a change that nobody follows costs only two
    // lookups.
    if (concerned.empty())
        return;
    const EndpointText text(peer);
    const AaSysComOwnAddress own; // only for this call, because the task reads no SysCom messages
    if (!own)
        return print.err("%s(): Failed to register CPID, ip=<QOXMCU_65>%s</QOXMCU_65>:%d!", function,
                         text.host, text.port);
    const TAaSysComSicad sender = AaSysComSicadGet(AaSysComSicadGetCpid(own.sicad()), AASYSCOM_NODE_LOCAL);
    // A failed message is logged, and the remaining subscribers are still notified.
    for (const auto& [routeId, subscriber] : concerned) {
        if (Common::sendLinkStatus({AASYSCOM_GW_ROUTE_STATUS_IND_MSG, routeId, status, size}, subscriber,
                                   sender))
            continue;
        print.err("%s(): Failed to create notification message!", "sendNotificationToSubscriber");
        print.err(
            "%s(): Failed to notify the subscriber, routeId=%u, sicad=0x%x, ip=<QOXMCU_65>%s</QOXMCU_65>:%d!",
            function, routeId, subscriber, text.host, text.port);
    }
}

} // namespace AaSysComGw::Udpcp
