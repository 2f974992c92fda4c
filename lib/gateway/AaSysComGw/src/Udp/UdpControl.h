// The EU "AaSysComGwUdpCtrl": it reads all UDP sockets, and it alone closes them, so that a number which it
// is about to read never means something else.
#pragma once
#include "Common/Epoll.h"
#include "Common/Mailbox.h"
#include "Datagrams.h"
#include "Transport/Transport.h"
#include <future>

namespace AaSysComGw {

enum class EAaSysComGwUdpControlAction { Add, Remove, RemoveAll, Terminate };

class UdpControl {
public:
    explicit UdpControl(Receiver& receiver) : receiver_(receiver) {}

    bool prepare()
    {
        return orders_ && !epoll_.create() && !epoll_.add(orders_.descriptor(), EPOLLIN, nullptr);
    }
    void run();
    // For the gateway EU; Add hands the socket over. Nothing: it is not done yet, but will be.
    std::optional<EAaSysComGwStatus> ask(EAaSysComGwUdpControlAction action, int socket = -1);

private:
    struct Order {
        EAaSysComGwUdpControlAction action;
        int socket;
        std::promise<EAaSysComGwStatus> result;
    };
    struct Socket : Common::EpollMetaData {
        AaDescriptor descriptor;
    };

    EAaSysComGwStatus obey(const Order& order);
    EAaSysComGwStatus watch(int socket);
    EAaSysComGwStatus forget(int socket);
    void handleDataFromSocket(int socket);

    Receiver& receiver_;
    Common::Mailbox<Order> orders_;
    Common::Epoll epoll_; // owns the sockets
    std::set<int> sockets_;
    DatagramReader reader_;
    bool isOver_ = false;
};

} // namespace AaSysComGw
