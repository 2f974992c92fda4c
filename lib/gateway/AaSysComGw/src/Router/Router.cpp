/*
 * Sets up, supervises and takes down routes, and sends outgoing messages over them. A new route
 * passes its checks, takes its socket, gets an id and enters the table last, so a failure on the
 * way has little to undo; removal goes through the transport first and gives up the table entry
 * and the id at the end. Each socket taken for a stored route is matched by one release in
 * transports_. Rerouting hops have their own map by route id, and removing a single route does not
 * touch it.
 */
#include "Router.h"
#include "AaFormat.h"
#include "AaSysComGw.h"
#include "Print.h"

namespace AaSysComGw {

using namespace Common;

namespace {

// Starts as false, so IPv6 routes are refused until it is set. It is read only when a route is
// added; routes already in the table stay when it changes.
std::atomic<bool> ipv6Enabled{false};

bool isRefusedFamily(const sockaddr_storage& address)
{
    return address.ss_family == AF_INET6 && !ipv6Enabled;
}

// The part after the two endpoints is protocol, whether the header is kept, and message id.
std::string describe(const CAaSysComGwRouteEntry& route)
{
    const EndpointText local(route.localIp), remote(route.remoteIp);
    return aaFormat("LSic/LIP=0x%08x/<QOXMCU_65>%s</QOXMCU_65>:%hu, "
                    "RSic/RIP=0x%08x/%u/<QOXMCU_65>%s</QOXMCU_65>:%hu, %s/%s/0x%x",
                    route.localSicad, local.host, local.port, route.remoteSicad, route.remoteSicValidBits,
                    remote.host, remote.port, scgw_protocol_to_str(route.protocol),
                    route.keepsHeader() ? "YES" : "NO", route.msgId);
}

void printRoute(const char* what, const CAaSysComGwRouteEntry& route)
{
    routePrint.inf("%s: ID%d, fd:%d, uid:%d, %s", what, int(route.routeId), route.connectionId, route.socket,
                   describe(route).c_str());
}

std::string describe(const CAaSysComGwDefRouteEntry& route)
{
    const EndpointText local(route.localIp);
    return aaFormat("<QOXMCU_65>%s</QOXMCU_65>:%hu/%s, receiver=0x%08x, msgId=0x%04x", local.host, local.port,
                    scgw_protocol_to_str(route.protocol), route.receiver, route.msgId);
}

} // namespace

void CNMapGwRouter::printRoutes() const
{
    routePrint.inf("%d ROUTES : %zu DEFAULT ROUTES configured", int(table_.routes().size()),
                   table_.defaultRoutes().size());
}

// The address, socket and connection id are passed on by reference, so the transport can change
// them in the caller's entry. The table's keys use the connection id, so this has to come before
// the entry is stored. The function name is that of the caller, for the log.
EAaSysComGwStatus CNMapGwRouter::takeSocket(const char* function, sockaddr_storage& local, int& socket,
                                            EAaSysComGwProtocol protocol, ERetainMsgHeader retain,
                                            int& connectionId)
{
    const EAaSysComGwStatus status = transports_.add(local, socket, protocol, retain, connectionId);
    if (status)
        routePrint.err("%s(): Failed to add transport! %s", function, Utils::getHelpInfo(status).c_str());
    else if (connectionId != socket)
        print.in(__func__).dbg("Using %d instead of %d.", connectionId, socket);
    return status;
}

EAaSysComGwStatus CNMapGwRouter::addRoute(const RouteTable::Route& entry, u32& routeId)
{
    routePrint.inf("Add route: %s", describe(*entry).c_str());
    if (isRefusedFamily(entry->localIp) || isRefusedFamily(entry->remoteIp)) {
        routePrint.wrn(
            "Route has Local or Remote IP address with not supported IP version, route will not be added");
        return EAaSysComGwStatus_InvalidIpVersion;
    }
    // Checked before the socket is taken, so that a refusal has nothing to give back. The id is
    // passed by reference and returns to the caller as isConflict() left it.
    if (const EAaSysComGwStatus status = validator_.isConflict(*entry, routeId))
        return status;
    if (const EAaSysComGwStatus status = takeSocket(__func__, entry->localIp, entry->socket, entry->protocol,
                                                    entry->retainMsgHeader, entry->connectionId))
        return status;
    // Reserved after the socket, so a socket that cannot be opened costs no id. If no id is left,
    // the result is 0 and the socket just taken must be given back.
    routeId = entry->routeId = ids_.reserveID();
    if (!routeId) {
        routePrint.err("Route ID reservation failed, cannot add route");
        transports_.remove(entry->localIp, entry->protocol);
        return EAaSysComGwStatus_NoRouteId;
    }
    // Must be set before add(): from then on the transports' threads can read it, through
    // leadsBackTo().
    entry->remoteIsHere = Utils::isOwnAddress(entry->remoteIp);
    table_.add(entry);
    printRoute("Route info", *entry);
    return EAaSysComGwStatus_Ok;
}

EAaSysComGwStatus CNMapGwRouter::removeRoute(u32 routeId)
{
    // This copy keeps the route alive after the table has dropped it; the last log line still
    // reads it.
    const RouteTable::Route route = table_.findRouteWithID(routeId);
    if (!route) {
        routePrint.wrn("%s: No route with ID%d exists, removal failed", __func__, int(routeId));
        return EAaSysComGwStatus_RouteNotFound;
    }
    CNMapGwAbstractTransport& transport = *getTransport(route->protocol);
    // The set is emptied before the loop starts. If a later step fails, the route stays in the
    // table, but without subscribers.
    for (const TAaSysComSicad subscriber : std::exchange(route->subscribers, {})) // the id will be reused
        transport.unsubscribeFromLinkEvents(*route, subscriber);
    // Must be asked while the route is still in the table. When two routes share a peer, removing
    // the first leaves the peer alone and removing the second releases it.
    const EAaSysComGwStatus status =
        table_.isLastOfPeer(*route) ? transport.removePeer(*route) : EAaSysComGwStatus_Ok;
    // For TCP the transport's own status is returned, and the socket and the route are kept.
    if (status && route->protocol == EAaSysComGwProtocol_TCP)
        return status;
    // For other protocols a failed peer removal skips the release of the socket, and either
    // failure is reported as TransportNotFound. The route then keeps its table entry and its id.
    if (status || transports_.remove(route->localIp, route->protocol)) {
        routePrint.err("%s: Transport connection releasing failed", __func__);
        return EAaSysComGwStatus_TransportNotFound;
    }
    // Nothing after this point can make the removal fail. The id is released only when the table
    // no longer has a route under it, because reserveID() may hand it out again.
    table_.remove(route);
    ids_.releaseID(routeId);
    printRoute("Removed route", *route);
    return EAaSysComGwStatus_Ok;
}

EAaSysComGwStatus CNMapGwRouter::removeAllRoutes()
{
    // Ends even when a removal fails, because removeReroutingHop() takes the entry out of the map
    // before it tries to deregister the hop.
    while (!reroutingHops_.empty())
        if (const u32 routeId = reroutingHops_.rbegin()->first; !removeReroutingHop(routeId))
            routePrint.wrn("%s: Failed to remove rerouting hop for route ID%d", __func__, int(routeId));
    // The table and the ids are reset whatever the status is; it is only passed on to the caller.
    const EAaSysComGwStatus status = transports_.removeAll();
    table_.clear();
    ids_.resetIdPool();
    return status;
}

// Scans the routes, as no index has the local socket as its key. If several routes share the
// socket, the one with the lowest id is returned.
const CAaSysComGwRouteEntry* CNMapGwRouter::getRouteWithLocalSocket(const sockaddr_storage& local,
                                                                    EAaSysComGwProtocol protocol) const
{
    for (const auto& [id, route] : table_.routes())
        if (Utils::compareIpAndPort(&route->localIp, &local) &&
            Utils::compareSocketType(route->protocol, protocol))
            return route.get();
    return nullptr;
}

EAaSysComGwStatus CNMapGwRouter::addDefaultRoute(CAaSysComGwDefRouteEntry& entry, bool& updated)
{
    routePrint.inf("Add default route: LIP=%s", describe(entry).c_str());
    if (isRefusedFamily(entry.localIp)) {
        routePrint.wrn("Route has IP address with not supported IP version, route will not be added");
        return EAaSysComGwStatus_InvalidIpVersion;
    }
    // A default route takes its socket with ERetainMsgHeader_No, so it can share one with a
    // headerless route, but not with one that keeps the header.
    if (const auto* route = getRouteWithLocalSocket(entry.localIp, entry.protocol);
        route && route->keepsHeader()) {
        const EndpointText local(entry.localIp);
        routePrint.err("Socket %s:%hu/%s is already used in a 'real' route with retainMsgHeader enabled",
                       local.host, local.port, scgw_protocol_to_str(entry.protocol));
        return EAaSysComGwStatus_SocketInUse;
    }
    if (const EAaSysComGwStatus status = takeSocket(__func__, entry.localIp, entry.socket, entry.protocol,
                                                    ERetainMsgHeader_No, entry.connectionId))
        return status;
    // Points into the table, where setDefault() overwrites the entry in place. It must therefore
    // be used up before that call.
    const CAaSysComGwDefRouteEntry* previous = table_.getDefaultRoute({entry.localIp, entry.protocol});
    updated = previous != nullptr;
    if (previous) {
        routePrint.inf("%s() %d: Remove previous default route (%s)", "addDefaultRouteToMap", __LINE__,
                       describe(*previous).c_str());
        // Gives back the hold that the replaced route had on the socket. The new route already has
        // its own by now, so the socket is not given up in between.
        transports_.remove(previous->localIp, previous->protocol);
    }
    table_.setDefault(entry);
    routePrint.in(__func__).dbg("-------------- default receiver -------------------");
    routePrint.in(__func__).dbg("| receiver:0x%08x msgID:0x%04x", entry.receiver, entry.msgId);
    return EAaSysComGwStatus_Ok;
}

// A hop that another route has registered is shared: with routes 4 and 7 to one destination and
// hop 30, the map has 30 under both. A hop that is in no entry belongs to someone else; it is used
// but not recorded, so removal will not deregister it. Hop id 0 after registering means failure,
// and nothing is recorded.
bool CNMapGwRouter::addReroutingHop(u32 routeId, TAaSysComSicad destination)
{
    u32 hopId = 0;
    if (AaSysComHopGetId(destination, AASYSCOM_GW_CPID, &hopId) != 0)
        hopId = AaSysComHopRegister(destination, 0, AASYSCOM_GW_CPID);
    else if (!isReroutingHop(hopId)) // this hop existed before the route and stays after it
        return true;
    if (hopId)
        reroutingHops_[routeId] = hopId;
    return hopId != 0;
}

bool CNMapGwRouter::removeReroutingHop(u32 routeId)
{
    const auto hop = reroutingHops_.extract(routeId);
    // The route's own entry is already out of the map, so the search finds only other users. In
    // the example of hop 30, removing route 4 leaves the hop and removing route 7 deregisters it.
    // A route without an entry counts as success.
    return !hop || isReroutingHop(hop.mapped()) || AaSysComHopDeregister(hop.mapped()) == hop.mapped();
}

bool CNMapGwRouter::isReroutingHop(u32 hopId) const
{
    return std::ranges::any_of(reroutingHops_, [=](const auto& each) { return each.second == hopId; });
}

// Any request type other than Subscribe is handled as unsubscribing.
EAaSysComGwStatus CNMapGwRouter::superviseRoute(const AaSysComGwRouteSupervisionReq& request)
{
    const bool subscribes = request.type == EAaSysComGwRouteSubReqType_Subscribe;
    const char* function = subscribes ? "subscribeForLinkEvents" : "unsubscribeFromLinkEvents";
    const RouteTable::Route route = table_.findRouteWithID(request.routeId);
    if (!route) {
        routePrint.wrn("%s(): Route with id %u does not exists!", function, request.routeId);
        return EAaSysComGwStatus_RouteNotFound;
    }
    CNMapGwAbstractTransport& transport = *getTransport(route->protocol);
    const bool done = subscribes ? transport.subscribeForLinkEvents(*route, request.subscriber)
                                 : transport.unsubscribeFromLinkEvents(*route, request.subscriber);
    // Changes only when the transport has agreed, so that removeRoute() undoes just the
    // subscriptions that exist. Being a set, it has a repeated subscriber once.
    if (done && subscribes)
        route->subscribers.insert(request.subscriber);
    else if (done)
        route->subscribers.erase(request.subscriber);
    const EndpointText remote(route->remoteIp);
    routePrint(
        done ? Inf : Wrn,
        "%s(): %s on route (link) events %s, routeId=%u, subscriber=0x%x, protocol=%u, uniqueId=%d, sd=%i, "
        "RIP=<QOXMCU_65>%s</QOXMCU_65>:%hu",
        function, subscribes ? "Subscribing" : "Unsubscribing", done ? "succeeded" : "failed",
        request.routeId, request.subscriber, route->protocol, route->socket, route->connectionId, remote.host,
        remote.port);
    return done ? EAaSysComGwStatus_Ok : EAaSysComGwStatus_TransportError;
}

// Unlike for normal routes, the subscribers are not recorded here; the transport gets the
// connection id and the transaction id with each request.
EAaSysComGwStatus CNMapGwRouter::superviseDefaultRoute(const AaSysComGwDefRouteSupervisionReq& request,
                                                       const sockaddr_storage& local)
{
    const bool subscribes = request.type == EAaSysComGwRouteSubReqType_Subscribe;
    const char* function = subscribes ? "subscribeForDefLinkEvents" : "unsubscribeFromDefLinkEvents";
    const CAaSysComGwDefRouteEntry* route = table_.getDefaultRoute({local, request.protocol});
    if (!route) {
        routePrint.in(function).wrn("Default route %sdoes not exists, protocol=%d.",
                                    Endpoint(local).isAny() ? "any " : "", int(request.protocol));
        return EAaSysComGwStatus_RouteNotFound;
    }
    CNMapGwAbstractTransport& transport = *getTransport(route->protocol);
    const bool done = subscribes
                          ? transport.subscribeForDefLinkEvents(route->connectionId, request.subscriber,
                                                                request.transactionId)
                          : transport.unsubscribeFromDefLinkEvents(route->connectionId, request.subscriber,
                                                                   request.transactionId);
    const auto log = routePrint.in(function);
    log(done ? Inf : Wrn,
        "%s on default route (link) events %s, protocol=%d%s subscriber=0x%x transactionId=%#x.",
        subscribes ? "Subscribing" : "Unsubscribing", done ? "succeeded" : "failed", int(request.protocol),
        subscribes ? "" : ",", request.subscriber, request.transactionId);
    return done ? EAaSysComGwStatus_Ok : EAaSysComGwStatus_TransportError;
}

// Searches the table without the lock, so it must run in the gateway EU, the only thread that
// changes the table. If no route is found, the message is left as it was for the caller to deal
// with.
EAaSysComGwStatus CNMapGwRouter::routeOutgoingMsg(AaMessage& message)
{
    const CAaSysComGwRouteEntry* route = table_.findRemote(message.sender(), message.receiver());
    if (!route) [[unlikely]]
        return EAaSysComGwStatus_RouteNotFound;
    // The check spares normal traffic the cost of turning the address into text for each message.
    if (print.isOn()) [[unlikely]]
        print.in(__func__).dbg(
            "Found remote route for RSic 0x%08x: ID%u, RIP=<QOXMCU_65>%s</QOXMCU_65>:%hu/%s",
            message.receiver(), route->routeId, EndpointText(route->remoteIp).host,
            Endpoint(route->remoteIp).port, scgw_protocol_to_str(route->protocol));
    // Headerless routes send from the payload on, others from the first byte of the message. The
    // length is computed from the same route's header setting and has to fit this start.
    const u8* start = route->keepsHeader() ? static_cast<const u8*>(message.get()) : message.payload();
    const size_t length = size_t(Utils::getOutgoingMsgDataLength(route->retainMsgHeader, message.get()));
    return getTransport(route->protocol)->sendData(*route, message, {start, length});
}

} // namespace AaSysComGw

void AaSysComGwSetIPv6Enabled(u32 enabled)
{
    AaSysComGw::ipv6Enabled = enabled != 0;
    AaSysComGw::print.inf("%s IPv6 support", enabled ? "Enabled" : "Disabled");
}

// Gives 1 or 0, not the number that was set: after setting 5 it returns 1.
u32 AaSysComGwIsIPv6Enabled()
{
    return AaSysComGw::ipv6Enabled;
}
