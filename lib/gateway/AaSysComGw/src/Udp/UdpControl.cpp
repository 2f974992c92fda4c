/*
 * Reads UDP sockets in one thread and closes them there, on orders that come through a mailbox.
 * Another EU calls ask, which posts an order and waits for its future; run wakes up through epoll,
 * reads the ready sockets, then obeys the waiting orders and fulfils their promises. The mailbox
 * is in the same epoll set with a null pointer as its data, which is how run tells orders from
 * sockets, so prepare must succeed before run starts. Only run's thread touches the set of
 * sockets, so it needs no lock.
 */
#include "UdpControl.h"
#include "Print.h"

namespace AaSysComGw {

using enum EAaSysComGwUdpControlAction;

std::optional<EAaSysComGwStatus> UdpControl::ask(EAaSysComGwUdpControlAction action, int socket)
{
    constexpr std::chrono::seconds patience{1};
    Order order{action, socket};
    // The future must be taken before the order is moved away with its promise. If the wait times
    // out, the future is dropped, and setting the result later is still allowed.
    auto result = order.result.get_future();
    orders_.post(std::move(order));
    if (result.wait_for(patience) == std::future_status::ready)
        return result.get();
    print.in(__func__).dbg("Response from UdpCtrl task not received in time");
    return std::nullopt;
}

void UdpControl::run()
{
    epoll_event events[64];
    // The end is checked only between rounds, so orders taken together with Terminate still get
    // their results.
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
    // This ends even if epoll reports errors, because forget erases the number from the set first.
    // One failure does not stop the rest from being removed; it only changes the result.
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
    // A number that is not in the set, such as one already removed, is refused before epoll is
    // touched.
    if (!sockets_.erase(socket))
        return EAaSysComGwStatus_InvalidParameter;
    return epoll_.remove(socket, true) ? EAaSysComGwStatus_TransportError : EAaSysComGwStatus_Ok;
}

// Reading also takes a pending error from the socket, which then goes on.
void UdpControl::handleDataFromSocket(int socket)
{
    const auto datagrams = reader_.read(socket);
    if (!datagrams)
        return print.err("Error in recvfrom from socket %d, errno %d", socket, errno);
    for (DatagramReader::Datagram& datagram : *datagrams)
        receiver_.routeIncomingMsg({.protocol = EAaSysComGwProtocol_UDP,
                                    .connectionId = socket,
                                    .peer = datagram.sender,
                                    .data = datagram.data(),
                                    .mayBeDropped = true});
}

} // namespace AaSysComGw
