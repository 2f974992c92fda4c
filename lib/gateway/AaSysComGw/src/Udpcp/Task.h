// An instance of UDPCP: the EU "udpcp". It sends (Transmitter), and has a Listener for each socket, which
// receives. Any thread may call its public functions, which post an order. Only the EU uses the rest.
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

// For new sockets of the process.
void setPacketsPriority(i32 priority);
// Reads only as many bytes as the address family has. Returns zeros for NULL.
sockaddr_storage toStorage(const sockaddr* address);

class Task {
public:
    // Returns NULL if the EU could not be created. The task exists at least until it is terminated.
    static std::shared_ptr<Task> create(u32 priority, u32 rxPriority,
                                        const UDPCP_StartParameters* parameters);
    TAaProEuId euId() const { return euId_; }

    // The order is executed even if the caller does not wait for the result.
    std::future<bool> addSocket(int socket, int family, std::shared_ptr<Client> client);
    // True: the socket is no longer in use. The task closes it if it is passed as handedOver.
    bool removeSocket(int socket, AaDescriptor handedOver = {});
    // The buffer must exist until the task has it: its owner doesn't end, or has granted it to the task.
    void send(Request request) { orders_.post(std::move(request)); }
    void changeSubscribers(const LinkRequest& request) { orders_.post(request); }
    // The last order. When the future is ready, the task has no more buffers and calls no more clients.
    std::future<void> terminate();

    // For the listeners. passAck returns false if too many acknowledgements wait.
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
