// While the pool is down to its reserve, received data stays in the socket, so it cannot exhaust the pool.
#include "AaSysComPoolRoom.h"
#include "ExecutorThread.h"

namespace AaSysComGw::Tcp {

void ExecutorThread::handleAddData(const Peer& peer, Common::OutgoingMessage outgoing)
{
    outgoing.time = aaNow();
    tcpPrint.in(__func__, &peer->remote)
        .dbg("uniqueId=%d dataLen=%d msg=%p", peer->uniqueId, int(outgoing.data.size()),
             outgoing.message.get());
    const bool isFirst = peer->queue.noMessagesToSend();
    peer->queue.addMsg(std::move(outgoing));
    tcpPrint.in(__func__, &peer->remote)
        .dbg("Message added to the queue %p, uniqueId=%d.", static_cast<void*>(&peer->queue), peer->uniqueId);
    if (peer->status == PeerStatus_Connected && !peer->isBlocked) [[likely]] {
        if (isFirst)
            toSend_.push_back(peer);
        return;
    }
    if (peer->status == PeerStatus_NotConnected)
        tcpPrint.in(__func__, &peer->remote)
            .dbg("Socket (uniqueId=%d) not connected - epoll modification not allowed.", peer->uniqueId);
    if (peer->status == PeerStatus_Closed) // closed while the message was on its way here
        peer->queue.dropAll();
    else if (peer->isPostponed)
        handleConnect(peer);
    awaitNext(peer);
}

void ExecutorThread::controlTtl(PeerData& peer)
{
    if (const u32 count = peer.queue.controlTtl(aaNow()))
        tcpPrint.in(__func__, &peer.remote)
            .wrn("Dropped %u outdated messages (ttl=%llu)", count,
                 static_cast<unsigned long long>(peer.queue.getLifeTime()));
}

// After a failure, the receiving side first delivers what the peer had sent, then closes the connection.
void ExecutorThread::handleSend(PeerData& peer)
{
    if (peer.status != PeerStatus_Connected) {
        tcpPrint.in(__func__, &peer.remote)
            .dbg("sending not possible, sd=%d status=%u", peer.socket.get(), u32(peer.status));
        return;
    }
    controlTtl(peer);
    const int sd = peer.socket.get(), lastError = std::exchange(peer.sendError, 0);
    iovec places[128];
    msghdr header{};
    header.msg_iov = places;
    while ((header.msg_iovlen = peer.queue.gather(places))) {
        const ssize_t sent = sendmsg(sd, &header, MSG_NOSIGNAL);
        if (sent < 0) {
            peer.sendError = errno == EAGAIN ? 0 : errno;
            break;
        }
        peer.queue.consume(size_t(sent), [&](const auto& message) { peer.sent.add(message); });
        if (peer.lookAt == never)
            peer.lookAt = aaNow() + aaSecond;
        tcpPrint.in(__func__).dbg("sent %u bytes; sd=%d status=%u", u32(sent), sd, u32(peer.status));
    }
    const bool wasBlocked = std::exchange(peer.isBlocked, !peer.queue.noMessagesToSend());
    if (const int error = peer.sendError; error && error != lastError) {
        peer.wasBroken |= error != EPIPE && error != ENOBUFS && error != ENOMEM;
        tcpPrint.in(__func__, &peer.remote)
            .wrn("Failed to send, sd=%d, sent=%u/%u bytes, errno=%d (%s).", sd, 0u, u32(places[0].iov_len),
                 error, strerror(error));
    } else if (peer.isBlocked && !wasBlocked) {
        tcpPrint.in(__func__, &peer.remote)
            .wrn("Cannot send immediately, sending after a moment, sd=%d.", sd);
    }
}

// Reads only once, so that other connections get their turn. Returns true if there may be more.
bool ExecutorThread::handleReceive(const Peer& peer)
{
    const int sd = peer->socket.get();
    tcpPrint.in(__func__).dbg("ACTION ExecutorAction_Receive");
    tcpPrint.in(__func__).dbg("sd=%d uniqueId=%d, parent uniqueId=%d", sd, peer->uniqueId,
                              peer->parentUniqueId);
    if (peer->status != PeerStatus_Connected) {
        tcpPrint.in(__func__, &peer->remote)
            .inf("Receiving is not possible, sd=%d, status=%u", sd, u32(peer->status));
        return false;
    }
    if (peer->waitsForPool && !reassembledMsgsFromBuffer(peer))
        return false;
    const std::span<u8> space = peer->received.space();
    const ssize_t count = recv(sd, space.data(), space.size(), MSG_DONTWAIT);
    if (count > 0) {
        peer->received.commit(size_t(count));
        if (peer->isTransparent())
            tcpPrint.in(__func__).dbg("Received data (size %zu) on transparent receive connection (sd=%d)",
                                      size_t(count), sd);
        else
            tcpPrint.in(__func__).dbg("new data in buffer, sd=%d cnt=%zu/%zu", sd, peer->received.size(),
                                      size_t(count));
        return reassembledMsgsFromBuffer(peer);
    }
    if (count < 0 && errno == EAGAIN)
        return false;
    if (count < 0)
        print.in(__func__).wrn("recv failed (sd=%d) with errno %d (%s)!", sd, errno, strerror(errno));
    else
        print.in(__func__).wrn("Socket %d about orderly shutdown", sd);
    handleShutdownOnSocket(peer, count < 0 || peer->wasBroken ? EAaSysComGwRouteStatus_Lost
                                                              : EAaSysComGwRouteStatus_Closed);
    return false;
}

// Returns true if all complete messages were forwarded and the connection continues.
bool ExecutorThread::reassembledMsgsFromBuffer(const Peer& peer)
{
    constexpr size_t longestBuffer = 65484; // in the pool
    const int sd = peer->socket.get();
    peer->waitsForPool = false;
    while (const auto message = peer->received.peek(sd)) {
        if (message->empty())
            return true;
        if (!aaSysComPoolHasRoom(message->size())) [[unlikely]] {
            peer->waitsForPool = true;
            return false;
        }
        if (receiver_.routeIncomingMsg(
                {EAaSysComGwProtocol_TCP, peer->parentUniqueId, peer->remote, *message}) &&
            peer->isTransparent())
            tcpPrint.in(__func__).wrn(
                "failed to forward data in transparent mode. Received size:0x%x, chunk size:0x%x",
                u32(peer->received.size()), u32(message->size()));
        if (message->size() > longestBuffer) [[unlikely]] {
            tcpPrint.in(__func__, &peer->remote)
                .wrn("could not allocate bulk buffer of size %u for tcp message, sd=%d", u32(message->size()),
                     sd);
            break;
        }
        tcpPrint.in(__func__, &peer->remote).dbg("msg/data sent to gw, sd=%d size=%zu", sd, message->size());
        peer->received.removeProceddedData(message->size());
    }
    handleShutdownOnSocket(peer, EAaSysComGwRouteStatus_Lost);
    return false;
}

} // namespace AaSysComGw::Tcp
