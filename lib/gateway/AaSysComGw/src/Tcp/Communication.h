// TCP routes. Nothing is added to the stream: each message contains its own length (ReceiveBuffer.h).
//
// The gateway EU opens a route's socket here. The first route on the socket decides how it is used: as a
// client's connection (PeerData), which goes to an ExecutorThread, or as a Listener, which goes to the
// ControlThread. Routes and subscribers refer to it by a unique id, because a client gets a new descriptor
// when it connects again. A message goes from the gateway EU directly to the executor of its connection.
#pragma once
#include "ControlThread.h"
#include <functional>

namespace AaSysComGw::Tcp {

class Communication : public CNMapGwAbstractTransport {
public:
    explicit Communication(Receiver& receiver) : receiver_(receiver) {}

    bool startControlProcess() override;
    bool isCtrlProcessRunning() const override { return control_ != nullptr; }
    void terminate() override;

    int addConnection(sockaddr_storage& local, ERetainMsgHeader retain, int& uniqueId) override;
    EAaSysComGwStatus removeConnection(int uniqueId) override;
    EAaSysComGwStatus removeAllConnections() override;
    u32 getNumberOfConnections() const override { return u32(sockets_.size()); }

    EAaSysComGwStatus validateRequestParameters(EAaSysComGwProtocol protocol, ERetainMsgHeader retain,
                                                const AaSysComGwRegTcpParameters& parameters) override;
    EAaSysComGwStatus addClient(const CAaSysComGwRouteEntry& route) override;
    EAaSysComGwStatus removePeer(const CAaSysComGwRouteEntry& route) override;
    EAaSysComGwStatus addDefaultReceiver(const CAaSysComGwDefRouteEntry& route,
                                         const TcpParameters& parameters) override;
    EAaSysComGwStatus updateDefaultReceiver(const CAaSysComGwDefRouteEntry& route,
                                            const TcpParameters& parameters) override;

    EAaSysComGwStatus sendData(const CAaSysComGwRouteEntry& route, AaMessage& message,
                               std::span<const u8> data) override;

    bool subscribeForLinkEvents(const CAaSysComGwRouteEntry& route, TAaSysComSicad subscriber) override;
    bool unsubscribeFromLinkEvents(const CAaSysComGwRouteEntry& route, TAaSysComSicad subscriber) override;
    bool subscribeForDefLinkEvents(int uniqueId, TAaSysComSicad subscriber, u32 transactionId) override;
    bool unsubscribeFromDefLinkEvents(int uniqueId, TAaSysComSicad subscriber, u32 transactionId) override;

private:
    struct RouteSocket {
        sockaddr_storage local;
        AaDescriptor unused; // until it becomes one of the next two
        Peer client;
        std::shared_ptr<Listener> listener;
    };

    RouteSocket* find(int uniqueId);
    bool makeClient(int uniqueId, const sockaddr_storage& remote, const TcpParameters& parameters);
    bool serve(int uniqueId, const TcpParameters& parameters, const std::function<void(Listener&)>& allow);
    EAaSysComGwStatus setDefaultReceiver(const CAaSysComGwDefRouteEntry& route,
                                         const TcpParameters& parameters, bool isUpdate);

    Receiver& receiver_;
    std::unique_ptr<ControlThread> control_;
    std::map<int, RouteSocket> sockets_; // by unique id
};

} // namespace AaSysComGw::Tcp
