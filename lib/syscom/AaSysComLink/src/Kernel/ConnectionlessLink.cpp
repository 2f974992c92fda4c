#include "ConnectionlessLink.h"
#include "AaSysTime.h"
#include "AaConfigRad.h"
#include "AaPEXO.h"
#include "AaStartupMode.h"
#include "AaSysCom.h"
#include "Print.h"
#include "Sockets/SocketExceptions.h"
#include <cstring>
#include <sys/socket.h>
#include <sys/time.h>

namespace AaSysComLink {

namespace {
constexpr u32 usualRxBufferSize = 16 << 20;
constexpr u32 stackSize = 4096;
constexpr u32 priority = 5;

// Does nothing: a socket that has failed is used again for the next message.
void reconnectSocket(i32) {}

// Waits until the sending EU owns the link's address: messages that the router sends there earlier are lost.
void awaitSender()
{
    constexpr u32 pollUs = 50, polls = 40000;
    for (u32 i = 0; i < polls && !AaSysComUserQueryEuid(AASYSCOM_SOCKET_LINK_CPID); ++i)
        AaSysTimeSleep(pollUs, EAaSysTimeScale_Microseconds);
}
} // namespace

u32 ConnectionlessLink::rxBufferSize = 0;

ConnectionlessLink::ConnectionlessLink(SocketFactoryInterface* sockets,
                                       SocketReceiverFactoryInterface* receivers,
                                       SocketSenderFactoryInterface* senders,
                                       SocketThreadFactoryInterface* threads)
    : socketFactory_(sockets), receiverFactory_(receivers), senderFactory_(senders), threadFactory_(threads)
{
}

ConnectionlessLink::~ConnectionlessLink()
{
    stopThreads();
}

void ConnectionlessLink::linkAdded(u16 nid)
{
    ++hops_[nid];
    if (!receiverThread_)
        start();
}

bool ConnectionlessLink::linkRemoved(u16 nid)
{
    if (const auto hop = hops_.find(nid); hop != hops_.end() && --hop->second == 0)
        hops_.erase(hop);
    return hops_.empty();
}

ConnectionlessLink::Socket ConnectionlessLink::newSocket(i32 fullHeaderOption) const
{
    constexpr int on = 1;
    const Socket socket(socketFactory_->getSysComSocket(SocketMode::Blocking));
    socket->create();
    socket->setsockopt(AaPEXO_syscom_af(), fullHeaderOption, &on, sizeof on);
    return socket;
}

void ConnectionlessLink::setReceiveBuffer(const Socket& socket) const
{
    constexpr const char* function = "setRxBufferSize";
    try {
        if (const u32 value = AaConfigRadGetValue(rxBufferSizeParameter)) {
            print.inf("ConnectionlessLink::%s: Successfuly get config rad \"0x%X\" value = %d", function,
                      rxBufferSizeParameter, int(value));
            rxBufferSize = value;
        }
        const u32 wanted = rxBufferSize ? rxBufferSize : usualRxBufferSize;
        u32 actual = 0;
        u32 length = sizeof actual;
        socket->setsockopt(SOL_SOCKET, SO_RCVBUFFORCE, &wanted, sizeof wanted);
        socket->getsockopt(SOL_SOCKET, SO_RCVBUF, &actual, &length);
        actual /= 2; // the kernel returns twice the size
        if (rxBufferSize && actual != rxBufferSize)
            print.err("ConnectionlessLink::%s: Failed to set receive buffer size to %d, actual size %d",
                      function, int(wanted), int(actual));
        else
            print.inf("ConnectionlessLink::%s: Successfuly set receive buffer size to %d", function,
                      int(actual));
    } catch (const BaseSocketException& e) {
        print.err("ConnectionlessLink::%s: exception  %s(%d) for socket %d", function, e.what(), e.error,
                  e.handle);
    }
}

void ConnectionlessLink::setReceiveTimeout(const Socket& socket)
{
    constexpr timeval second{1, 0}; // after this time, the receiving EU checks if it has to end
    socket->setsockopt(SOL_SOCKET, SO_RCVTIMEO, &second, sizeof second);
}

void ConnectionlessLink::bindReceiver(const Socket& socket) const
{
    const u16 orphans = u16(AaPEXO_syscom_addr_orphans());
    if (AaStartupRatModeEnabled() || AaConfigRadGetValue(bindToOwnNode) == 1) {
        const u16 nid = AaSysComGetOwnNid();
        print.inf("ConnectionlessLink::%s: bind to own nid (0x%x)", __func__, nid);
        socket->bind(nid, orphans);
    } else {
        print.inf("ConnectionlessLink::%s: bind to AAPEXO_SOCKADDR_SYSCOM_ORPHANS", __func__);
        socket->bind(orphans, orphans);
    }
}

void ConnectionlessLink::start()
{
    const auto failed = [this](const char* format, const BaseSocketException& e) {
        print.err(format, "start", u32(e.error), strerrordesc_np(e.error));
        txSocket_.reset();
        rxSockets_.clear();
    };
    try {
        txSocket_ = newSocket(AaPEXO_syscom_so_send_fullhdr());
        const Socket receiver = newSocket(AaPEXO_syscom_so_recv_fullhdr());
        setReceiveBuffer(receiver);
        setReceiveTimeout(receiver);
        bindReceiver(receiver);
        rxSockets_.push_back(receiver);
    } catch (const SocketCreateException& e) {
        return failed("ConnectionlessLink::%s: Failed to create socket, errno=%u (%s), thread not started",
                      e);
    } catch (const SocketBindException& e) {
        return failed("ConnectionlessLink::%s: Failed to bind socket, errno=%u (%s), thread not started", e);
    } catch (const SocketSetSockOptException& e) {
        return failed("ConnectionlessLink::%s: Failed to set sockopt, errno=%u (%s)", e);
    }
    startThreads();
}

void ConnectionlessLink::startThreads()
{
    SocketReceivers receivers;
    for (const Socket& socket : rxSockets_)
        receivers[socket->getHandle()] = receiverFactory_->getSocketReceiver(socket, print.featureId);
    receiverThread_.reset(threadFactory_->getSocketReceiverThread(receivers, reconnectSocket));
    receiverEu_ =
        helpers::ThreadFactory::create(receiverThread_.get(), &SocketReceiverThreadInterface::runThread,
                                       "SocketReceiverThread", stackSize, priority);
    senderThread_.reset(
        threadFactory_->getSocketSenderThread(senderFactory_->getConnectionlessSocketSender(txSocket_),
                                              reconnectSocket, AASYSCOM_SOCKET_LINK_CPID));
    senderEu_ = helpers::ThreadFactory::create(senderThread_.get(), &SocketThreadInterface::runThread,
                                               "SysComSocketSenderThread", stackSize, priority);
    awaitSender();
}

void ConnectionlessLink::stopThreads()
{
    const auto stop = [](SocketThreadInterface* thread, std::unique_ptr<helpers::Thread>& eu) {
        if (thread)
            thread->stopThread();
        if (eu)
            eu->join();
        eu.reset();
    };
    stop(senderThread_.get(), senderEu_);
    stop(receiverThread_.get(), receiverEu_);
}

void ConnectionlessLink::addBindToNid(u16 nid)
{
    if (!receiverThread_) {
        print.wrn("ConnectionlessLink::%s: cannot add new socket to bind - 0x%x - receiver does not exists",
                  __func__, nid);
        return;
    }
    try {
        const Socket socket = newSocket(AaPEXO_syscom_so_recv_fullhdr());
        setReceiveTimeout(socket);
        socket->bind(nid, u16(AaPEXO_syscom_addr_any()));
        rxSockets_.push_back(socket);
        receiverThread_->addReceiver(socket->getHandle(),
                                     receiverFactory_->getSocketReceiver(socket, print.featureId));
        print.inf("ConnectionlessLink::%s: bind to nid 0x%x", __func__, nid);
    } catch (const BaseSocketException& e) {
        print.err("ConnectionlessLink::%s: %s, errno=%u (%s), nid 0x%x", __func__, e.what(), u32(e.error),
                  strerrordesc_np(e.error), nid);
    }
}

bool ConnectionlessLink::getSocketStats(u16 nid, SAaPEXOSysComSocketStats* stats) const
{
    for (const Socket& socket : rxSockets_) {
        try {
            u16 boundNid, cpid;
            socket->getsockname(boundNid, cpid);
            if (boundNid != nid)
                continue;
            u32 length = sizeof *stats;
            socket->getsockopt(AaPEXO_syscom_af(), AaPEXO_syscom_so_stats(), stats, &length);
            return true;
        } catch (const BaseSocketException& e) {
            print.wrn("ConnectionlessLink::%s: %s, errno=%u (%s)", __func__, e.what(), u32(e.error),
                      strerrordesc_np(e.error));
        }
    }
    return false;
}

} // namespace AaSysComLink
