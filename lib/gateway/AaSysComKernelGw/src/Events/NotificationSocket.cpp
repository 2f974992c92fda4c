#include "NotificationSocket.h"
#include "AaSysComKernelGw.h"
#include "AaWire.h"
#include "Print.h"
#include "SysComNet.h"

namespace AaSysComKernelGw {

namespace {
constexpr SSysComNetAddress address{SYSCOMNET_FAMILY, 0, SYSCOMNET_EVENTS};

const sockaddr* generic()
{
    return reinterpret_cast<const sockaddr*>(&address);
}
} // namespace

bool NotificationSocket::create()
{
    constexpr int on = 1;
    AaDescriptor socket(SysComNetSocket(SOCK_DGRAM | SOCK_CLOEXEC));
    const int sd = socket.get();
    if (!socket) {
        print.in(__func__).wrn("Failed to create notification socket, errno=%d (%s).", errno,
                               strerror(errno));
        return false;
    }
    if (SysComNetSetSockOpt(sd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on)) {
        print.in(__func__).wrn("Failed to set SO_REUSEADDR, sd=%d, value=%d, errno=%d (%s).", sd, on, errno,
                               strerror(errno));
        return false;
    }
    print.in(__func__).dbg("Successfully set address reuse value, sd=%d, value=%d.", sd, on);
    if (SysComNetBind(sd, generic(), sizeof address)) {
        print.in(__func__).wrn("Failed to bind notification socket, sd=%d errno=%d (%s).", sd, errno,
                               strerror(errno));
        return false;
    }
    print.in(__func__).inf("Notification socket created, sd=%d family=%d nid=%#x cpid=%#x.", sd,
                           address.family, address.nodeId, address.cpid);
    socket_ = std::move(socket);
    return true;
}

std::span<const u8> NotificationSocket::receive(std::span<u8> buffer) const
{
    constexpr u32 leastSize = 4;
    void* const place = buffer.data();
    const ssize_t received = recv(socket_.get(), place, buffer.size(), 0);
    if (received < 0)
        print.in(__func__).wrn("Failed to receive, sd=%d buf=%p len=%zu errno=%d (%s).", socket_.get(), place,
                               buffer.size(), errno, strerror(errno));
    else if (received < leastSize)
        print.in(__func__).wrn("Header truncated, sd=%d buf=%p len=%zu expected=%u received=%d.",
                               socket_.get(), place, buffer.size(), leastSize, int(received));
    else
        return buffer.first(size_t(received));
    return {};
}

void NotificationSocket::close()
{
    const int sd = socket_.get();
    if (socket_.close())
        print.in(__func__).inf("Notification socket closed, sd=%d .", sd);
    else
        print.in(__func__).wrn("Failed to close notification socket, sd=%d errno=%d (%s).", sd, errno,
                               strerror(errno));
}

bool NotificationSocket::sendExit(TAaSysComNid ownNid)
{
    const ExitNotification exit{aaBig<u16>(AASYSCOM_KERNELGW_EXIT_MSG), 0, ownNid};
    const AaDescriptor socket(SysComNetSocket(SOCK_DGRAM | SOCK_CLOEXEC));
    if (!socket)
        print.in(__func__).wrn("Failed to create socket, errno=%d (%s).", errno, strerror(errno));
    else if (SysComNetSendTo(socket.get(), &exit, sizeof exit, 0, generic(), sizeof address) < 0)
        print.in(__func__).wrn("Failed to send, sd=%d, errno=%d (%s).", socket.get(), errno, strerror(errno));
    else
        return true;
    return false;
}

} // namespace AaSysComKernelGw
