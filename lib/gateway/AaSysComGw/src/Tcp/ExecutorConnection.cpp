// A client connects. After every failure or loss, it gets a new socket on its old local endpoint and tries
// again, without limit. An accepted connection is already connected, and is removed when it ends.
#include "Common/SocketOptions.h"
#include "ExecutorThread.h"
#include "Listener.h"

namespace AaSysComGw::Tcp {

namespace {

// A peer may be away for months, so only the first of several failed attempts is logged as a warning.
EAaSysLogSeverityLevel severityOfFailure(PeerData& peer)
{
    return std::exchange(peer.isRetrying, true) ? Dbg : Wrn;
}

void printFailedConnect(PeerData& peer, int error)
{
    tcpPrint.in("handleConnect", &peer.remote)(severityOfFailure(peer),
                                               "Failed to connect sd=%d, uniqueId=%d, ret=%d, errno=%d (%s).",
                                               peer.socket.get(), peer.uniqueId, -1, error, strerror(error));
}

void connectLater(PeerData& peer)
{
    const u32 delayMs = Settings::reconnectDelayMs();
    tcpPrint.in(__func__).dbg("Create timer, uniqueId=%d delayMs=%u.", peer.uniqueId, delayMs);
    peer.connectAt = aaNow() + delayMs * aaMillisecond;
}

// Replaces the old socket, which is closed even on failure. The local address may be missing for months.
bool createSocket(PeerData& peer)
{
    constexpr const char* function = "handleRefresh";
    const AaDescriptor old = std::move(peer.socket);
    AaDescriptor fresh(socket(peer.local.ss_family, SOCK_STREAM | SOCK_CLOEXEC, IPPROTO_TCP));
    const int sd = fresh.get();
    if (!fresh) {
        tcpPrint.in(function)(severityOfFailure(peer), "Failed to create socket, uniqueId=%d, errno=%d (%s).",
                              peer.uniqueId, errno, strerror(errno));
        return false;
    }
    if (!Utils::updateOptions(sd) || !Utils::updateSupervision(sd, peer.parameters.supervision))
        return false;
    if (bind(sd, Common::asSockaddr(peer.local), Common::lengthOf(peer.local)) != 0) {
        tcpPrint.in(function, &peer.local)(severityOfFailure(peer),
                                           "Failed to bind address, sd=%d, uniqueId=%d, errno=%d (%s).", sd,
                                           peer.uniqueId, errno, strerror(errno));
        return false;
    }
    if (!peer.isRetrying)
        tcpPrint.in(__func__).inf("Socket created, child sd=%d, uniqueId=%d.", sd, peer.uniqueId);
    peer.socket = std::move(fresh);
    return true;
}

} // namespace

void ExecutorThread::handleConnect(const Peer& peer)
{
    tcpPrint.in(__func__).dbg("ACTION handleConnect");
    peer->isPostponed = false;
    peer->connectAt = never;
    if (!peer->socket && !createSocket(*peer))
        return connectLater(*peer);
    constexpr unsigned synRetries = 2; // longer pauses would only delay the next connection
    const int sd = peer->socket.get();
    Common::TcpSocketOptions::setSynCnt(sd, synRetries);
    if (connect(sd, Common::asSockaddr(peer->remote), Common::lengthOf(peer->remote)) == 0)
        return handleConnected(peer);
    if (errno != EINPROGRESS) {
        printFailedConnect(*peer, errno);
        return handleRefresh(peer); // the failed attempt has released a port that the kernel chose
    }
    peer->status = PeerStatus_Connecting;
    if (!peer->isRetrying)
        tcpPrint.in(__func__, &peer->remote)
            .inf("Connection in progress..., sd=%d, uniqueId=%d, ret=%d, errno=%d (%s).", sd, peer->uniqueId,
                 -1, EINPROGRESS, strerror(EINPROGRESS));
}

void ExecutorThread::handleConnectStatus(const Peer& peer)
{
    int error = 0;
    socklen_t length = sizeof error;
    if (getsockopt(peer->socket.get(), SOL_SOCKET, SO_ERROR, &error, &length) != 0)
        error = errno;
    tcpPrint.in(__func__).dbg("IN: peerStatus=%d uniqueId=%d",
                              error ? PeerStatus_NotConnected : PeerStatus_Connected, peer->uniqueId);
    if (!error)
        return handleConnected(peer);
    printFailedConnect(*peer, error);
    handleRefresh(peer);
    if (!subscribers_.notify(peer->remote, peer->parentUniqueId, EAaSysComGwRouteStatus_SetupFailed))
        tcpPrint.in(__func__, &peer->remote)
            .wrn("Failed to notify about link setup failure, child uniqueId=%d.", peer->uniqueId);
}

void ExecutorThread::handleConnected(const Peer& peer)
{
    if (peer->isTypeClient())
        tcpPrint.in(__func__, &peer->remote)
            .inf("Connected, sd=%d, uniqueId=%d.", peer->socket.get(), peer->uniqueId);
    else
        tcpPrint.in(__func__, &peer->remote)
            .inf("Successfully accepted connection, sd=%d, cUniqueId=%d, pUniqueId=%d.", peer->socket.get(),
                 peer->uniqueId, peer->parentUniqueId);
    peer->status = PeerStatus_Connected;
    peer->isRetrying = false;
    subscribers_.notify(peer->remote, peer->parentUniqueId, EAaSysComGwRouteStatus_Up);
    handleSend(*peer);
}

// A further connection may mean that the peer's host was restarted, which the old connection would notice
// only after the route's keep-alive time. Asked for an answer, such a host resets the old connection.
void ExecutorThread::askForLife(PeerData& peer)
{
    constexpr unsigned probes = 3, seconds = 1;
    constexpr u64 enough = 10 * aaSecond; // a peer that has not answered by then is lost
    if (peer.status != PeerStatus_Connected)
        return;
    peer.lookAt = std::min(peer.lookAt, aaNow() + aaSecond);
    if (std::exchange(peer.askedUntil, aaNow() + enough)) // each change would send a probe at once
        return;
    const int sd = peer.socket.get();
    Common::TcpSocketOptions::setKeepCnt(sd, probes);
    Common::TcpSocketOptions::setKeepIntvl(sd, seconds);
    Common::TcpSocketOptions::setKeepIdle(sd, seconds);
}

void ExecutorThread::controlSilence(const Peer& peer)
{
    peer->lookAt = never;
    if (peer->status != PeerStatus_Connected)
        return;
    if (peer->askedUntil && peer->askedUntil <= aaNow()) {
        peer->askedUntil = 0;
        Utils::updateSupervision(peer->socket.get(), peer->parameters.supervision);
    }
    const AaTcpSilence::Peer state = peer->waitsForPool // read its remaining data first
                                         ? AaTcpSilence::Awaited
                                         : peer->silence.look(peer->socket.get());
    if (state == AaTcpSilence::Awaited || peer->askedUntil)
        peer->lookAt = aaNow() + aaSecond;
    if (state != AaTcpSilence::Lost)
        return;
    tcpPrint.in(__func__, &peer->remote)
        .wrn("The peer does not answer any more, sd=%d, uniqueId=%d.", peer->socket.get(), peer->uniqueId);
    handleShutdownOnSocket(peer, EAaSysComGwRouteStatus_Lost);
}

void ExecutorThread::handleShutdownOnSocket(const Peer& peer, EAaSysComGwRouteStatus status)
{
    constexpr int receiveError = 3, orderlyShutdown = 4; // as printed in the log
    const bool isOrderly = status == EAaSysComGwRouteStatus_Closed;
    if (const u32 count = peer->sent.recordUnacknowledged(peer->socket.get(), peer->queue.sentOfFirst()))
        tcpPrint.in(__func__, &peer->remote)
            .wrn("The peer has not acknowledged the last %u messages, uniqueId=%d.", count, peer->uniqueId);
    tcpPrint.in(__func__, &peer->remote)
        .inf("Shutdown received, CHILD_SD = %d, uniqueId=%d, CHILD_PEER_STATUS=%d, RECEIVE_DATA_STATUS=%d.",
             peer->socket.get(), peer->uniqueId, int(peer->status),
             isOrderly ? orderlyShutdown : receiveError);
    if (!isOrderly)
        aaTcpResetOnClose(peer->socket.get());
    if (peer->isTypeClient())
        handleRefresh(peer);
    else
        handleClose(peer);
    const auto listener = peer->listener.lock();
    const bool routeIsUp = listener && listener->retire(*peer);
    // A new connection is announced after this, because the control thread waits for a rival that it still
    // finds.
    if (!(routeIsUp ? subscribers_.ofDefaultRoutes.notify(peer->parentUniqueId, status)
                    : subscribers_.notify(peer->remote, peer->parentUniqueId, status)))
        tcpPrint.in(__func__, &peer->remote)
            .wrn("Failed to notify about link lost, uniqueId=%d", peer->uniqueId);
    if (listener)
        listener->forget(*peer);
}

// Replaces the socket. No data of the old stream gets into the new one, in either direction.
void ExecutorThread::handleRefresh(const Peer& peer)
{
    tcpPrint.in(__func__).dbg("ACTION ExecutorAction_RefreshSocket");
    const int old = peer->socket.get();
    setUpEvents(peer, 0);
    shutdown(old, SHUT_RDWR); // a child process may still have the socket open
    peer->status = PeerStatus_NotConnected;
    peer->received.clear();
    peer->queue.rewind();
    peer->sent.clear();
    peer->isBlocked = peer->waitsForPool = peer->wasBroken = false;
    peer->sendError = 0;
    peer->silence = {};
    if (createSocket(*peer) && !peer->isRetrying) // at once, to keep the port
        tcpPrint.in(__func__, &peer->remote)
            .inf("Replaced %d with %d descriptor, uniqueId=%d.", old, peer->socket.get(), peer->uniqueId);
    connectLater(*peer);
}

void ExecutorThread::handleClose(const Peer& peer)
{
    tcpPrint.in(__func__).dbg("ACTION ExecutorAction_Close");
    setUpEvents(peer, 0);
    peer->status = PeerStatus_Closed;
    peer->connectAt = never;
    peer->isPostponed = peer->waitsForPool = false;
    peer->sendError = 0;
    if (const u32 count = peer->queue.dropAll())
        tcpPrint.in(__func__, &peer->remote)
            .wrn("Dropped %u messages of a closed connection, uniqueId=%d.", count, peer->uniqueId);
    const int sd = peer->socket.get();
    if (!peer->socket)
        return;
    if (shutdown(sd, SHUT_RDWR) != 0 && errno != ENOTCONN)
        tcpPrint.in(__func__).wrn("Failed to shutdown connection, sd=%d, errno=%d (%s).", sd, errno,
                                  strerror(errno));
    const bool isClosed = peer->socket.close();
    if (isClosed)
        tcpPrint.in(__func__).inf("Successfully closed socket %d.", sd);
    else
        tcpPrint.in(__func__).err("Failed to close socket %d, errno=%d (%s)!", sd, errno, strerror(errno));
    tcpPrint.in(__func__).inf(
        "Peer data does not exists anymore. %s to close the socket. %s response, uniqueId=%d.",
        isClosed ? "Succeed" : "Failed", peer->isTypeClient() ? "Send" : "Do not send", peer->uniqueId);
}

} // namespace AaSysComGw::Tcp
