// Reads records and notifications from an association. While the pool is down to its reserve, they stay in
// the socket, so the peer has to wait.
#include "AaSysComMsg.h"
#include "AaSysComPoolRoom.h"
#include "ControlThreadChild.h"
#include "Print.h"
#include <sys/ioctl.h>

namespace AaSysComGw::Sctp {

// True if the pool has room for the next piece, together with the earlier pieces of its record.
static bool hasRoomForNext(const PeerData& peer)
{
    // Room for a header and the largest payload settles it without a system call. Otherwise the
    // waiting bytes are added to those already received: 3000 earlier bytes and 500 waiting ones
    // need room for 3500. If ioctl fails, the answer is no and the data stays in the socket.
    int size = 0;
    return aaSysComPoolHasRoom(aaSysComHeaderSize + aaSysComMaxPayload) ||
           (ioctl(peer.association.get(), FIONREAD, &size) == 0 &&
            aaSysComPoolHasRoom(peer.partial.received() + size_t(size)));
}

// Reads one piece. Returns true if there may be more.
bool ControlThreadChild::processIncomingData(const Peer& peer, bool mayBeDropped)
{
    // The assignment inside the condition is intended. eventsFor reads waitsForPool to stop the
    // epoll events, and handleTimer reads it to try again later. With mayBeDropped the flag
    // becomes false and the pool is not asked.
    if (!peer->association || (peer->waitsForPool = !mayBeDropped && !hasRoomForNext(*peer)))
        return false;
    const int sd = peer->association.get();
    int flags = 0;
    // A record longer than staticBuffer_ comes in several pieces, and MSG_EOR in flags marks the
    // last one. The next read overwrites the buffer.
    const int length =
        sctp_recvmsg(sd, staticBuffer_.data(), staticBuffer_.size(), nullptr, nullptr, nullptr, &flags);
    if (length <= 0) {
        // Length 0 is the orderly end of the association and does not set errno, so error is 0
        // then and selects Closed below. EAGAIN and EINTR leave the association as it is.
        const int error = length ? errno : 0;
        if (error == EAGAIN || error == EINTR)
            return false;
        print.in(__func__, &peer->remote)
            .wrn("Failed to receive data from the %d socket, errno=%d (%s)!", sd, error, strerror(error));
        processAssocFailure(peer, error ? EAaSysComGwRouteStatus_Lost : EAaSysComGwRouteStatus_Closed);
        return false;
    }
    const std::span<const u8> piece(staticBuffer_.data(), size_t(length));
    // The notification may close the association. The result is still true, and the next call then
    // stops at its first test.
    if (flags & MSG_NOTIFICATION) [[unlikely]]
        handleNotification(peer, piece);
    else
        handleData(*peer, piece, flags & MSG_EOR, mayBeDropped);
    return true;
}

void ControlThreadChild::handleData(PeerData& peer, std::span<const u8> piece, bool isLast, bool mayBeDropped)
{
    const int sd = peer.association.get();
    // The usual record comes in one piece and goes on without passing through peer.partial.
    if (isLast && !peer.partial.isPending()) [[likely]]
        return deliver(peer, piece, piece.size(), mayBeDropped);
    // The peer itself is not pending yet, hence the 1 added to the count.
    if (!peer.partial.isPending())
        print.in(__func__, &peer.remote)
            .dbg("New partial successfully added on socket %d. Number of pending partials: %d.", sd,
                 1 + int(std::ranges::count_if(peers_,
                                               [](const Peer& each) { return each->partial.isPending(); })));
    // isDirty has to be read before the piece is added. A record that was already dirty is not
    // reported again, so an oversized one is not logged anew for each further piece.
    if (const bool wasDirty = peer.partial.isDirty(); !peer.partial.concatPartialMsgs(piece) && !wasDirty) {
        print.err("%s(): partial message size %d is too big.", "concatPartialMsgs",
                  int(peer.partial.received()));
        print.in(__func__, &peer.remote)
            .wrn("Cannot add partial message for sd=%d, length=%d. Dropping.", sd, int(piece.size()));
    }
    if (!isLast) {
        print.in(__func__, &peer.remote)
            .dbg("detected partial message from socket sd=%d, size %d.", sd, int(piece.size()));
        return;
    }
    // Taking the record out leaves an empty partial, so the next piece starts a new record. The
    // local object has to outlive the deliver call, which reads its kept bytes.
    const PartialMsg whole = std::exchange(peer.partial, {});
    print.in(__func__, &peer.remote)
        .inf("detected MSG_EOR for %s partial message: socket %d, size %d.",
             whole.isDirty() ? "dirty" : "pending", sd, int(piece.size()));
    deliver(peer, whole.kept(), whole.received(), mayBeDropped);
    print.in(__func__).dbg("partial message (connection id: %d) removed.", sd);
}

// The peer's route says if records have a header; routes with and without one may share a socket.
void ControlThreadChild::deliver(const PeerData& peer, std::span<const u8> kept, size_t received,
                                 bool mayBeDropped)
{
    // Routes are found by the parent's descriptor, not by that of the association. If no route is
    // found, the header check is skipped and the record still goes to routeIncomingMsg. The
    // received size is passed separately from the kept bytes, so that the check gets both.
    const int psd = peer.parent->sd;
    const auto route = receiver_.findRoute(EAaSysComGwProtocol_SCTP, psd, peer.remote);
    if (!route || !route->keepsHeader() ||
        hasSoundHeader(kept, received, peer.association.get(), peer.remote))
        receiver_.routeIncomingMsg({EAaSysComGwProtocol_SCTP, psd, peer.remote, kept, mayBeDropped});
}

void ControlThreadChild::handleNotification(const Peer& peer, std::span<const u8> notification)
{
    const int sd = peer->association.get();
    const auto change = asAssocChange(notification, sd, peer->remote);
    if (!change)
        return;
    // Stands before the switch so that it covers SCTP_RESTART too: the association stays in use
    // there, but the rest of a half-read record will not follow.
    dropPartial(*peer);
    const int id = change->assocId, error = change->error;
    // Three states close the association, each with its own status for the subscribers. A restart
    // and unknown states are only logged.
    switch (change->state) {
    case SCTP_COMM_LOST:
        print.in(__func__, &peer->remote)
            .inf("SCTP_COMM_LOST, sd=%d assocId=%d sac_error=%d%s", sd, id, error,
                 getCommLostAdditionalInfo(notification).c_str());
        return processAssocFailure(peer, EAaSysComGwRouteStatus_Lost);
    case SCTP_RESTART:
        return print.in(__func__, &peer->remote)
            .inf("SCTP_RESTART, sd=%d assocId=%d sac_error=%d", sd, id, error);
    case SCTP_SHUTDOWN_COMP:
        print.in(__func__, &peer->remote)
            .inf("SCTP_SHUTDOWN_COMP, sd=%d assocId=%d sac_error=%d", sd, id, error);
        return processAssocFailure(peer, EAaSysComGwRouteStatus_Closed);
    case SCTP_CANT_STR_ASSOC:
        print.in(__func__, &peer->remote)
            .inf("SCTP_CANT_STR_ASSOC, sd=%d assocId=%d sac_error=%d", sd, id, error);
        return processAssocFailure(peer, EAaSysComGwRouteStatus_SetupFailed);
    default:
        print.in(__func__, &peer->remote)
            .wrn("Unknown state %u, sd=%d assocId=%d sac_error=%d", change->state, sd, id, error);
    }
}

// A new association is only started if messages wait.
void ControlThreadChild::processAssocFailure(const Peer& peer, EAaSysComGwRouteStatus status)
{
    if (peer->queue.noMessagesToSend())
        print.in(__func__, &peer->remote)
            .dbg("Erasing the queue, sd=%d, psd=%d", peer->association.get(), peer->parent->sd);
    // Closing comes before the notification, so the peer has no association any more when
    // subscribers are told.
    closeAssociation(peer);
    // The latency is in microseconds, and the factor 1000 converts it to the unit of aaNow: 100000
    // us become 100000000. As connectAt is no longer never, addDataToQueue does not connect at
    // once, and handleTimer does it when the time has come.
    peer->connectAt = aaNow() + u64(config.reconnectLatency) * 1000;
    subscribers_.notify(peer->remote, peer->parent->sd, status);
}

void ControlThreadChild::closeAssociation(const Peer& peer)
{
    // The order matters: the log needs the descriptor, and the epoll events have to go while it is
    // still open. The two flags belong to the old association; a leftover waitsForPool would keep
    // the next one without events.
    dropPartial(*peer);
    modifySdEvents(peer, 0);
    peer->association.reset();
    peer->sendError = 0;
    peer->waitsForPool = false;
}

void ControlThreadChild::dropPartial(PeerData& peer)
{
    if (!peer.partial.isPending())
        return;
    print.in(__func__, &peer.remote)
        .wrn("SCTP_ASSOC_CHANGE: there are pending partials for socket %d. Dropping related partials.",
             peer.association.get());
    // The exchange empties the partial first. The temporary lives until recordDrop has returned,
    // so its kept bytes can still be read there.
    recordDrop(std::exchange(peer.partial, {}).kept());
}

} // namespace AaSysComGw::Sctp
