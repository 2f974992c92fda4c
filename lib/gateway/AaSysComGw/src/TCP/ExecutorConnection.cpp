// A client connects, and after every failure or loss gets a new socket on its old local endpoint and tries
// again, without end. An accepted connection begins connected and is forgotten when it ends.
#include "ExecutorThread.h"
#include "Listener.h"

namespace AaSysComGw::Tcp {

namespace {

// A peer may be away for months: of the failed attempts in a row only the first is worth a warning.
void printFailedConnect(PeerData& peer, int error)
{
    (std::exchange(peer.isRetrying, true) ? LightLoggerLogDebug : LightLoggerLogWarning)(
        tcpPrint.featureId, "handleConnect", &peer.remote,
        "Failed to connect sd=%d, uniqueId=%d, ret=%d, errno=%d (%s).", peer.socket.get(), peer.uniqueId, -1,
        error, strerror(error));
}

void connectLater(PeerData& peer)
{
    peer.connectAt = aaNow() + Settings::reconnectDelayMs() * aaMillisecond;
}

bool createSocket(PeerData& peer)
{
    peer.socket = Utils::createAndBindSocket(peer.local);
    if (peer.socket && !Utils::updateSupervision(peer.socket.get(), peer.parameters.supervision))
        peer.socket.reset();
    return bool(peer.socket);
}

} // namespace

void ExecutorThread::handleConnect(const Peer& peer)
{
    peer->isPostponed = false;
    peer->connectAt = never;
    if (!peer->socket && !createSocket(*peer))
        return connectLater(*peer);
    const int sd = peer->socket.get();
    if (connect(sd, Common::asSockaddr(peer->remote), Common::lengthOf(peer->remote)) == 0)
        return handleConnected(peer);
    if (errno != EINPROGRESS) {
        printFailedConnect(*peer, errno);
        return handleRefresh(peer); // a port that the kernel chose is lost with the attempt
    }
    peer->status = PeerStatus_Connecting;
    if (!peer->isRetrying)
        TCP_INFO(&peer->remote, "Connection in progress..., sd=%d, uniqueId=%d, ret=%d, errno=%d (%s).", sd,
                 peer->uniqueId, -1, EINPROGRESS, strerror(EINPROGRESS));
}

void ExecutorThread::handleConnectStatus(const Peer& peer)
{
    int error = 0;
    socklen_t length = sizeof error;
    if (getsockopt(peer->socket.get(), SOL_SOCKET, SO_ERROR, &error, &length) != 0)
        error = errno;
    if (!error)
        return handleConnected(peer);
    printFailedConnect(*peer, error);
    handleRefresh(peer);
    subscribers_.notify(peer->remote, peer->parentUniqueId, EAaSysComGwRouteStatus_SetupFailed);
}

void ExecutorThread::handleConnected(const Peer& peer)
{
    if (peer->isTypeClient())
        TCP_INFO(&peer->remote, "Connected, sd=%d, uniqueId=%d.", peer->socket.get(), peer->uniqueId);
    else
        TCP_INFO(&peer->remote, "Successfully accepted connection, sd=%d, cUniqueId=%d, pUniqueId=%d.",
                 peer->socket.get(), peer->uniqueId, peer->parentUniqueId);
    peer->status = PeerStatus_Connected;
    peer->isRetrying = false;
    subscribers_.notify(peer->remote, peer->parentUniqueId, EAaSysComGwRouteStatus_Up);
    handleSend(*peer);
}

void ExecutorThread::handleShutdownOnSocket(const Peer& peer, EAaSysComGwRouteStatus status)
{
    constexpr int receiveError = 3, orderlyShutdown = 4; // as the log tells them
    const bool isOrderly = status == EAaSysComGwRouteStatus_Closed;
    TCP_INFO(&peer->remote,
             "Shutdown received, CHILD_SD = %d, uniqueId=%d, CHILD_PEER_STATUS=%d, RECEIVE_DATA_STATUS=%d.",
             peer->socket.get(), peer->uniqueId, int(peer->status),
             isOrderly ? orderlyShutdown : receiveError);
    if (!isOrderly)
        Utils::resetOnClose(peer->socket.get());
    if (peer->isTypeClient())
        handleRefresh(peer);
    else
        handleClose(peer);
    // Its successor is announced after this, because the control thread waits for a rival that it still
    // finds.
    subscribers_.notify(peer->remote, peer->parentUniqueId, status);
    if (const auto listener = peer->listener.lock())
        listener->forget(*peer);
}

// Nothing of the old stream reaches the new one, in either direction.
void ExecutorThread::handleRefresh(const Peer& peer)
{
    const int old = peer->socket.get();
    setUpEvents(peer, 0);
    shutdown(old, SHUT_RDWR); // also if a child process has not let go of it yet
    peer->status = PeerStatus_NotConnected;
    peer->received.clear();
    peer->queue.rewind();
    peer->isBlocked = peer->waitsForPool = peer->wasBroken = false;
    peer->sendError = 0;
    if (createSocket(*peer) && !peer->isRetrying) // at once, to keep the port
        TCP_INFO(&peer->remote, "Replaced %d with %d descriptor, uniqueId=%d.", old, peer->socket.get(),
                 peer->uniqueId);
    connectLater(*peer);
}

void ExecutorThread::handleClose(const Peer& peer)
{
    setUpEvents(peer, 0);
    peer->status = PeerStatus_Closed;
    peer->connectAt = never;
    peer->isPostponed = peer->waitsForPool = false;
    peer->sendError = 0;
    if (const u32 count = peer->queue.dropAll())
        TCP_WARNING(&peer->remote, "Dropped %u messages of a closed connection, uniqueId=%d.", count,
                    peer->uniqueId);
    const int sd = peer->socket.get();
    if (!peer->socket)
        return;
    if (shutdown(sd, SHUT_RDWR) != 0 && errno != ENOTCONN)
        TCP_WARNING(nullptr, "Failed to shutdown connection, sd=%d, errno=%d (%s).", sd, errno,
                    strerror(errno));
    if (peer->socket.close())
        TCP_INFO(nullptr, "Successfully closed socket %d.", sd);
    else
        TCP_ERROR(nullptr, "Failed to close socket %d, errno=%d (%s)!", sd, errno, strerror(errno));
}

} // namespace AaSysComGw::Tcp
