// A connection: that of a client route, which may use several sockets in turn, or an accepted one.
#pragma once
#include "AaTcpSilence.h"
#include "Common/LinkNotification.h"
#include "Common/PeerThread.h"
#include "ReceiveBuffer.h"
#include "SentMessages.h"

namespace AaSysComGw::Tcp {

class ExecutorThread;
class Listener;

enum PeerStatus {
    PeerStatus_NotConnected = 0,
    PeerStatus_Connecting = 1,
    PeerStatus_Connected = 2,
    PeerStatus_Closed = 4
};

using Common::never;

struct PeerData : Common::PeerState {
    static constexpr u32 lifeTimeMs = 500; // of a queued message; no tag changes it

    bool isTypeClient() const { return parameters.route.routeType == EAaSysComGwTcpType_Client; }
    bool isTransparent() const { return parameters.route.msgSizePos == AASYSCOM_GW_TCP_TRANSPARENT; }

    const int uniqueId;
    const int parentUniqueId; // of the route's socket; a client is its own parent
    const sockaddr_storage remote;
    const TcpParameters parameters;
    ExecutorThread& executor;
    const std::weak_ptr<Listener> listener; // that accepted it

    // After the executor has got the connection, only the executor uses the rest.
    AaDescriptor socket;
    sockaddr_storage local{}; // of a client
    PeerStatus status = PeerStatus_NotConnected;
    ReceiveBuffer received{parameters.route};
    SentMessages sent;

    bool isPostponed = false; // connects with its first message
    bool isRetrying = false;  // the last attempt to connect failed, and that was printed
    bool isBlocked = false;   // the socket is full
    bool wasBroken = false;   // a send has read the socket's error, so the end would look normal
    AaTcpSilence silence;
    u64 askedUntil = 0; // end of the time with frequent probes; 0: none
};

using Peer = std::shared_ptr<PeerData>;

// Subscribers of both kinds, by the unique id of the route's socket.
struct Subscribers {
    // True: all were notified.
    bool notify(const sockaddr_storage& remote, int parentUniqueId, EAaSysComGwRouteStatus status)
    {
        const bool areRoutesNotified = ofRoutes.notify(remote, parentUniqueId, status);
        return ofDefaultRoutes.notify(parentUniqueId, status) && areRoutesNotified;
    }

    Common::LinkNotification::SubscribersQueue ofRoutes;
    Common::LinkNotification::SubscribersLocal ofDefaultRoutes;
};

} // namespace AaSysComGw::Tcp
