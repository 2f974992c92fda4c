/*
 * Carries out the orders, socket events and timer calls for the peers of one child thread. Each of
 * these paths changes a peer and then calls awaitNext, which derives its epoll events and timer
 * from the new state. A peer stays in peers_ while it has an association or queued messages, and
 * is forgotten otherwise. Failures close the association but keep the queue, so that waiting
 * messages lead to a new connection.
 */
#include "ControlThreadChild.h"
#include "Print.h"

namespace AaSysComGw::Sctp {

namespace {

u32 eventsFor(const PeerData& peer)
{
    if (!peer.association || peer.waitsForPool) // an error would wake the thread again and again
        return 0;
    // EPOLLOUT is only asked for while messages wait, because an idle socket is nearly always
    // writable and would keep waking the thread. After a send error handleTimer tries again
    // instead.
    return peer.queue.noMessagesToSend() || peer.sendError ? EPOLLIN : EPOLLIN | EPOLLOUT;
}

} // namespace

void ControlThreadChild::obey(ChildOrder& order)
{
    // The type of the order selects the process overload, so a new kind of order does not compile
    // without one.
    std::visit([this](auto& each) { process(each); }, order);
}

void ControlThreadChild::process(SendData& order)
{
    addDataToQueue(*order.peer, std::move(order.outgoing));
    awaitNext(order.peer);
}

// This thread notifies the subscribers, so that they get the end of the old association first.
void ControlThreadChild::process(AddChildSocket& order)
{
    constexpr int mostReads = 4096;
    const Peer& peer = order.peer;
    // Ends when the old socket is empty or has failed. The limit keeps a peer that goes on sending
    // from holding the thread. Passing true reads on even if the pool has no room, since this data
    // is lost once the association is replaced.
    for (int reads = 0; reads < mostReads && processIncomingData(peer, true);) // data of the old one
        ++reads;
    // If the reading already met the end of the old association, it has been closed and reported,
    // and this test avoids a second report.
    if (peer->association)
        processAssocFailure(peer, EAaSysComGwRouteStatus_Lost);
    peer->association = std::move(order.association);
    // Cancels the reconnection that processAssocFailure may just have scheduled.
    peer->connectAt = never;
    peer->connectError = 0;
    subscribers_.notify(peer->remote, peer->parent->sd, EAaSysComGwRouteStatus_Up);
    if (peer->queue.noMessagesToSend())
        print.in(__func__, &peer->remote)
            .inf("Message queue is empty, sd=%d, psd=%d", peer->association.get(), peer->parent->sd);
    processOutgoingData(*peer, aaNow());
    awaitNext(peer);
}

void ControlThreadChild::process(RemoveChildSocket& order)
{
    const Peer& peer = order.peer;
    print.in(__func__, &peer->remote)
        .inf("Flushing the queue, psd=%d csd=%d", peer->parent->sd, peer->association.get());
    // With the queue empty and the association closed, awaitNext forgets the peer. Subscribers are
    // not notified on this path.
    peer->queue.clear();
    print.in(__func__, &peer->remote)
        .inf("Erasing the queue, psd=%d csd=%d", peer->parent->sd, peer->association.get());
    closeAssociation(peer);
    awaitNext(peer);
}

void ControlThreadChild::process(CleanIpcQueue& order)
{
    const u64 now = aaNow();
    // Works on a copy, because awaitNext inserts into peers_ and erases from it.
    for (const Peer& peer : std::vector(peers_.begin(), peers_.end())) {
        controlMessageQueue(*peer, config.calcMsgLifeTime(order.poolUsage), now);
        awaitNext(peer);
    }
}

// Reads only once, so that the other associations get their turn.
void ControlThreadChild::handleSocketEvent(u32 events, const Peer& peer)
{
    // Errors and hang-ups count as reading too, so the read finds the cause. If it closes the
    // association, processOutgoingData returns at once.
    if (events & ~EPOLLOUT)
        processIncomingData(peer);
    if (events & EPOLLOUT)
        processOutgoingData(*peer, aaNow());
    awaitNext(peer);
}

void ControlThreadChild::handleTimer(const Peer& peer)
{
    const u64 now = aaNow();
    // Expired messages go first, so that they alone do not cause another connection attempt.
    const bool hasFlushed = controlMessageQueue(*peer, config.msgLifeTime, now);
    if (peer->association || !peer->queue.noMessagesToSend()) {
        // Does not apply to a live association, whose connectAt was set to never when it was
        // added.
        if (peer->connectAt <= now)
            reconnect(*peer);
    } else if (hasFlushed && !peer->parent->isAway(peer->remote)) {
        print.in(__func__, &peer->remote).inf("Erasing the empty queue, sd=%d.", peer->parent->sd);
    }
    // These peers lack some or all of their epoll events, so the timer has to repeat the read and
    // the send for them.
    if (peer->waitsForPool || peer->sendError) {
        processIncomingData(peer);
        processOutgoingData(*peer, now);
    }
    awaitNext(peer);
}

// Call this after every change of a peer. Updates its events and its timer, or forgets the peer.
void ControlThreadChild::awaitNext(const Peer& peer)
{
    // The failure closes the association, so the test below sees the new state: queued messages
    // keep the peer, an empty queue drops it.
    if (!modifySdEvents(peer, eventsFor(*peer)))
        processAssocFailure(peer, EAaSysComGwRouteStatus_Lost);
    if (peer->association || !peer->queue.noMessagesToSend()) [[likely]] {
        peers_.insert(peer);
        setTimer(peer);
        return;
    }
    // Lets the next message connect at once, as addDataToQueue only does so when connectAt is
    // never.
    peer->connectAt = never;
    peers_.erase(peer);
}

bool ControlThreadChild::modifySdEvents(const Peer& peer, u32 events)
{
    const int sd = peer->association.get();
    if (setEvents(sd, peer->events, events, peer)) [[likely]]
        return true;
    // Earlier events mean that a registration could not be changed; without them, the socket could
    // not be added.
    if (peer->events) {
        print.in(__func__, &peer->remote)
            .err("Failed to modifiy socket %d in the epoll %d, errno=%d (%s)!", sd, epollFd(), errno,
                 strerror(errno));
    } else {
        print.in(__func__, &peer->remote)
            .err("Failed to add the child socket %d to the epoll %d!", sd, epollFd());
        print.in(__func__, &peer->remote)
            .err("Failed in adding child socket, sd=%d, psd=%d", sd, peer->parent->sd);
    }
    return false;
}

} // namespace AaSysComGw::Sctp
