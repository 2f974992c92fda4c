// A listening socket with the routes that share it and the connections it has accepted. Any thread may ask;
// its lock is taken before an executor's mailbox, and nobody waits under it.
#pragma once
#include "Common/EventThread.h"
#include "Common/Whitelist.h"
#include "PeerData.h"

namespace AaSysComGw::Tcp {

class Listener : public Common::LocalSocket {
public:
    Listener(int uniqueId, AaDescriptor socket, EAaSysComGwTcpType type);

    const int uniqueId;

    void addRoute(const sockaddr_storage& remote, const TcpParameters& parameters);
    void setDefaultRoute(const TcpParameters& parameters, bool isUpdate);
    // These two give the connections that are to be closed; nothing is admitted for what was removed.
    std::vector<Peer> removeRoute(const sockaddr_storage& remote);
    std::vector<Peer> removeAll();

    // Those of the peer's route, or else of the default route. Nothing: it is not allowed.
    std::optional<TcpParameters> parametersFor(const sockaddr_storage& remote) const;
    // The connections for which a new one from there would be refused or would carry nothing.
    std::vector<Peer> getRivals(const sockaddr_storage& remote) const;
    // Up: the connection is kept, and handed to its executor.
    EAaSysComGwRouteStatus admit(const Peer& child);
    // For a connection that has ended. True: its route takes any port, and has another connection.
    bool retire(const PeerData& child);
    void forget(const PeerData& child); // after its end was reported: until then it is a rival

    // Of several connections from any port, the oldest.
    Peer getRemotePeer(const sockaddr_storage& remote, bool ipOnly) const;

private:
    const TcpParameters* findRoute(const Common::Endpoint& remote) const;
    void erase(const PeerData& child);

    mutable std::mutex mutex_;
    bool servesFirstOnly_;
    Common::Whitelist whitelist_;
    std::map<Common::Endpoint, TcpParameters> routes_;
    std::optional<TcpParameters> defaultRoute_;
    std::multimap<Common::Endpoint, Peer> byEndpoint_, byAddress_; // the second: only those that carry data
};

} // namespace AaSysComGw::Tcp
