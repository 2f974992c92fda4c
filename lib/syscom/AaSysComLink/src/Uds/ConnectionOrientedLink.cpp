#include "ConnectionOrientedLink.h"
#include "AaClock.h"
#include "AaSysComInternal.h"
#include "AaSysComServer.h"
#include "IPC.h"
#include "Print.h"
#include "Sockets/SocketExceptions.h"
#include "Threads/SocketReceiver.h"
#include "UDSRouter.h"
#include <sys/socket.h>

namespace AaSysComLink {

namespace {

constexpr u32 stackSize = 4096, priority = 5;

// Does not wait for slow nodes, because this socket also brings the messages for all others.
void receiveUntilBroken(const UDSSocketConnector::Socket& socket)
{
    SocketReceiver receiver(socket, udsPrint.featureId);
    for (;;) {
        try {
            receiver.receiveMessage();
        } catch (const SocketReceiveException& e) {
            if (e.error != EINTR)
                return;
        }
    }
}

void dropLooping(AaMessage& message, const char* text)
{
    AaSysComMsgHeaderPrint(Wrn, udsPrint.featureId, text, message.get());
    aaSysComDrop(message.handle(), AaSysComDrop::Looping);
}

void giveUp(AaMessage& message, const SocketSendException& e)
{
    if (aaSysComShouldLogLoss(message.get()))
        udsPrint.wrn("ConnectionOrientedSocketSender::%s: %s, errno=%u (%s), dropping message, msgId=%#x, "
                     "sender=%#x, receiver=%#x",
                     "sendMessage", e.what(), u32(e.error), strerrordesc_np(e.error), message.id(),
                     message.sender(), message.receiver());
    dropUnsent(message.handle(), e.error);
}

} // namespace

UDSPeer::UDSPeer(TAaSysComSicad address, bool isServer)
    : address_(address), connector_(aaSysComNid(address), isServer),
      eu_(this, &UDSPeer::runThread, "UDSReceiverThread", stackSize, priority)
{
}

void UDSPeer::stop()
{
    connector_.abort();
    eu_.join();
}

void UDSPeer::setSocket(UDSSocketConnector::Socket socket)
{
    const std::lock_guard held(lock_);
    socket_.swap(socket);
    wasConnected_ = true;
}

void UDSPeer::runThread()
{
    i32 former = -1;
    while (auto socket = connector_.establishConnection()) {
        setSocket(socket);
        if (former != -1)
            udsPrint.inf("ConnectionOrientedLink::%s: sockHandel moved from %d to %d",
                         "connectionEstablished", former, socket->getHandle());
        else
            udsPrint.in(__func__).dbg("Socket for %#x created", address_);
        receiveUntilBroken(socket);
        socket->shutdown();
        former = socket->getHandle();
        // Close the socket now. While it is open, the network namespace of a killed peer exists, and the
        // peer's next start would find its names in use.
        setSocket(nullptr);
        socket.reset();
        if (!connector_.pause()) // a peer that hangs up at once must not keep a real-time EU busy
            break;
    }
}

UDSSocketConnector::Socket UDSPeer::getSocket()
{
    const std::lock_guard held(lock_);
    if (!socket_ && wasConnected_)
        throw SocketSendException(EPIPE, -1);
    return socket_;
}

static void sendNow(const SocketInterface& socket, const AaMessage& message)
{
    socket.send(message.get(), aaMsg::length(message.get()), MSG_DONTWAIT);
}

bool UDSPeer::send(AaMessage& message)
{
    const UDSSocketConnector::Socket socket = getSocket();
    if (socket)
        backlog_.send(message, [&](const AaMessage& next) { sendNow(*socket, next); });
    return socket != nullptr;
}

bool UDSPeer::sendWaiting()
{
    return backlog_.sendWaiting([&](const AaMessage& next) { sendNow(*getSocket(), next); }, giveUp);
}

// True if the message came from this peer but is not for its node. It could go back and forth forever.
bool UDSPeer::wouldReturn(const AaMessage& message) const
{
    return IPC_sender(message.get()) == eu_.getEuId() &&
           aaSysComNid(message.receiver()) != aaSysComNid(address_);
}

// Registers the EU's addresses here, because messages may come as soon as the hop exists.
ConnectionOrientedLink::ConnectionOrientedLink()
    : senderThread_(this, &ConnectionOrientedLink::runSender, "UDSSenderThread", stackSize, priority)
{
    for (const TAaSysComCpid cpid : {AASYSCOM_UDS_SERVER_LINK_CPID, AASYSCOM_UDS_CLIENT_LINK_CPID})
        if (!senderThread_.isThreadStarted() || !AaSysComUserRegister(cpid, senderThread_.getEuId()))
            udsPrint.err("ConnectionOrientedLink::%s: no sender for CPID %#x", "startSenderThread", cpid);
}

std::shared_ptr<UDSPeer> ConnectionOrientedLink::find(TAaSysComSicad peerSicAddr)
{
    const std::lock_guard held(socketsLock_);
    const auto found = peers_.find(peerSicAddr);
    return found == peers_.end() ? nullptr : found->second;
}

void ConnectionOrientedLink::createSocket(const SAaSysComUdsLinkRouteRegReq& route)
{
    if (find(route.peerSicAddr))
        return udsPrint.wrn("ConnectionOrientedLink::%s: Socket for receiver %#x already exists", __func__,
                            route.peerSicAddr);
    udsPrint.in(__func__).dbg("Creating socket for %#x", route.peerSicAddr);
    auto peer =
        std::make_shared<UDSPeer>(route.peerSicAddr, route.routeType == EAaSysComUdsLinkRouteType_Server);
    const std::lock_guard held(socketsLock_);
    peers_[route.peerSicAddr] = std::move(peer);
}

void ConnectionOrientedLink::deleteSocket(TAaSysComSicad peerSicAddr)
{
    udsPrint.in(__func__).dbg("Deleting socket for %#x", peerSicAddr);
    std::unique_lock held(socketsLock_);
    const auto removed = peers_.extract(peerSicAddr);
    held.unlock();
    if (removed) {
        removed.mapped()->stop();
        udsPrint.in(__func__).dbg("Socket for %#x deleted", peerSicAddr);
    }
    udsPrint.in(__func__).dbg("Finished (%#x)", peerSicAddr);
}

void ConnectionOrientedLink::runSender()
{
    constexpr u32 pauseUs = 1000;
    AaServer server([this](AaMessage& message) { sendMessage(message); });
    for (u64 next = 0; server.serve(behind_.empty() ? AASYSCOM_WAIT_FOREVER : pauseUs);) {
        if (behind_.empty() || aaNow() < next)
            continue;
        std::erase_if(behind_, [](const auto& peer) { return peer->sendWaiting(); });
        next = aaNow() + pauseUs * 1000;
    }
}

// Returns false if the peer has no socket.
bool ConnectionOrientedLink::sendOnSocket(AaMessage& message)
{
    const TAaSysComSicad address = Routing::UDSRouter::matchPeer(message.receiver());
    if (!address) {
        if (aaSysComShouldLogLoss(message.get()))
            udsPrint.in(__func__).wrn("No UDS route for msgId=%#x, sender=%#x, receiver=%#x", message.id(),
                                      message.sender(), message.receiver());
        return true;
    }
    udsPrint.in(__func__).dbg("Sending message to UDS, msgId=%#x, sender=%#x, receiver=%#x, peerSicad=%#x",
                              message.id(), message.sender(), message.receiver(), address);
    const auto peer = find(address);
    if (peer && peer->wouldReturn(message)) {
        dropLooping(message, "Message would go back to the UDS peer it came from. Message dropped");
        return true;
    }
    if (!peer || !peer->send(message))
        return false;
    if (!message) // it is in the backlog
        behind_.insert(peer);
    return true;
}

void ConnectionOrientedLink::sendMessage(AaMessage& message)
{
    if (wouldComeBack(message.receiver()))
        return dropLooping(message, "Message for the own node reached the UDS link. Message dropped");
    try {
        if (!sendOnSocket(message) && aaSysComShouldLogLoss(message.get()))
            udsPrint.wrn(
                "ConnectionOrientedSocketSender::%s: Connection to peer doesn't exist, dropping message, "
                "msgId=%#x, sender=%#x, receiver=%#x",
                __func__, message.id(), message.sender(), message.receiver());
    } catch (const SocketSendException& e) {
        giveUp(message, e);
    }
}

} // namespace AaSysComLink
