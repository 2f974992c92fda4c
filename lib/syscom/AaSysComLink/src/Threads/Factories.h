// The factories for the links' sockets, receivers, senders and threads.
#pragma once
#include "SocketSenderThread.h"

namespace AaSysComLink {

// Callers that hold only this interface can be given another kind of socket without a change.
struct SocketFactoryInterface {
    // Virtual, so that a factory can be deleted through a pointer to its interface.
    virtual ~SocketFactoryInterface() = default;
    virtual SocketInterface* getSysComSocket(SocketMode mode) = 0; // without a descriptor; the caller owns it
};
// Has no data, so one object can serve any number of calls.
struct SocketFactory : SocketFactoryInterface {
    SocketInterface* getSysComSocket(SocketMode mode) override;
};

struct SocketReceiverFactoryInterface {
    virtual ~SocketReceiverFactoryInterface() = default;
    // The result is shared, unlike the plain pointers from the other factories, so it needs no
    // explicit delete.
    virtual std::shared_ptr<SocketReceiverInterface>
    getSocketReceiver(const std::shared_ptr<SocketInterface>& socket, u32 featureId) = 0;
};
// Passes the socket and featureId on to a new SocketReceiver with each call.
struct SocketReceiverFactory : SocketReceiverFactoryInterface {
    std::shared_ptr<SocketReceiverInterface> getSocketReceiver(const std::shared_ptr<SocketInterface>& socket,
                                                               u32 featureId) override;
};

struct SocketSenderFactoryInterface {
    virtual ~SocketSenderFactoryInterface() = default;
    // Returns a new object that the factory does not keep, so its lifetime is up to the caller.
    // The socket is taken by value, because the sender keeps a share of it.
    virtual SocketSenderInterface* getConnectionlessSocketSender(std::shared_ptr<SocketInterface> socket) = 0;
};
// Each call gives a separate sender with its own backlog, so two senders on one socket do not see
// each other's waiting messages.
struct SocketSenderFactory : SocketSenderFactoryInterface {
    SocketSenderInterface* getConnectionlessSocketSender(std::shared_ptr<SocketInterface> socket) override;
};

// The threads are returned as plain pointers to new objects, of which the factory keeps no record.
struct SocketThreadFactoryInterface {
    virtual ~SocketThreadFactoryInterface() = default;
    // For a sender thread with a single cpid; the overload below takes a set of them. The type of
    // the last argument alone selects between the two.
    virtual SocketThreadInterface* getSocketSenderThread(SocketSenderInterface* sender,
                                                         std::function<void(i32)> onError, u16 cpid) = 0;
    virtual SocketThreadInterface* getSocketSenderThread(SocketSenderInterface* sender,
                                                         std::function<void(i32)> onError,
                                                         const std::set<u16>& cpids) = 0;
    // The receivers must exist before the thread is created, since they are handed over here.
    virtual SocketReceiverThreadInterface* getSocketReceiverThread(const SocketReceivers& receivers,
                                                                   std::function<void(i32)> onError) = 0;
};
// The onError callbacks are handed to the thread objects and not called by the factory itself.
struct SocketThreadFactory : SocketThreadFactoryInterface {
    SocketThreadInterface* getSocketSenderThread(SocketSenderInterface* sender,
                                                 std::function<void(i32)> onError, u16 cpid) override;
    SocketThreadInterface* getSocketSenderThread(SocketSenderInterface* sender,
                                                 std::function<void(i32)> onError,
                                                 const std::set<u16>& cpids) override;
    SocketReceiverThreadInterface* getSocketReceiverThread(const SocketReceivers& receivers,
                                                           std::function<void(i32)> onError) override;
};

} // namespace AaSysComLink
