/*
 * Sends and receives plain UDP datagrams for the routes of the gateway. addConnection creates and
 * binds a socket, gives it to the control thread for reading and records it under its descriptor,
 * which is also the connection's id. The control thread passes what it reads to the receiver,
 * while sendData writes to the socket directly in the caller's EU. Adding and closing go through
 * the control thread, so startControlProcess must have succeeded before. Buffer sizes and the
 * broadcast flag are applied only when a socket is created.
 */
#include "UdpTransport.h"
#include "AaClock.h"
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaProcFile.h"
#include "AaSysComInternal.h"
#include "AaSysComPoolRoom.h"
#include "Common/SocketOptions.h"
#include "Common/Statistics.h"
#include "Print.h"
#include <climits>
#include <poll.h>

namespace AaSysComGw {

using namespace Common;

namespace {

// Written by the first reading of the tag and by its listener, and read when a socket is created;
// it is atomic so that these may happen in different threads.
std::atomic<bool> mayBroadcast{false};

// Only a value of exactly four bytes is accepted, and any number except 0 allows broadcast. After
// a refused value the flag stays as it was.
void broadcastConfigListener(const char* name, const void* value, u32 length)
{
    if (!name || !value || !length)
        print.err("Invalid parameter passed, name=%p value=%p length=%d!", static_cast<const void*>(name),
                  value, int(length));
    else if (length != sizeof(u32))
        print.err("%s(): %s tag length %d is not the expected %zu size!", __func__, name, int(length),
                  sizeof(u32));
    else
        mayBroadcast = aaLoad<u32>(value) != 0;
}

// Says where the wanted size of one socket buffer comes from and how it is lowered. The last four
// texts are used only in log messages.
struct Buffer {
    int option;
    u32 parameter;
    const char* systemDefault;
    int step; // a refused size is lowered by this
    const char *direction, *owner, *kind, *variable;
};
constexpr Buffer buffers[] = {
    {SO_RCVBUF, aaRadKey("ERadQox_AaSysComGwUdpRxBufferSize"), "/proc/sys/net/core/rmem_default", 5000,
     "receive", "Receiver", "receive", "&rmem_default"},
    {SO_SNDBUF, aaRadKey("ERadQox_AaSysComGwUdpTxBufferSize"), "/proc/sys/net/core/wmem_default", 1000,
     "send", "Transmit", "transmit", "wmem_default"}};
// The usual size replaces a configured value that is too low and is also the minimum taken from
// the system default. Below the least size a socket is not used at all.
constexpr int usualBufferSize = 65000, leastBufferSize = 5000;

// The parameter wins if it is at least 5000; 0 means that the system default decides. So 20000
// gives 20000 and 3000 gives 65000 with a warning, while 0 gives 212992 if the system default is
// 212992, but 65000 if it is 40000.
int getSocketBufferSize(const Buffer& buffer)
{
    if (const u32 wanted = AaConfigRadGetValue(buffer.parameter); wanted >= leastBufferSize) {
        // setsockopt takes an int, so a larger number is limited here; otherwise 3000000000 would
        // turn negative.
        return int(std::min<u32>(wanted, INT_MAX));
    } else if (wanted) {
        print.wrn("RAD tag value for UDP %s buffer size is too low %d, using %d", buffer.direction,
                  int(wanted), usualBufferSize);
        return usualBufferSize;
    }
    char text[16];
    if (aaReadProcFile(buffer.systemDefault, text) < 0 && errno != ENOENT) // some networks lack this file
        print.wrn("%s(): fscanf for %s failed %d (%s)", __func__, buffer.variable, errno, strerror(errno));
    return std::max(std::atoi(text), usualBufferSize);
}

// A refused size is lowered until it is accepted or falls below 5000. With 12000 wanted for
// receiving, 12000 and 7000 are tried; the next step would be 2000, so the function fails. The
// logged size is the one that setsockopt accepted, and the kernel may apply a different one.
bool setBufferSize(int sd, const Buffer& buffer)
{
    int size = getSocketBufferSize(buffer);
    if (!setLargestBuffer(sd, buffer.option, size, buffer.step, leastBufferSize)) {
        print.err("%s: %s socket buffer size (%d) below acceptable value", "createAndBindSocket",
                  buffer.owner, size);
        return false;
    }
    print.in(__func__).dbg("Socket %s buffer size set to %d bytes!", buffer.kind, size);
    return true;
}

// Without this option, sending to a broadcast address fails with EACCES.
bool enableBroadcast(int sd)
{
    const int on = 1;
    if (setsockopt(sd, SOL_SOCKET, SO_BROADCAST, &on, sizeof on) != 0) {
        print.err("%s: Failed to set SO_BROADCAST on %d socket!", __func__, sd);
        return false;
    }
    print.in(__func__).dbg("broadcast enabled");
    return true;
}

// The options are set before bind, because from then on the kernel queues datagrams, and these
// should already find the right buffer size. If any step up to bind fails, the result is an empty
// descriptor.
AaDescriptor createAndBindSocket(sockaddr_storage& local)
{
    AaDescriptor sd(socket(local.ss_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (!sd) {
        print.err("Socket creation failed, errno=%d!", errno);
        return {};
    }
    for (const Buffer& buffer : buffers)
        if (!setBufferSize(sd.get(), buffer))
            return {};
    if (mayBroadcast && !enableBroadcast(sd.get()))
        return {};
    if (bind(sd.get(), asSockaddr(local), lengthOf(local)) != 0) {
        print.err("%s(): Bind failed, errno = %d (%s)!", __func__, errno, strerror(errno));
        return {};
    }
    // If port 0 was requested, the kernel has chosen one, and this writes it into the caller's
    // address. A failure is only logged, since the socket itself is bound and works.
    if (socklen_t length = sizeof local; getsockname(sd.get(), asSockaddr(local), &length) != 0)
        print.wrn("%s: getsockname() failed, errno=%d (%s)", __func__, errno, strerror(errno));
    return sd;
}

} // namespace

void CNMapGwUDPCommunication::setBroadcast(u32 allowed)
{
    mayBroadcast = allowed != 0;
    print.in(__func__).dbg("UDP broadcast flag was set to %u", allowed);
}

void CNMapGwUDPCommunication::registerBroadcastListener()
{
    if (AaConfigTagRegister(broadcastTag, broadcastConfigListener) != EAaConfigRet_Ok)
        print.wrn("%s(): Failed to register callback for %s configuration tag!", __func__, broadcastTag);
}

// Reading also clears a pending error, after which the socket works again.
void UdpControl::handleSocketEvent(u32, const std::shared_ptr<LocalSocket>& socket)
{
    const auto datagrams = reader_.read(socket->sd);
    if (!datagrams)
        return print.err("Error in recvfrom from socket %d, errno %d", socket->sd, errno);
    // An empty result, for instance after EAGAIN, simply skips the loop. The data lies in the
    // reader's buffers, which the next read overwrites, so the receiver must not keep the span.
    for (DatagramReader::Datagram& datagram : *datagrams)
        receiver_.routeIncomingMsg({.protocol = EAaSysComGwProtocol_UDP,
                                    .connectionId = socket->sd,
                                    .peer = datagram.sender,
                                    .data = datagram.data(),
                                    .mayBeDropped = true});
}

bool CNMapGwUDPCommunication::startControlProcess()
{
    auto control = std::make_unique<UdpControl>(receiver_);
    if (const u32 result = control->start("AaSysComGwUdpCtrl")) {
        print.err("UDP Ctrl creation failed with error %d", int(result));
        return false;
    }
    // Stored only after a successful start, because a non-null pointer is what
    // isCtrlProcessRunning reports as running.
    control_ = std::move(control);
    return true;
}

void CNMapGwUDPCommunication::terminate()
{
    if (!control_)
        return print.inf("UDP thread is not running.");
    // If the thread could not be stopped, the object must stay, as the thread may still be using
    // it; the transport then still counts as running.
    if (control_->stop())
        control_.reset();
}

void CNMapGwUDPCommunication::printNumberOfConnections() const
{
    print.in(__func__).dbg("Number of UDP sockets handled in NMAP GW %d", int(sockets_.size()));
}

int CNMapGwUDPCommunication::addConnection(sockaddr_storage& local, ERetainMsgHeader, int& connectionId)
{
    connectionId = Utils::INVALID_FD;
    const auto socket = std::make_shared<LocalSocket>(createAndBindSocket(local));
    if (socket->sd < firstSocket) {
        const EndpointText text(local);
        print.err("Socket creation failed for IP <QOXMCU_65>%s</QOXMCU_65> port %d", text.host, text.port);
        return connectionId;
    }
    // The socket is recorded only after the control thread has accepted it, so sockets_ never
    // lists one that was refused. On failure the id is still INVALID_FD.
    if (!isDone(control_->add(socket)))
        return connectionId;
    sockets_[socket->sd] = socket;
    printNumberOfConnections();
    return connectionId = socket->sd;
}

// Never fails, because a second call might close the socket of another route with the same number.
EAaSysComGwStatus CNMapGwUDPCommunication::removeConnection(int connectionId)
{
    // The entry leaves the map before the wait, so a second call with this number finds nothing
    // and closes nothing. An unknown number also gives Ok. After a timeout the function goes on.
    if (const auto removed = sockets_.extract(connectionId);
        removed && control_->close(removed.mapped()).wait_for(patience) != std::future_status::ready)
        print.in(__func__).dbg("Response from UdpCtrl task not received in time");
    printNumberOfConnections();
    return EAaSysComGwStatus_Ok;
}

EAaSysComGwStatus CNMapGwUDPCommunication::removeAllConnections()
{
    // Each call takes the first entry out of the map, whatever the control thread answers, so the
    // loop ends. In the worst case it waits the full patience for each socket.
    while (!sockets_.empty())
        removeConnection(sockets_.begin()->first);
    return EAaSysComGwStatus_Ok;
}

// A socket is full for a moment during a burst, and for seconds if its peer is switched off. While this EU
// waits, its queue fills the pool. So it only waits briefly, and after a failure not again for a while.
ssize_t CNMapGwUDPCommunication::sendDatagram(const CAaSysComGwRouteEntry& route, std::span<const u8> data)
{
    constexpr u64 longestWait = 100 * aaMillisecond, pause = aaSecond;
    constexpr int stepMs = 1; // poll() reports room only when half of the buffer is free
    // The deadline is set at the first EAGAIN, so a send that succeeds at once does not read the
    // clock. If a socket is full from 0 ms on, it is tried about every millisecond until 100 ms;
    // then waitsAgainAt_ becomes 1100 ms. A message that meets a full socket at 500 ms is given up
    // at once, also on another socket, because the time is shared by all of them.
    for (u64 deadline = 0;;) {
        const ssize_t sent = sendto(route.socket, data.data(), data.size(), MSG_DONTWAIT,
                                    asSockaddr(route.remoteIp), lengthOf(route.remoteIp));
        if (sent >= 0 || errno != EAGAIN) [[likely]]
            return sent;
        const u64 now = aaNow();
        if (!deadline)
            deadline = now + longestWait;
        if (now >= deadline)
            waitsAgainAt_ = now + pause;
        if (now < waitsAgainAt_ || !aaSysComPoolHasRoom()) {
            // The calls since sendto may have changed errno, and sendData logs it.
            errno = EAGAIN;
            return sent;
        }
        pollfd room{route.socket, POLLOUT};
        poll(&room, 1, stepMs);
    }
}

EAaSysComGwStatus CNMapGwUDPCommunication::sendData(const CAaSysComGwRouteEntry& route, AaMessage& message,
                                                    std::span<const u8> data)
{
    const ssize_t sent = sendDatagram(route, data);
    if (sent < 0) [[unlikely]] { // a datagram is sent completely or not at all
        // Saved first, because formatting the address and the check for logging may overwrite
        // errno.
        const int error = errno;
        const EndpointText target(route.remoteIp);
        if (aaSysComShouldLogLoss(message.get()))
            print.err(
                "UDP message sending failed errno=%d for socket %d dataToSendLen=%d sentDataLen=%d target "
                "<QOXMCU_65>%s</QOXMCU_65>:%d",
                error, route.socket, int(data.size()), int(sent), target.host, target.port);
        return EAaSysComGwStatus_TransportError;
    }
    CNMapGwStatistics::instance().increment(EAaSysComGwCount::SentUdp);
    return EAaSysComGwStatus_Ok;
}

} // namespace AaSysComGw
