#include "Listener.h"
#include "Common/SocketOptions.h"
#include "ExecutorThread.h"
#include "Print.h"

namespace AaSysComGw::Tcp {

using Common::Endpoint;

namespace {

bool isIpOnly(const TcpParameters& parameters)
{
    return parameters.route.clientValidation == EClientValidation_IpOnly;
}

void eraseFrom(std::multimap<Endpoint, Peer>& peers, const Endpoint& key, const PeerData& child)
{
    const auto [first, last] = peers.equal_range(key);
    const auto found =
        std::find_if(first, last, [&](const auto& each) { return each.second.get() == &child; });
    if (found != last)
        peers.erase(found);
}

} // namespace

Listener::Listener(int uniqueId, AaDescriptor socket, EAaSysComGwTcpType type)
    : LocalSocket(std::move(socket)), uniqueId(uniqueId),
      servesFirstOnly_(type == EAaSysComGwTcpType_ServerFirstConnected)
{
}

void Listener::addRoute(const sockaddr_storage& remote, const TcpParameters& parameters)
{
    const std::lock_guard lock(mutex_);
    const auto [route, isNew] = routes_.try_emplace(remote, parameters);
    if (isIpOnly(parameters))
        route->second.route.clientValidation = EClientValidation_IpOnly;
    whitelist_.addRemote({remote, isIpOnly(parameters)});
}

void Listener::setDefaultRoute(const TcpParameters& parameters, bool isUpdate)
{
    const std::lock_guard lock(mutex_);
    defaultRoute_ = parameters;
    if (isUpdate)
        servesFirstOnly_ = parameters.route.routeType == EAaSysComGwTcpType_ServerFirstConnected;
    whitelist_.addLocal(sd);
}

std::vector<Peer> Listener::removeRoute(const sockaddr_storage& remote)
{
    const Endpoint endpoint(remote);
    const std::lock_guard lock(mutex_);
    for (const bool ignorePort : {false, true})
        whitelist_.removeRemote({remote, ignorePort});
    const auto route = routes_.extract(endpoint);
    const bool anyPort = route && isIpOnly(route.mapped());
    std::vector<Peer> orphans;
    for (auto [each, last] = byAddress_.equal_range(endpoint.withoutPort()); each != last; ++each)
        if (const Endpoint from(each->second->remote); (anyPort || from == endpoint) && !findRoute(from))
            orphans.push_back(each->second);
    for (const Peer& orphan : orphans)
        erase(*orphan);
    return orphans;
}

std::vector<Peer> Listener::removeAll()
{
    const std::lock_guard lock(mutex_);
    whitelist_.clear();
    std::vector<Peer> orphans;
    for (const auto& [from, child] : std::exchange(byEndpoint_, {}))
        orphans.push_back(child);
    byAddress_.clear();
    return orphans;
}

const TcpParameters* Listener::findRoute(const Endpoint& remote) const
{
    if (const auto exact = routes_.find(remote); exact != routes_.end())
        return &exact->second;
    for (const auto& [endpoint, parameters] : routes_)
        if (isIpOnly(parameters) && endpoint.withoutPort() == remote.withoutPort())
            return &parameters;
    return nullptr;
}

std::optional<TcpParameters> Listener::parametersFor(const sockaddr_storage& remote) const
{
    const std::lock_guard lock(mutex_);
    const TcpParameters* route = findRoute(remote);
    return route ? *route : defaultRoute_;
}

std::vector<Peer> Listener::getRivals(const sockaddr_storage& remote) const
{
    const Endpoint from(remote);
    const std::lock_guard lock(mutex_);
    const TcpParameters* route = findRoute(from);
    const bool anyPort = route && isIpOnly(*route);
    std::vector<Peer> rivals;
    for (const auto& [endpoint, child] : byEndpoint_)
        if (servesFirstOnly_ || endpoint == from || (anyPort && endpoint.withoutPort() == from.withoutPort()))
            rivals.push_back(child);
    return rivals;
}

EAaSysComGwRouteStatus Listener::admit(const Peer& child)
{
    const Endpoint from(child->remote);
    const std::lock_guard lock(mutex_);
    if (!whitelist_.isAllowed(sd, child->remote))
        return EAaSysComGwRouteStatus_SetupFailed;
    if (servesFirstOnly_ && !byEndpoint_.empty()) {
        tcpPrint.in(__func__, &child->remote)
            .wrn("Not allowed peer. Single connection server configured by user - already one client "
                 "connected, CHILD_SD=%d, psd=%d.",
                 child->socket.get(), sd);
        return EAaSysComGwRouteStatus_Rejected;
    }
    const bool isRoutesOwn =
        routes_.contains(from) || (findRoute(from) && !byAddress_.contains(from.withoutPort()));
    if (!isRoutesOwn && byEndpoint_.size() >= Common::mostConnections()) {
        tcpPrint.in(__func__, &child->remote)
            .wrn("Not allowed peer. Already %zu clients connected, CHILD_SD=%d, psd=%d.", byEndpoint_.size(),
                 child->socket.get(), sd);
        return EAaSysComGwRouteStatus_Rejected;
    }
    tcpPrint.in(__func__, &child->remote).dbg("Successfully added remote peer sd=%d", child->socket.get());
    child->executor.adopt(child); // with the lock held: before any other thread finds it
    byEndpoint_.emplace(from, child);
    byAddress_.emplace(from.withoutPort(), child);
    return EAaSysComGwRouteStatus_Up;
}

void Listener::erase(const PeerData& child)
{
    const Endpoint from(child.remote);
    eraseFrom(byEndpoint_, from, child);
    eraseFrom(byAddress_, from.withoutPort(), child);
}

bool Listener::retire(const PeerData& child)
{
    const Endpoint from(child.remote);
    const std::lock_guard lock(mutex_);
    eraseFrom(byAddress_, from.withoutPort(), child);
    const TcpParameters* route = findRoute(from);
    return route && isIpOnly(*route) && byAddress_.contains(from.withoutPort());
}

void Listener::forget(const PeerData& child)
{
    const std::lock_guard lock(mutex_);
    erase(child);
}

Peer Listener::getRemotePeer(const sockaddr_storage& remote, bool ipOnly) const
{
    const Endpoint endpoint(remote);
    const std::lock_guard lock(mutex_);
    const auto [first, last] =
        ipOnly ? byAddress_.equal_range(endpoint.withoutPort()) : byEndpoint_.equal_range(endpoint);
    if (first == last)
        return nullptr;
    return ipOnly ? first->second : std::prev(last)->second; // only the newest can be alive
}

} // namespace AaSysComGw::Tcp
