// Adds and removes routes with their sockets, hops and subscribers. Sends messages. For the gateway EU.
#pragma once
#include "Incoming.h"
#include "RouteIds.h"
#include "Transport/TransportHandler.h"
#include "Validator.h"

namespace AaSysComGw {

class CNMapGwRouter {
public:
    explicit CNMapGwRouter(TAaSysComSicad own) : incoming_(table_, own), transports_(incoming_) {}

    const RouteTable& table() const { return table_; }
    CNMapGwAbstractTransport* getTransport(EAaSysComGwProtocol protocol) const
    {
        return transports_.getTransport(protocol);
    }

    // Sets the entry's bound address and connection. AlreadyExists: routeId returns the existing route's id.
    EAaSysComGwStatus addRoute(const RouteTable::Route& entry, u32& routeId);
    EAaSysComGwStatus removeRoute(u32 routeId);
    EAaSysComGwStatus removeAllRoutes();
    // updated: it has replaced another one.
    EAaSysComGwStatus addDefaultRoute(CAaSysComGwDefRouteEntry& entry, bool& updated);

    bool addReroutingHop(u32 routeId, TAaSysComSicad destination);
    bool removeReroutingHop(u32 routeId);

    EAaSysComGwStatus superviseRoute(const AaSysComGwRouteSupervisionReq& request);
    EAaSysComGwStatus superviseDefaultRoute(const AaSysComGwDefRouteSupervisionReq& request,
                                            const sockaddr_storage& local);

    // After a failure, the caller still has the message.
    EAaSysComGwStatus routeOutgoingMsg(AaMessage& message);

    void printRoutes() const;
    void terminate() { transports_.terminate(); }

private:
    EAaSysComGwStatus takeSocket(const char* function, sockaddr_storage& local, int& socket,
                                 EAaSysComGwProtocol protocol, ERetainMsgHeader retain, int& connectionId);
    const CAaSysComGwRouteEntry* getRouteWithLocalSocket(const sockaddr_storage& local,
                                                         EAaSysComGwProtocol protocol) const;
    bool isReroutingHop(u32 hopId) const;

    RouteTable table_;
    Incoming incoming_;
    CNMapGwTPHandler transports_;
    CNMapGwRouteIDAllocator ids_;
    const Validator validator_{table_.routes()};
    std::map<u32, u32> reroutingHops_; // by route; routes without header may share an address, and so a hop
};

} // namespace AaSysComGw
