/*
 * Keeps the routes by id and, in hash indexes, by what a message offers: its addresses on the way
 * out, its connection and peer on the way in. Adding and removing derive the index keys with the
 * same function, so the fields behind the keys must not change while a route is in the table.
 * findRemote() takes no lock itself, because leadsBackTo() calls it with the mutex held, and one
 * thread cannot lock a std::mutex twice.
 */
#include "RouteTable.h"

namespace AaSysComGw {

using Common::Endpoint;

// A route is entered two or three times: by peer, with IP-only validation also by peer without
// port, and by either its masked address or its address pair.
template <class Visit>
void RouteTable::forEachKey(const CAaSysComGwRouteEntry& route, Visit visit)
{
    const Endpoint peer(route.remoteIp);
    visit(indexes_.byPeer, SAaSysComGwIntRouteKey{route.protocol, route.connectionId, peer});
    if (route.isIpOnly())
        visit(indexes_.byPeerAddress,
              SAaSysComGwIntRouteKey{route.protocol, route.connectionId, peer.withoutPort()});
    if (route.keepsHeader())
        visit(indexes_.withHeader, SAaSysComGwExtRouteKey{route.remoteSicad, route.remoteSicValidBits});
    else
        visit(indexes_.withoutHeader, SAaSysComGwNonSicExtRouteKey{route.remoteSicad, route.localSicad});
}

void RouteTable::add(const Route& route)
{
    const std::lock_guard lock(mutex_);
    routes_[route->routeId] = route;
    forEachKey(*route, [&](auto& index, const auto& key) { index.add(key, route); });
    if (route->keepsHeader())
        ++indexes_.prefixLengths[route->remoteSicValidBits];
    ++indexes_.routeTypes.try_emplace(route->remoteSicad, route->keepsHeader(), 0u).first->second.count;
}

// Pass a Route of your own, not a reference into the table, whose elements are erased while the
// argument is still being read.
void RouteTable::remove(const Route& route)
{
    const std::lock_guard lock(mutex_);
    forEachKey(*route, [&](auto& index, const auto& key) { index.remove(key, route); });
    if (route->keepsHeader() && --indexes_.prefixLengths[route->remoteSicValidBits] == 0)
        indexes_.prefixLengths.erase(route->remoteSicValidBits);
    if (--indexes_.routeTypes[route->remoteSicad].count == 0)
        indexes_.routeTypes.erase(route->remoteSicad);
    routes_.erase(route->routeId);
}

void RouteTable::setDefault(const CAaSysComGwDefRouteEntry& route)
{
    const std::lock_guard lock(mutex_);
    defaults_.insert_or_assign({route.localIp, route.protocol}, route);
}

void RouteTable::clear()
{
    const std::lock_guard lock(mutex_);
    routes_.clear();
    defaults_.clear();
    indexes_ = {};
}

RouteTable::Route RouteTable::findRouteWithID(u32 routeId) const
{
    const auto found = routes_.find(routeId);
    return found == routes_.end() ? nullptr : found->second;
}

const CAaSysComGwDefRouteEntry* RouteTable::getDefaultRoute(const SInSocketKey& socket) const
{
    const auto found = defaults_.find(socket);
    return found == defaults_.end() ? nullptr : &found->second;
}

// A receiver whose routes are headerless is matched only together with the sender, with no
// fallback to prefixes. Otherwise, with lengths 32 and 16 in use, 32 is tried first and a hit
// there ends the search.
const CAaSysComGwRouteEntry* RouteTable::findRemote(TAaSysComSicad sender, TAaSysComSicad receiver) const
{
    const auto type = indexes_.routeTypes.find(receiver);
    if (type != indexes_.routeTypes.end() && !type->second.keepsHeader) {
        const auto found = indexes_.withoutHeader[{receiver, sender}];
        return found.empty() ? nullptr : found.front().get();
    }
    // Only routes to all nodes can have the same key. Of these, the one with the lowest address is used.
    for (const auto& [length, count] : indexes_.prefixLengths)
        if (const auto found = indexes_.withHeader[{receiver, length}]; !found.empty())
            return std::ranges::min_element(found, {}, &CAaSysComGwRouteEntry::remoteSicad)->get();
    return nullptr;
}

// The count includes the route itself, so ask before remove().
bool RouteTable::isLastOfPeer(const CAaSysComGwRouteEntry& route) const
{
    return indexes_.byPeer[{route.protocol, route.connectionId, route.remoteIp}].size() == 1;
}

RouteTable::Route RouteTable::findLocal(EAaSysComGwProtocol protocol, int connectionId,
                                        const sockaddr_storage& peer) const
{
    const Endpoint endpoint(peer);
    const std::lock_guard lock(mutex_);
    // The span points into the index, so the Route is copied out under the lock. The copy keeps
    // the route alive even if it is removed right afterwards.
    auto found = indexes_.byPeer[{protocol, connectionId, endpoint}];
    if (found.empty())
        found = indexes_.byPeerAddress[{protocol, connectionId, endpoint.withoutPort()}];
    return found.empty() ? nullptr : found.front();
}

std::optional<CAaSysComGwDefRouteEntry> RouteTable::findDefault(EAaSysComGwProtocol protocol,
                                                                int connectionId) const
{
    const std::lock_guard lock(mutex_);
    // The connection id is not part of the key, hence the scan. The caller gets a copy, since
    // setDefault() may overwrite the entry.
    for (const auto& [key, route] : defaults_)
        if (route.protocol == protocol && route.connectionId == connectionId)
            return route;
    return std::nullopt;
}

bool RouteTable::leadsBackTo(const CAaSysComGwRouteEntry& other, TAaSysComSicad sender,
                             TAaSysComSicad receiver) const
{
    constexpr u32 nodeBits = 16;
    const std::lock_guard lock(mutex_);
    const CAaSysComGwRouteEntry* route = findRemote(sender, receiver);
    if (!route || route->protocol != other.protocol)
        return false;
    // With 8 valid bits, the same connection and peer are enough for true; with 16 or more, only
    // leadsTo() can give it.
    return route->leadsTo(other.localIp) ||
           (route->remoteSicValidBits < nodeBits && route->connectionId == other.connectionId &&
            Endpoint(route->remoteIp) == Endpoint(other.remoteIp));
}

} // namespace AaSysComGw
