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
        KGW_WARNING("Failed to create notification socket, errno=%d (%s).", KGW_ERRNO);
        return false;
    }
    if (SysComNetSetSockOpt(sd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on)) {
        KGW_WARNING("Failed to set SO_REUSEADDR, sd=%d, value=%d, errno=%d (%s).", sd, on, KGW_ERRNO);
        return false;
    }
    KGW_DEBUG("Successfully set address reuse value, sd=%d, value=%d.", sd, on);
    if (SysComNetBind(sd, generic(), sizeof address)) {
        KGW_WARNING("Failed to bind notification socket, sd=%d errno=%d (%s).", sd, KGW_ERRNO);
        return false;
    }
    KGW_INFO("Notification socket created, sd=%d family=%d nid=%#x cpid=%#x.", sd, address.family,
             address.nodeId, address.cpid);
    socket_ = std::move(socket);
    return true;
}

std::span<const u8> NotificationSocket::receive(std::span<u8> buffer) const
{
    constexpr u32 leastSize = 4;
    void* const place = buffer.data();
    const ssize_t received = recv(socket_.get(), place, buffer.size(), 0);
    if (received < 0)
        KGW_WARNING("Failed to receive, sd=%d buf=%p len=%zu errno=%d (%s).", socket_.get(), place,
                    buffer.size(), KGW_ERRNO);
    else if (received < leastSize)
        KGW_WARNING("Header truncated, sd=%d buf=%p len=%zu expected=%u received=%d.", socket_.get(), place,
                    buffer.size(), leastSize, int(received));
    else
        return buffer.first(size_t(received));
    return {};
}

void NotificationSocket::close()
{
    const int sd = socket_.get();
    if (socket_.close())
        KGW_INFO("Notification socket closed, sd=%d .", sd);
    else
        KGW_WARNING("Failed to close notification socket, sd=%d errno=%d (%s).", sd, KGW_ERRNO);
}

bool NotificationSocket::sendExit(TAaSysComNid ownNid)
{
    const ExitNotification exit{aaBig<u16>(AASYSCOM_KERNELGW_EXIT_MSG), 0, ownNid};
    const AaDescriptor socket(SysComNetSocket(SOCK_DGRAM | SOCK_CLOEXEC));
    if (!socket)
        KGW_WARNING("Failed to create socket, errno=%d (%s).", KGW_ERRNO);
    else if (SysComNetSendTo(socket.get(), &exit, sizeof exit, 0, generic(), sizeof address) < 0)
        KGW_WARNING("Failed to send, sd=%d, errno=%d (%s).", socket.get(), KGW_ERRNO);
    else
        return true;
    return false;
}

} // namespace AaSysComKernelGw
