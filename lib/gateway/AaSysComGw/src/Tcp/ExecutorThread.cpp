#include "ExecutorThread.h"

namespace AaSysComGw::Tcp {

namespace {

u32 eventsFor(const PeerData& peer)
{
    if (peer.status == PeerStatus_Connecting)
        return EPOLLOUT;
    if (peer.status != PeerStatus_Connected || peer.waitsForPool) // a hang-up would wake us again and again
        return 0;
    return peer.isBlocked && !peer.sendError ? EPOLLIN | EPOLLOUT : EPOLLIN;
}

void printNotWatched(const PeerData& peer)
{
    const int sd = peer.socket.get();
    if (peer.events && (eventsFor(peer) & EPOLLOUT))
        tcpPrint.in(__func__).err("Failed to add EPOLLIN | EPOLLOUT, sd=%d uniqueId=%d.", sd, peer.uniqueId);
    else if (peer.events)
        tcpPrint.in(__func__).err("Failed to remove EPOLLOUT, sd=%d, uniqueId=%d.", sd, peer.uniqueId);
    else if (peer.isTypeClient())
        tcpPrint.in(__func__).err("Failed to modify EPOLLIN | EPOLLOUT, psd=%d uniqueId=%d!", sd,
                                  peer.uniqueId);
    else
        tcpPrint.in(__func__, &peer.remote)
            .err("Failed to modify EPOLLIN | EPOLLOUT, sd=%d, cUniqueId=%d, pUniqueId=%d!", sd, peer.uniqueId,
                 peer.parentUniqueId);
}

} // namespace

void ExecutorThread::adopt(Peer peer)
{
    post({peer->isTypeClient() ? ExecutorAction_Connect : ExecutorAction_Accept, std::move(peer)});
}

void ExecutorThread::send(Peer peer, Common::OutgoingMessage outgoing)
{
    post({ExecutorAction_Send, std::move(peer), std::move(outgoing)});
}

std::future<void> ExecutorThread::catchUp(Peer peer)
{
    return ask(ExecutorAction_Receive, std::move(peer));
}

std::future<void> ExecutorThread::close(Peer peer)
{
    return ask(ExecutorAction_Close, std::move(peer));
}

std::future<void> ExecutorThread::ask(ExecutorAction action, Peer peer)
{
    ExecutorControlMsg order{action, std::move(peer)};
    auto done = order.done.emplace().get_future();
    post(std::move(order));
    return done;
}

void ExecutorThread::obey(ExecutorControlMsg& order)
{
    constexpr int mostReads = 8; // a peer that is still sending has not ended
    const Peer& peer = order.peer;
    switch (order.action) {
    case ExecutorAction_Send:
        tcpPrint.in(__func__).dbg("ACTION ExecutorAction_Send");
        return handleAddData(peer, std::move(order.outgoing));
    case ExecutorAction_Connect:
        if (!peer->isPostponed)
            handleConnect(peer);
        break;
    case ExecutorAction_Accept:
        tcpPrint.in(__func__).dbg("ACTION ExecutorAction_Accept");
        handleConnected(peer);
        break;
    case ExecutorAction_Receive:
        for (int reads = 0; reads < mostReads && handleReceive(peer);)
            ++reads;
        askForLife(*peer);
        break;
    case ExecutorAction_Close:
        handleSend(*peer); // messages from before the route was removed
        handleClose(peer);
        break;
    }
    awaitNext(peer);
    if (order.done)
        order.done->set_value();
}

void ExecutorThread::handleSocketEvent(u32 events, const Peer& peer)
{
    if (peer->status == PeerStatus_Connecting) {
        handleConnectStatus(peer);
    } else {
        if (events & ~EPOLLOUT) {
            tcpPrint.in(__func__).dbg("SOCKET EPOLLIN sd=%d.", peer->socket.get());
            handleReceive(peer);
        }
        if (events & EPOLLOUT) {
            tcpPrint.in(__func__).dbg("SOCKET EPOLLOUT sd=%d.", peer->socket.get());
            handleSend(*peer);
        }
    }
    awaitNext(peer);
}

int ExecutorThread::finishRound()
{
    for (const Peer& peer : toSend_) {
        handleSend(*peer);
        awaitNext(peer);
    }
    toSend_.clear();
    return PeerThread::finishRound();
}

void ExecutorThread::handleTimer(const Peer& peer)
{
    controlTtl(*peer);
    if (peer->connectAt <= aaNow())
        handleConnect(peer);
    if (peer->lookAt <= aaNow())
        controlSilence(peer);
    if (peer->waitsForPool || peer->sendError) {
        handleReceive(peer);
        handleSend(*peer);
    }
    awaitNext(peer);
}

// Call this after every change of a connection. Updates its events and its timer.
void ExecutorThread::awaitNext(const Peer& peer)
{
    if (!setUpEvents(peer, eventsFor(*peer))) {
        printNotWatched(*peer);
        handleShutdownOnSocket(peer, EAaSysComGwRouteStatus_Lost);
    }
    setTimer(peer);
}

bool ExecutorThread::setUpEvents(const Peer& peer, u32 events)
{
    return setEvents(peer->socket.get(), peer->events, events, peer);
}

} // namespace AaSysComGw::Tcp
