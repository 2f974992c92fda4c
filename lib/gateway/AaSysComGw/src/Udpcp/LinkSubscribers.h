// The subscribers for link changes: whether a peer answers. Only the task uses this.
#pragma once
#include "Common/LinkNotification.h"

namespace AaSysComGw::Udpcp {

using UDPCP_LinkSubscriber = Common::LinkNotification::Subscriber;

constexpr int anySocket = -1;
using Link = std::pair<int, Common::Endpoint>; // socket and peer

struct LinkRequest {
    u32 kind; // UDPCP_LinkEvents_...
    sockaddr_storage peer;
    UDPCP_LinkSubscriber who;
    int socket = anySocket;
};

class LinkSubscribers {
public:
    void handle(const LinkRequest& request);
    void notify(int socket, const sockaddr_storage& peer, EAaSysComGwRouteStatus status) const;

private:
    void subscribe(const LinkRequest& request);
    void unsubscribe(const LinkRequest& request);

    std::map<Link, std::vector<UDPCP_LinkSubscriber>> subscribers_; // none is empty
};

} // namespace AaSysComGw::Udpcp
