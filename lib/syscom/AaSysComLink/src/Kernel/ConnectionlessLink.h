#pragma once
#include "AaSysComLinkInternal.h"
#include "AaThread.h"
#include "Threads/Factories.h"
#include <vector>

namespace AaSysComLink {

// The node's link over the kernel's SysCom sockets: the sockets that receive for this node and the two EUs
// that receive and send. Only the internal control EU uses it.
class ConnectionlessLink {
public:
    ConnectionlessLink(SocketFactoryInterface* sockets, SocketReceiverFactoryInterface* receivers,
                       SocketSenderFactoryInterface* senders, SocketThreadFactoryInterface* threads);
    ~ConnectionlessLink();
    ConnectionlessLink(const ConnectionlessLink&) = delete;
    ConnectionlessLink& operator=(const ConnectionlessLink&) = delete;

    // Call these when a hop that uses the link was added or removed. The first hop starts the link.
    // linkRemoved returns true if no hop is left.
    void linkAdded(u16 nid);
    bool linkRemoved(u16 nid);
    // Also receives messages for that node.
    void addBindToNid(u16 nid);
    bool getSocketStats(u16 nid, SAaPEXOSysComSocketStats* stats) const;

    static void setRxBufferSize(u32 size) { rxBufferSize = size; } // 0: the default

private:
    using Socket = std::shared_ptr<SocketInterface>;

    void start();
    Socket newSocket(i32 fullHeaderOption) const;
    void setReceiveBuffer(const Socket& socket) const;
    static void setReceiveTimeout(const Socket& socket);
    void bindReceiver(const Socket& socket) const;
    void startThreads();
    void stopThreads();

    static u32 rxBufferSize;

    const std::unique_ptr<SocketFactoryInterface> socketFactory_;
    const std::unique_ptr<SocketReceiverFactoryInterface> receiverFactory_;
    const std::unique_ptr<SocketSenderFactoryInterface> senderFactory_;
    const std::unique_ptr<SocketThreadFactoryInterface> threadFactory_;

    std::map<u16, u32> hops_; // the number of hops by node id
    Socket txSocket_;
    std::vector<Socket> rxSockets_;
    std::unique_ptr<SocketReceiverThreadInterface> receiverThread_;
    std::unique_ptr<SocketThreadInterface> senderThread_;
    std::unique_ptr<helpers::Thread> receiverEu_;
    std::unique_ptr<helpers::Thread> senderEu_;
};

} // namespace AaSysComLink
