/*
 * Keeps the listening sockets by descriptor and turns calls from the router into orders for the
 * SCTP threads. startControlProcess has to succeed first, because the methods for connections,
 * sending and subscriptions use parent_ without a test. The queues and associations of the peers
 * are left to the child threads, so sending and removing a peer only post an order and return
 * before it is carried out. Listening sockets are shared with the parent thread, and their removal
 * waits a limited time for the closing.
 */
#include "Communication.h"
#include "IPC.h"
#include "Print.h"
#include "Sockets.h"

namespace AaSysComGw::Sctp {

using Common::patience;

void Communication::setControlThreadsAmount(u32 amount)
{
    constexpr u32 most = 64;
    // An amount of 0 becomes 1, and 200 becomes 64. Threads already running are not affected,
    // since the value is read in startControlProcess.
    m_ctrlThreadsAmount = std::clamp(amount, 1u, most);
    print.inf("The amount of control threads set to %u", m_ctrlThreadsAmount);
}

bool Communication::startControlProcess()
{
    // The object stays local until its threads run, so isCtrlProcessRunning remains false after a
    // failed start.
    auto parent = std::make_unique<ControlThreadParent>(receiver_);
    if (const u32 result = parent->startWithChildren(m_ctrlThreadsAmount)) {
        print.wrn("%s(): Failed to create (%s) control thread: result=%d", __func__, parent->name,
                  int(result));
        print.err("%s(): Failed to create parent control thread!", __func__);
        // If child threads could not be shut down, they may still use the object. It is then
        // deliberately left allocated instead of being destroyed under them.
        if (!parent->shutdownChildThreads())
            (void)parent.release();
        return false;
    }
    print.inf("%s(): Parent control thread (%s) created: euid=0x%x", __func__, parent->name,
              u32(parent->euId()));
    parent_ = std::move(parent);
    return true;
}

void Communication::terminate()
{
    if (!parent_)
        return print.inf("SCTP parent thread is not running.");
    // The parent stops first, as it is the one that gives associations to the children. If either
    // step fails, parent_ is kept for the threads that still run, and a later call can try again.
    if (parent_->stop() && parent_->shutdownChildThreads())
        parent_.reset();
}

int Communication::addConnection(sockaddr_storage& local, ERetainMsgHeader, int& sd)
{
    // Set at once, so that each early return below reports failure through both sd and the return
    // value.
    sd = Common::Utils::INVALID_FD;
    if (!config_)
        config_.emplace();
    AaDescriptor listening = createAndBindSocket(local, *config_);
    if (!listening) {
        print.in(__func__, &local).err("Failed to create and bind socket sd=%d", sd);
        return sd;
    }
    const auto socket = std::make_shared<ParentSocket>(std::move(listening));
    // The socket enters the map only after the parent has taken it.
    if (!Common::isDone(parent_->add(socket)))
        return sd;
    // The descriptor is also the connection id that routes carry: map key, output parameter and
    // return value are the same number.
    sockets_[sd = socket->sd] = socket;
    print.in(__func__).dbg("Socket %d added. Number of SCTP sockets handled in NMAP GW %d", sd,
                           int(sockets_.size()));
    return sd;
}

// Never fails. What the threads have not finished in time, they finish later.
EAaSysComGwStatus Communication::removeConnection(int sd)
{
    // Out of the map first, so sendData cannot find the socket while it closes. An unknown
    // descriptor counts as already removed.
    auto removed = sockets_.extract(sd);
    if (!removed)
        return EAaSysComGwStatus_Ok;
    // Fetched before the pointer is moved to the parent, as the map node holds nothing afterwards.
    const auto closed = removed.mapped()->whenClosed();
    parent_->close(std::move(removed.mapped()));
    if (closed.wait_for(patience) != std::future_status::ready)
        print.in(__func__).wrn("Socket %d is not closed yet.", sd);
    print.in(__func__).dbg("Socket %d removed. Number of SCTP sockets handled in NMAP GW %d", sd,
                           int(sockets_.size()));
    return EAaSysComGwStatus_Ok;
}

EAaSysComGwStatus Communication::removeAllConnections()
{
    // Subscriptions go first, so that the closing of the sockets is not reported to them.
    parent_->subscribers.removeAll();
    // The loop ends even if a socket closes late, because removeConnection takes the entry out
    // before it waits.
    while (!sockets_.empty())
        removeConnection(sockets_.begin()->first);
    return EAaSysComGwStatus_Ok;
}

EAaSysComGwStatus Communication::removePeer(const CAaSysComGwRouteEntry& route)
{
    const auto socket = sockets_.find(route.connectionId);
    // The child thread works on the queue and the association, so they are not touched here. Ok
    // only means that the order was posted or that there was nothing to remove.
    if (const Peer peer = socket == sockets_.end() ? nullptr : socket->second->findPeer(route.remoteIp))
        peer->child.post(RemoveChildSocket{peer});
    else
        print.in(__func__, &route.remoteIp).inf("Message queue does not exists, psd=%d", route.connectionId);
    return EAaSysComGwStatus_Ok;
}

EAaSysComGwStatus Communication::sendData(const CAaSysComGwRouteEntry& route, AaMessage& message,
                                          std::span<const u8> data)
{
    if (data.empty()) { // SCTP has no empty records
        print.err("%s(): Passing invalid parameter (buffer=%p, bufLen=%u)!", __func__, message.get(), 0u);
        return EAaSysComGwStatus_InvalidParameter;
    }
    const auto socket = sockets_.find(route.connectionId);
    if (socket == sockets_.end()) {
        print.in(__func__, &route.remoteIp).err("Passing invalid socket descriptor %d!", route.connectionId);
        return EAaSysComGwStatus_TransportError;
    }
    controlIpcQueue();
    Peer peer = socket->second->getPeer(route.remoteIp, parent_->children());
    // Bound before peer is moved into the order below; peer must not be used after that.
    ControlThreadChild& child = peer->child;
    // The message is given away only here, after the last return with an error. The data travels
    // with it.
    child.post(SendData{std::move(peer), {std::move(message), data}});
    return EAaSysComGwStatus_Ok;
}

// While the pool is nearly full, messages expire earlier.
void Communication::controlIpcQueue()
{
    constexpr u32 tolerated = 80; // percent
    constexpr u64 pause = 50 * aaMillisecond;
    const u32 usage = IPC_msgPoolUsageGet();
    // Limits the cleaning to one round of orders per 50 ms, however many messages are sent. A
    // usage of exactly 80 does not start it, 81 does.
    if (usage <= tolerated || aaNow() < nextCleaningAt_) [[likely]]
        return;
    nextCleaningAt_ = aaNow() + pause;
    print.inf("%s(): IPC pool usage exceeded %d (%d) percentage - forcing the cleaning, "
              "m_threadsCleaningIpcQueue=%u",
              __func__, int(tolerated), int(usage), u32(parent_->children().size()));
    for (const auto& child : parent_->children())
        child->post(CleanIpcQueue{usage});
}

bool Communication::subscribeForLinkEvents(const CAaSysComGwRouteEntry& route, TAaSysComSicad subscriber)
{
    // Link events are matched by remote address and connection, but a subscription is identified
    // by route and subscriber. That pair is all that unsubscribing needs.
    return parent_->subscribers.add(route.remoteIp, route.connectionId, {route.routeId, subscriber});
}

bool Communication::unsubscribeFromLinkEvents(const CAaSysComGwRouteEntry& route, TAaSysComSicad subscriber)
{
    parent_->subscribers.remove({route.routeId, subscriber});
    return true;
}

} // namespace AaSysComGw::Sctp
