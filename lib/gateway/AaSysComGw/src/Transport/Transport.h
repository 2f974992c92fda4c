// What the gateway asks of a transport, and what a transport may ask of the gateway. The table in
// Transports.cpp names the transports.
//
// Out: the gateway EU alone calls a transport. What the transport's own threads have to do reaches them
// through a Mailbox (Common/Mailbox.h), never through their SysCom queues. In: those threads hand what they
// received to the Receiver, which makes the SysCom message at once, in the calling thread. Nothing but SysCom
// messages ever stands in the gateway EU's queue, and no byte from outside lies in the pool before it was
// admitted.
#pragma once
#include "AaMessage.h"
#include "Router/RouteEntry.h"

namespace AaSysComGw {

// One unit from a peer: a datagram, a record, a piece of a stream.
struct Indication {
    EAaSysComGwProtocol protocol;
    int connectionId; // of the route's local socket, as addConnection gave it
    const sockaddr_storage& peer;
    std::span<const u8> data;  // in any memory; it is copied
    bool mayBeDropped = false; // its sender has been promised nothing
};

// For any thread. It never waits for the gateway EU, so that may wait for a transport's thread.
class Receiver {
public:
    // What fits behind the longest prefix of a default route: a stream without framing is cut here.
    static constexpr u32 longestPiece = 65392 - sizeof(AaSysComGwUnknownSenderIndExt);

    // Takes a buffer of the pool. While that is down to its reserve, what may be dropped is dropped here; for
    // anything else the transport asks AaSysComPoolRoom.h before it reads or acknowledges. Refusals are
    // printed and the statistics counted here.
    virtual EAaSysComGwStatus routeIncomingMsg(const Indication& indication) = 0;
    // NULL for a stranger.
    virtual std::shared_ptr<const CAaSysComGwRouteEntry>
    findRoute(EAaSysComGwProtocol protocol, int connectionId, const sockaddr_storage& peer) const = 0;
    // What UDPCP was given to send to this peer and has given up: the error subscribers are told.
    virtual void handleUDPCPDeliveryErrorInd(const Indication& lost) = 0;

protected:
    ~Receiver() = default;
};

class CNMapGwAbstractTransport {
public:
    virtual ~CNMapGwAbstractTransport() = default;

    // Its threads, which start with the first route. Until then, only terminate is called.
    virtual bool startControlProcess() = 0;
    virtual bool isCtrlProcessRunning() const = 0;
    // When SysCom stops in a process that goes on, after removeAllConnections. On return its threads hold no
    // message any more.
    virtual void terminate() = 0;

    // A connection is a local socket, which all routes on that endpoint share. The result is the socket, or
    // negative; the bound address is written back.
    virtual int addConnection(sockaddr_storage& local, ERetainMsgHeader retain, int& connectionId) = 0;
    // The requester is answered on return, and may then bind the port. After a failure it is called again.
    virtual EAaSysComGwStatus removeConnection(int connectionId) = 0;
    virtual EAaSysComGwStatus removeAllConnections() = 0; // with their peers and subscribers
    virtual u32 getNumberOfConnections() const = 0;
    // The last route between this connection and this peer goes, before the connection does.
    virtual EAaSysComGwStatus removePeer(const CAaSysComGwRouteEntry& route) { return EAaSysComGwStatus_Ok; }

    // data is what travels, in the message: all of it or its payload, which may be empty. A transport that
    // sends later moves the message away; it does so only when it answers Ok.
    virtual EAaSysComGwStatus sendData(const CAaSysComGwRouteEntry& route, AaMessage& message,
                                       std::span<const u8> data) = 0;

    // False: refused. The router unsubscribes whoever is left when a route goes.
    virtual bool subscribeForLinkEvents(const CAaSysComGwRouteEntry& route, TAaSysComSicad subscriber)
    {
        return false;
    }
    virtual bool unsubscribeFromLinkEvents(const CAaSysComGwRouteEntry& route, TAaSysComSicad subscriber)
    {
        return false;
    }

    // --- TCP alone is asked these.

    // Before a default route is added.
    virtual EAaSysComGwStatus validateRequestParameters(EAaSysComGwProtocol protocol, ERetainMsgHeader retain,
                                                        const AaSysComGwRegTcpParameters& parameters)
    {
        return EAaSysComGwStatus_Ok;
    }
    // After a route or default route is added; it stays when this fails.
    virtual EAaSysComGwStatus addClient(const CAaSysComGwRouteEntry& route) { return EAaSysComGwStatus_Ok; }
    virtual EAaSysComGwStatus addDefaultReceiver(const CAaSysComGwDefRouteEntry& route,
                                                 const AaSysComCommon::TcpParameters& parameters)
    {
        return EAaSysComGwStatus_Ok;
    }
    virtual EAaSysComGwStatus updateDefaultReceiver(const CAaSysComGwDefRouteEntry& route,
                                                    const AaSysComCommon::TcpParameters& parameters)
    {
        return EAaSysComGwStatus_Ok;
    }
    virtual bool subscribeForDefLinkEvents(int connectionId, TAaSysComSicad subscriber, u32 transactionId)
    {
        return false;
    }
    virtual bool unsubscribeFromDefLinkEvents(int connectionId, TAaSysComSicad subscriber, u32 transactionId)
    {
        return false;
    }
};

// Transports.cpp.
void readTransportSettings();
std::unique_ptr<CNMapGwAbstractTransport> createTransport(EAaSysComGwProtocol protocol, Receiver& receiver);

} // namespace AaSysComGw
