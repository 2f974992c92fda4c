// Sends each message from its own buffer, as one record. While messages wait without an association, the
// parent socket connects again and again. The parent thread then gets the new association.
#include "ControlThreadChild.h"
#include "IPC.h"
#include "Print.h"

namespace AaSysComGw::Sctp {

void ControlThreadChild::addDataToQueue(PeerData& peer, Common::OutgoingMessage outgoing)
{
    const u64 now = outgoing.time = aaNow();
    const bool isFirst = peer.queue.noMessagesToSend();
    peer.queue.addMsg(std::move(outgoing));
    if (peer.association && isFirst) [[likely]]
        return processOutgoingData(peer, now);
    if (!peer.association && peer.connectAt == never)
        reconnect(peer);
}

void ControlThreadChild::reconnect(PeerData& peer)
{
    const int sd = peer.parent->sd;
    const int error = connect(sd, Common::asSockaddr(peer.remote), sizeof peer.remote) == 0 ? 0 : errno;
    const bool isFirst =
        std::exchange(peer.connectAt, aaNow() + u64(config.reconnectLatency) * 1000) == never;
    const bool isNews = std::exchange(peer.connectError, error) != error;
    if (!error || error == EISCONN ||
        error == EADDRNOTAVAIL) // EADDRNOTAVAIL: the association is on its way to this thread
        return;
    if (error != EINPROGRESS && error != EALREADY) {
        if (isNews)
            print.in(__func__, &peer.remote)
                .err("Failed to connect on the parent socket %d, msgs=%u, errno=%d (%s)!", sd,
                     peer.queue.size(), error, strerror(error));
    } else if (isFirst && !peer.parent->isAway(peer.remote)) {
        print.in(__func__, &peer.remote)
            .inf("Connecting in progress..., sd=%d, errno=%d (%s)", sd, error, strerror(error));
    } else {
        print.in(__func__, &peer.remote)
            .dbg("Connecting socket %d is in progress..., errno=%d (%s)", sd, error, strerror(error));
    }
}

bool ControlThreadChild::controlMessageQueue(PeerData& peer, u32 lifeTime, u64 now)
{
    const u64 shortenedBy = (config.msgLifeTime - lifeTime) * aaMillisecond;
    const unsigned long long count = peer.queue.controlTtl(now + shortenedBy);
    if (count)
        print.in(__func__, &peer.remote)
            .wrn("Flushed %llu messages (child sd=%d, %u messages left), lifeTime=%llu, pool usage=%d.",
                 count, peer.association.get(), peer.queue.size(), static_cast<unsigned long long>(lifeTime),
                 int(IPC_msgPoolUsageGet()));
    return count != 0;
}

// After a failure, the receiving side first delivers what the peer had sent, then closes the association.
void ControlThreadChild::processOutgoingData(PeerData& peer, u64 now)
{
    if (!peer.association)
        return;
    controlMessageQueue(peer, config.msgLifeTime, now);
    const int sd = peer.association.get(), lastError = std::exchange(peer.sendError, 0);
    for (iovec next; peer.queue.gather({&next, 1}); peer.queue.consume(next.iov_len)) {
        const ssize_t sent = send(sd, next.iov_base, next.iov_len, MSG_NOSIGNAL); // all of it or nothing
        if (sent >= 0)
            continue;
        peer.sendError = errno == EAGAIN ? 0 : errno;
        if (peer.sendError && peer.sendError != lastError)
            print.in(__func__, &peer.remote)
                .err("Failed to send the data, child sd=%d, bufferLen=%d, sendDataLen=%d, errno=%d (%s)!", sd,
                     int(next.iov_len), int(sent), peer.sendError, strerror(peer.sendError));
        return;
    }
}

} // namespace AaSysComGw::Sctp
