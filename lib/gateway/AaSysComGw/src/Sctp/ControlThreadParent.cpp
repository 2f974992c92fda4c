#include "ControlThreadParent.h"
#include "AaFormat.h"
#include "Common/SocketOptions.h"
#include "Print.h"
#include "Sockets.h"

namespace AaSysComGw::Sctp {

using Common::asSockaddr, Common::EndpointText;

namespace {

// Gets the address with which the association began, if the peer has several.
bool getFirstPeerAddress(int sd, sctp_assoc_t assocId, sockaddr_storage& first)
{
    sockaddr* addresses = nullptr;
    if (sctp_getpaddrs(sd, assocId, &addresses) <= 0)
        return false;
    first.ss_family = addresses->sa_family;
    memcpy(&first, addresses, Common::lengthOf(first));
    sctp_freepaddrs(addresses);
    return true;
}

// Moves an association to a socket of its own. With sctp_peeloff(), a program that the daemon starts at this
// moment would inherit the socket. libsctp declares the variant with flags, but does not export it.
AaDescriptor branchOffAssoc(int sd, sctp_assoc_t assocId)
{
    sctp_peeloff_flags_arg_t request{{assocId}, SOCK_NONBLOCK | SOCK_CLOEXEC};
    socklen_t length = sizeof request;
    if (getsockopt(sd, IPPROTO_SCTP, SCTP_SOCKOPT_PEELOFF_FLAGS, &request, &length) <
        0) // not 0 when it succeeds
        return {};
    return AaDescriptor(request.p_arg.sd);
}

// Without this, the peer would continue to send into an unused association, and no new one could begin.
void abortAssoc(int sd, sctp_assoc_t assocId)
{
    const sctp_sndrcvinfo abort{.sinfo_flags = SCTP_ABORT, .sinfo_assoc_id = assocId};
    sctp_send(sd, nullptr, 0, &abort, MSG_NOSIGNAL);
}

template <class Thread>
u32 startControlThread(Thread& thread, const char* name)
{
    const u32 result = thread.start(name);
    if (thread.epollFd() < 0) {
        print.err("%s(): Failed to create the epoll!", __func__);
    } else if (!result) {
        print.inf("%s(): Epoll %d created", "createEpoll", thread.epollFd());
        print.inf("%s(): Event descriptor %d added to the epoll %d", "addEvfdToEpoll", thread.eventFd(),
                  thread.epollFd());
    }
    return result;
}

} // namespace

u32 ControlThreadParent::startWithChildren(u32 amount)
{
    if (eventFd() < 0) {
        print.err("%s(): Failed to create parent event fd!", __func__);
        return u32(EAaProEuRetVal_Error);
    }
    print.inf("%s(): Parent event %d fd created", __func__, eventFd());
    return createChildControlThreads(amount) ? startControlThread(*this, name) : u32(EAaProEuRetVal_Error);
}

bool ControlThreadParent::createChildControlThreads(u32 amount)
{
    const ThreadConfig config;
    for (u32 i = 0; i < amount; ++i) {
        const std::string euName = aaFormat("%s_%u", name, i);
        auto child = std::make_unique<ControlThreadChild>(i, receiver_, subscribers, config);
        if (child->eventFd() < 0) {
            print.wrn("%s(): Failed to create event descriptor for %d (%s) thread", __func__, int(i),
                      euName.c_str());
            continue;
        }
        if (const u32 result = startControlThread(*child, euName.c_str())) {
            print.wrn("%s(): Failed to create %d (%s) control thread: result=%d", __func__, int(i),
                      euName.c_str(), int(result));
            continue;
        }
        print.inf("%s(): Control thread %d (%s) created: euid=0x%x evfd=%d m_gwEuid=0x%x", __func__, int(i),
                  euName.c_str(), u32(child->euId()), child->eventFd(), u32(AaProEuCurrent()));
        children_.push_back(std::move(child));
    }
    if (children_.size() < amount)
        print.err("%s(): Failed to create child control threads!", __func__);
    return !children_.empty();
}

bool ControlThreadParent::shutdownChildThreads()
{
    bool all = true;
    for (const auto& child : children_)
        all &= child->stop();
    return all;
}

// When a socket is closed, this thread removes its peers, so that the order comes after all associations that
// it has handed over. The socket is closed with its last peer.
void ControlThreadParent::obey(Common::SocketOrder<ParentSocket>& order)
{
    if (order.adds) {
        const bool isWatched = watch(order.socket->sd, EPOLLIN, order.socket);
        if (!isWatched)
            print.err("%s(): Failed to add the parent socket %d to the epoll %d", "processControlMessage",
                      order.socket->sd, epollFd());
        return order.done.set_value(isWatched);
    }
    unwatch(order.socket->sd);
    for (const Peer& peer : order.socket->getPeers())
        peer->child.post(RemoveChildSocket{peer});
}

void ControlThreadParent::handleSocketEvent(u32, const std::shared_ptr<ParentSocket>& socket)
{
    sockaddr_storage peer{};
    socklen_t peerLength = sizeof peer;
    int flags = 0;
    const int length = sctp_recvmsg(socket->sd, rxBuffer_.data(), rxBuffer_.size(), asSockaddr(peer),
                                    &peerLength, nullptr, &flags);
    if (length < 0) {
        if (errno != EAGAIN)
            print.err("%s(): Failed to receive data from the %d socket, errno=%d (%s)!",
                      "processIncomingData", socket->sd, errno, strerror(errno));
        return;
    }
    const std::span<const u8> received(rxBuffer_.data(), size_t(length));
    if (!(flags & MSG_NOTIFICATION)) { // data of an association that ended before it got its own socket
        print.wrn("%s(): Parent control thread should not receive any data.", "processIncomingData");
        recordDrop(received);
    } else if (const auto change = asAssocChange(received, socket->sd, peer)) {
        processNotificationAssocChange(*change, *socket, peer);
    }
}

// A child whose connect has failed needs no notification: it tries again as long as messages wait.
void ControlThreadParent::processNotificationAssocChange(const AssocChange& change, ParentSocket& socket,
                                                         const sockaddr_storage& peer)
{
    const int sd = socket.sd, id = change.assocId;
    switch (change.state) {
    case SCTP_COMM_UP:
        print.in(__func__, &peer).inf("SCTP_COMM_UP, sd=%d assocId=%d", sd, id);
        socket.setAway(peer, false);
        if (processNewAssoc(socket, id))
            return;
        abortAssoc(sd, id);
        break;
    case SCTP_CANT_STR_ASSOC:
        if (socket.setAway(peer, true))
            print.in(__func__, &peer)
                .wrn("SCTP_CANT_STR_ASSOC, sd=%d assocId=%d sac_error=%d", sd, id, change.error);
        break;
    default:
        return print.in(__func__, &peer)
            .wrn("SCTP_ASSOC_CHANGE: Unknown state %u, sd=%d assocId=%d sac_error=%d", change.state, sd, id,
                 change.error);
    }
    subscribers.notify(peer, sd, EAaSysComGwRouteStatus_SetupFailed);
}

bool ControlThreadParent::hasRoomFor(int sd, const sockaddr_storage& peer) const
{
    size_t peers = 0;
    for (const auto& child : children_)
        peers += child->assignedPeers;
    return peers < Common::mostConnections() || receiver_.findRoute(EAaSysComGwProtocol_SCTP, sd, peer);
}

bool ControlThreadParent::processNewAssoc(ParentSocket& socket, sctp_assoc_t assocId)
{
    const int sd = socket.sd;
    sockaddr_storage local{}, remote{};
    if (socklen_t length = sizeof local; getsockname(sd, asSockaddr(local), &length) != 0) {
        print.err("%s(): Failed to get the local address, sd=%d, assocId=%d, errno=%d (%s)!", __func__, sd,
                  assocId, errno, strerror(errno));
        return false;
    }
    if (!getFirstPeerAddress(sd, assocId, remote)) {
        print.err("%s(): Failed to get the remote address, sd=%d, assocId=%d, errno=%d (%s)!", __func__, sd,
                  assocId, errno, strerror(errno));
        return false;
    }
    if (!hasRoomFor(sd, remote)) {
        print.in(__func__, &remote).wrn("Too many associations for one more without a route, sd=%d.", sd);
        return false;
    }
    const EndpointText here(local), there(remote);
    const std::string ends = aaFormat("<QOXMCU_65>%s</QOXMCU_65>:%d - <QOXMCU_65>%s</QOXMCU_65>:%d",
                                      here.host, here.port, there.host, there.port);
    AaDescriptor association = branchOffAssoc(sd, assocId);
    const int error = errno;
    print.inf("%s(): New association %d on %d socket (%s)", __func__, assocId, sd, ends.c_str());
    if (!association) {
        print.err(
            "%s(): Failed to branch off %d association on %d parent socket, ip=<QOXMCU_65>%s</QOXMCU_65>:%d, "
            "errno=%d (%s)!",
            __func__, assocId, sd, there.host, there.port, error, strerror(error));
        return false;
    }
    print.inf("%s() (%s): Parent socket %d branched off to %d child socket for %d association", __func__,
              ends.c_str(), sd, association.get(), assocId);
    socketUpdateOptions(association.get(), assocId, Config());
    const Peer peer = socket.getPeer(remote, children_);
    peer->child.post(AddChildSocket{peer, std::move(association)});
    return true;
}

} // namespace AaSysComGw::Sctp
