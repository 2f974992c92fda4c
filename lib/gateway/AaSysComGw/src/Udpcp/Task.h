// An instance of UDPCP: the EU "udpcp", which sends (Transmitter) and owns a Listener for each socket, which
// receives. Its public functions are for any thread: they post an order, and the EU alone touches the rest.
#pragma once
#include "Listener.h"
#include "Transmitter.h"
#include <future>

namespace AaSysComGw::Udpcp {

constexpr UDPCP_StartParameters defaultParameters{.resendTimeout = 100,
                                                  .resendRetries = 5,
                                                  .mtu = 1500,
                                                  .discardTimeout = 1000,
                                                  .reserved1 = 50,
                                                  .sendDelay = 1,
                                                  .burstSize = 15,
                                                  .packetsPriority = -1};

// For the sockets that the process makes from now on.
void setPacketsPriority(i32 priority);
// Reads no more than its family has; zeros for NULL.
sockaddr_storage toStorage(const sockaddr* address);

class Task {
public:
    // NULL: no EU was to be had. The EU holds the task too, until it is terminated.
    static std::shared_ptr<Task> create(u32 priority, u32 rxPriority,
                                        const UDPCP_StartParameters* parameters);
    TAaProEuId euId() const { return euId_; }

    // An order is carried out also when nobody waits for that.
    std::future<bool> addSocket(int socket, int family, std::shared_ptr<Client> client);
    // True: the socket is not in use, or never was. To leave the closing to the task, hand it over.
    bool removeSocket(int socket, AaDescriptor handedOver = {});
    // The buffer must stay until the task has taken it over: its owner does not end, or has granted it.
    void send(Request request) { orders_.post(std::move(request)); }
    void changeSubscribers(const LinkRequest& request) { orders_.post(request); }
    // The last order. When the future is ready, no buffer is held and no client is called any more.
    std::future<void> terminate();

    // For the listeners. False: too many wait.
    bool passAck(const Ack& ack);
    void reportFailedSocket(int socket) { orders_.post(SocketFailed{socket, AaProEuCurrent()}); }

private:
    struct AddSocket {
        int socket, family;
        std::shared_ptr<Client> client;
        std::promise<bool> done;
    };
    struct RemoveSocket {
        int socket;
        AaDescriptor handedOver;
        std::promise<void> done;
    };
    struct SocketFailed {
        int socket;
        TAaProEuId listener;
    };
    struct Terminate {
        TAaProEuId requester;
        std::promise<void> done;
    };
    using Order = std::variant<Request, Ack, AddSocket, RemoveSocket, SocketFailed, LinkRequest, Terminate>;
    using Listeners = std::map<int, Listener>;

    Task(u32 rxPriority, const UDPCP_StartParameters& parameters)
        : rxPriority_(rxPriority), parameters_(parameters)
    {
    }
    static u32 udpcp(void* holder);
    void run();
    void obey(Request& request);
    void obey(const Ack& ack);
    void obey(AddSocket& order) { order.done.set_value(listen(order)); }
    void obey(RemoveSocket& order);
    void obey(const SocketFailed& report);
    void obey(const LinkRequest& request) { subscribers_.handle(request); }
    void obey(Terminate& order);
    bool listen(const AddSocket& order);
    void remove(Listeners::iterator listener);

    const TAaProEuId creator_ = AaProEuCurrent();
    const u32 rxPriority_;
    const UDPCP_StartParameters parameters_;
    TAaProEuId euId_ = 0;
    Common::Mailbox<Order> orders_;
    std::atomic<u32> waitingAcks_{0};

    Listeners listeners_;
    LinkSubscribers subscribers_;
    Transmitter transmitter_{parameters_, subscribers_};
    bool isOver_ = false;
};

} // namespace AaSysComGw::Udpcp
