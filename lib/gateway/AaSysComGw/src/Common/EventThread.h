// The base of the TCP and SCTP threads: an EU that waits for events of its sockets and for orders in its
// mailbox.
#pragma once
#include "AaSysCom.h"
#include "Epoll.h"
#include "Mailbox.h"
#include <future>
#include <sys/socket.h>

namespace AaSysComGw::Common {

// How long the gateway waits until an order is executed. A slower order is still executed.
constexpr std::chrono::seconds patience{1};

// False if the order has failed. An order that takes longer is treated as done.
inline bool isDone(std::future<bool> order, std::chrono::seconds limit = patience)
{
    return order.wait_for(limit) != std::future_status::ready || order.get();
}

template <class Subject, class Order>
class EventThread {
public:
    virtual ~EventThread() = default;

    // Returns 0, or the error if the EU could not be created.
    u32 start(const char* name)
    {
        constexpr u32 stackSize = 1024;
        if (!orders_ || epoll_.create() || epoll_.add(orders_.descriptor(), EPOLLIN, nullptr))
            return u32(EAaProEuRetVal_Error);
        const auto entry = [](void* self) { return static_cast<EventThread*>(self)->run(); };
        return AaSysComEuCreateAndStartExternalJoin(&euId_, name, entry, stackSize,
                                                    EAaProEuSchedulingPolicy_RealTime,
                                                    AaProEuGetPri(AaProEuCurrent()), 0, this, 0);
    }
    TAaProEuId euId() const { return euId_; }
    int eventFd() const { return orders_.descriptor(); }
    int epollFd() const { return epoll_.descriptor(); }

    // Ends the thread after the orders that were already posted. False: the thread may still use the object.
    bool stop()
    {
        orders_.post(std::nullopt);
        return AaProEuWaitForEu(euId_, 0) == 0;
    }

protected:
    void post(Order order) { orders_.post(std::move(order)); }

    bool watch(int sd, u32 events, std::shared_ptr<Subject> subject)
    {
        auto metaData = std::make_unique<MetaData>();
        metaData->subject = std::move(subject);
        if (!epoll_.add(sd, events, std::move(metaData)))
            return true;
        unwatch(sd);
        return false;
    }
    bool rewatch(int sd, u32 events) { return !epoll_.modify(sd, events); }
    // The handler of an event may only unwatch the socket of this event, because the next events still point
    // to the records of their sockets.
    void unwatch(int sd) { epoll_.remove(sd, true); }
    // Changes the events of a socket from current to wanted. A socket without events is not watched.
    bool setEvents(int sd, u32& current, u32 wanted, const std::shared_ptr<Subject>& subject)
    {
        if (wanted == current)
            return true;
        if (!wanted)
            unwatch(sd);
        else if (!(current ? rewatch(sd, wanted) : watch(sd, wanted, subject)))
            return false;
        current = wanted;
        return true;
    }

    virtual void handleSocketEvent(u32 events, const std::shared_ptr<Subject>& subject) = 0;
    virtual void obey(Order& order) = 0;
    // Called before each wait. Returns how many milliseconds to wait, or -1 for no limit.
    virtual int finishRound() = 0;

private:
    struct MetaData : EpollMetaData {
        std::shared_ptr<Subject> subject;
    };

    u32 run()
    {
        AaSysComMsgEnableCachingEu();
        epoll_event events[16];
        for (int count; !epoll_.wait(events, std::size(events), count, finishRound());) {
            bool hasOrders = false;
            for (const epoll_event& event : std::span(events, size_t(count))) {
                if (const auto* metaData = static_cast<MetaData*>(event.data.ptr))
                    handleSocketEvent(event.events, std::shared_ptr(metaData->subject));
                else
                    hasOrders = true;
            }
            if (hasOrders)
                for (std::optional<Order>& order : orders_.takeAll()) {
                    if (!order)
                        return 0;
                    obey(*order);
                }
        }
        return 1;
    }

    Mailbox<std::optional<Order>> orders_; // empty: end the thread
    Epoll epoll_;
    TAaProEuId euId_ = 0;
};

// A local socket. Only the thread that reads it closes it. Otherwise, this thread could read from another
// file that has got the same descriptor.
class LocalSocket {
public:
    explicit LocalSocket(AaDescriptor socket) : sd(socket.get()), socket_(std::move(socket)) {}
    void close() { socket_.reset(); }

    const int sd;

private:
    AaDescriptor socket_;
};

template <class Socket>
struct SocketOrder {
    bool adds;
    std::shared_ptr<Socket> socket;
    std::promise<bool> done;
};

// Waits for data on LocalSockets.
template <class Socket>
class SocketThread : public EventThread<Socket, SocketOrder<Socket>> {
public:
    std::future<bool> add(std::shared_ptr<Socket> socket) { return ask(true, std::move(socket)); }
    std::future<bool> close(std::shared_ptr<Socket> socket) { return ask(false, std::move(socket)); }

protected:
    void obey(SocketOrder<Socket>& order) override
    {
        const int sd = order.socket->sd;
        if (order.adds)
            return order.done.set_value(this->watch(sd, EPOLLIN, order.socket));
        this->unwatch(sd);
        shutdown(sd, SHUT_RDWR); // a child process may still have the socket open
        order.socket->close();
        order.done.set_value(true);
    }

private:
    std::future<bool> ask(bool adds, std::shared_ptr<Socket> socket)
    {
        SocketOrder<Socket> order{adds, std::move(socket)};
        auto done = order.done.get_future();
        this->post(std::move(order));
        return done;
    }
};

} // namespace AaSysComGw::Common
