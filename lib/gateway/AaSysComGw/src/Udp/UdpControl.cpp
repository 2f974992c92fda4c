#include "UdpControl.h"
#include "Print.h"

namespace AaSysComGw {

using enum EAaSysComGwUdpControlAction;

UdpControl::UdpControl(Receiver& receiver)
    : receiver_(receiver), datagrams_(std::make_unique_for_overwrite<Datagram[]>(batch))
{
}

std::optional<EAaSysComGwStatus> UdpControl::ask(EAaSysComGwUdpControlAction action, int socket)
{
    constexpr std::chrono::seconds patience{1};
    Order order{action, socket};
    auto result = order.result.get_future();
    orders_.post(std::move(order));
    if (result.wait_for(patience) == std::future_status::ready)
        return result.get();
    GW_DEBUG("Response from UdpCtrl task not received in time");
    return std::nullopt;
}

void UdpControl::run()
{
    epoll_event events[64];
    for (int count; !isOver_;) {
        if (epoll_.wait(events, std::size(events), count, -1))
            return print.wrn("NMAPGW UDP poll failed with errno %d", errno);
        bool hasOrders = false;
        for (const epoll_event& event : std::span(events, size_t(count))) {
            if (const auto* socket = static_cast<Socket*>(event.data.ptr))
                handleDataFromSocket(socket->descriptor.get());
            else
                hasOrders = true;
        }
        if (hasOrders) // last: they may end sockets that the events name
            for (Order& order : orders_.takeAll())
                order.result.set_value(obey(order));
    }
}

EAaSysComGwStatus UdpControl::obey(const Order& order)
{
    switch (order.action) {
    case Add:
        return watch(order.socket);
    case Remove:
        return forget(order.socket);
    case RemoveAll:
        break;
    case Terminate:
        isOver_ = true;
        break;
    }
    bool failed = false;
    while (!sockets_.empty())
        failed |= forget(*sockets_.begin()) != EAaSysComGwStatus_Ok;
    return failed ? EAaSysComGwStatus_TransportError : EAaSysComGwStatus_Ok;
}

// Also a socket that cannot be watched stays open until it is removed.
EAaSysComGwStatus UdpControl::watch(int socket)
{
    auto record = std::make_unique<Socket>();
    record->descriptor.reset(socket);
    sockets_.insert(socket);
    return epoll_.add(socket, EPOLLIN, std::move(record)) ? EAaSysComGwStatus_SocketError
                                                          : EAaSysComGwStatus_Ok;
}

EAaSysComGwStatus UdpControl::forget(int socket)
{
    if (!sockets_.erase(socket))
        return EAaSysComGwStatus_InvalidParameter;
    return epoll_.remove(socket, true) ? EAaSysComGwStatus_TransportError : EAaSysComGwStatus_Ok;
}

// Reading also takes a pending error from the socket, which then goes on.
void UdpControl::handleDataFromSocket(int socket)
{
    iovec places[batch];
    mmsghdr headers[batch];
    for (u32 i = 0; i < batch; ++i) {
        places[i] = {datagrams_[i].data, sizeof Datagram::data};
        headers[i] = {};
        headers[i].msg_hdr.msg_name = &datagrams_[i].sender;
        headers[i].msg_hdr.msg_namelen = sizeof Datagram::sender;
        headers[i].msg_hdr.msg_iov = &places[i];
        headers[i].msg_hdr.msg_iovlen = 1;
    }
    const int count = recvmmsg(socket, headers, batch, MSG_DONTWAIT, nullptr);
    if (count < 0 && errno != EAGAIN && errno != EINTR)
        print.err("Error in recvfrom from socket %d, errno %d", socket, errno);
    for (int i = 0; i < count; ++i)
        receiver_.routeIncomingMsg({.protocol = EAaSysComGwProtocol_UDP,
                                    .connectionId = socket,
                                    .peer = datagrams_[i].sender,
                                    .data = {datagrams_[i].data, headers[i].msg_len},
                                    .mayBeDropped = true});
}

} // namespace AaSysComGw
