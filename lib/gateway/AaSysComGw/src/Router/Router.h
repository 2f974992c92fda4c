// Adding and removing routes with their sockets, hops and subscribers, and the way out. For the gateway EU.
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

    // The entry gets its bound address and connection. With AlreadyExists, routeId is that route's.
    EAaSysComGwStatus addRoute(const RouteTable::Route& entry, u32& routeId);
    EAaSysComGwStatus removeRoute(u32 routeId);
    EAaSysComGwStatus removeAllRoutes();
    // updated: it took the place of another one.
    EAaSysComGwStatus addDefaultRoute(CAaSysComGwDefRouteEntry& entry, bool& updated);

    bool addReroutingHop(u32 routeId, TAaSysComSicad destination);
    bool removeReroutingHop(u32 routeId);

    EAaSysComGwStatus superviseRoute(const AaSysComGwRouteSupervisionReq& request);
    EAaSysComGwStatus superviseDefaultRoute(const AaSysComGwDefRouteSupervisionReq& request,
                                            const sockaddr_storage& local);

    // After a failure the message is still there.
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
    std::map<u32, u32> reroutingHops_; // by route; those without header may share an address, and so a hop
};

} // namespace AaSysComGw
