// The interfaces between the gateway and its transports. The table in Transports.cpp lists the transports.
//
// Outgoing: only the gateway EU calls a transport. It passes orders to the transport's threads through a
// Mailbox (Common/Mailbox.h), never through their SysCom queues. Incoming: these threads pass received data
// to the Receiver, which creates the SysCom message at once, in the calling thread. So the gateway EU's queue
// only contains SysCom messages, and data from outside is checked before it gets into the pool.
#pragma once
#include "AaMessage.h"
#include "Router/RouteEntry.h"

namespace AaSysComGw {

// One unit from a peer: a datagram, a record, a piece of a stream.
struct Indication {
    EAaSysComGwProtocol protocol;
    int connectionId; // of the route's local socket, from addConnection
    const sockaddr_storage& peer;
    std::span<const u8> data;  // in any memory; it is copied
    bool mayBeDropped = false; // its sender does not rely on its delivery
};

// For any thread. It never waits for the gateway EU, so the gateway EU may wait for a transport's thread.
class Receiver {
public:
    // The longest data that fits after a default route's prefix. Streams without message sizes are cut here.
    static constexpr u32 longestPiece = 65392 - sizeof(AaSysComGwUnknownSenderIndExt);

    // Allocates a message. While the pool is down to its reserve, drops data that may be dropped. For other
    // data, the transport checks the room (AaSysComPoolRoom.h) before it reads or acknowledges. Also prints
    // refusals and counts the statistics.
    virtual EAaSysComGwStatus routeIncomingMsg(const Indication& indication) = 0;
    // NULL for an unknown peer.
    virtual std::shared_ptr<const CAaSysComGwRouteEntry>
    findRoute(EAaSysComGwProtocol protocol, int connectionId, const sockaddr_storage& peer) const = 0;
    // Notifies the error subscribers of a message that UDPCP could not deliver to this peer.
    virtual void handleUDPCPDeliveryErrorInd(const Indication& lost) = 0;

protected:
    ~Receiver() = default;
};

class CNMapGwAbstractTransport {
public:
    virtual ~CNMapGwAbstractTransport() = default;

    // Starts its threads, before the first route is added. Until then, only terminate is called.
    virtual bool startControlProcess() = 0;
    virtual bool isCtrlProcessRunning() const = 0;
    // Called after removeAllConnections, if SysCom stops but the process continues. On return, its threads
    // have no more messages.
    virtual void terminate() = 0;

    // A connection is a local socket, which all routes on this endpoint share. Returns the socket, or a
    // negative number, and writes the bound address to local.
    virtual int addConnection(sockaddr_storage& local, ERetainMsgHeader retain, int& connectionId) = 0;
    // When this returns, the requester gets its reply and may bind the port. Called again after a failure.
    virtual EAaSysComGwStatus removeConnection(int connectionId) = 0;
    virtual EAaSysComGwStatus removeAllConnections() = 0; // with their peers and subscribers
    virtual u32 getNumberOfConnections() const = 0;
    // Called when the last route between this connection and this peer is removed, before removeConnection.
    virtual EAaSysComGwStatus removePeer(const CAaSysComGwRouteEntry& route) { return EAaSysComGwStatus_Ok; }

    // data is the part of the message to be sent: the whole message or its payload, which may be empty. A
    // transport that sends it later takes the message, but only if it returns Ok.
    virtual EAaSysComGwStatus sendData(const CAaSysComGwRouteEntry& route, AaMessage& message,
                                       std::span<const u8> data) = 0;

    // False: refused. When a route is removed, the router unsubscribes its remaining subscribers.
    virtual bool subscribeForLinkEvents(const CAaSysComGwRouteEntry& route, TAaSysComSicad subscriber)
    {
        return false;
    }
    virtual bool unsubscribeFromLinkEvents(const CAaSysComGwRouteEntry& route, TAaSysComSicad subscriber)
    {
        return false;
    }

    // --- Only TCP implements these.

    // Called before a default route is added.
    virtual EAaSysComGwStatus validateRequestParameters(EAaSysComGwProtocol protocol, ERetainMsgHeader retain,
                                                        const AaSysComGwRegTcpParameters& parameters)
    {
        return EAaSysComGwStatus_Ok;
    }
    // Called after a route or default route has been added. The route stays even if the call fails.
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
