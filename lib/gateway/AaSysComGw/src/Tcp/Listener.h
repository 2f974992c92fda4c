// A listening socket with its routes and its accepted connections. Any thread may use it. Its lock is taken
// before that of an executor's mailbox. Don't wait while holding it.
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
    // These two return the connections to be closed. New ones for the removed routes are not accepted.
    std::vector<Peer> removeRoute(const sockaddr_storage& remote);
    std::vector<Peer> removeAll();

    // Returns the parameters of the peer's route, or of the default route, or nothing if neither exists.
    std::optional<TcpParameters> parametersFor(const sockaddr_storage& remote) const;
    // The connections for which a new one from there would be refused or would carry nothing.
    std::vector<Peer> getRivals(const sockaddr_storage& remote) const;
    // Up: the connection is kept, and handed to its executor.
    EAaSysComGwRouteStatus admit(const Peer& child);
    // For a connection that has ended. True: its route takes any port, and has another connection.
    bool retire(const PeerData& child);
    void forget(const PeerData& child); // after its end was reported: until then it is a rival

    // If the route accepts any port, returns the oldest of several connections.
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
