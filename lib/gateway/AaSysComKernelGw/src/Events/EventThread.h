// The EU "kernel_gw_ev": keeps the storage in step with what the kernel does on its own. A child that
// connects gets the routes of the entries that allow its peer, or is deleted; one that goes takes its routes
// along, and the control thread connects again.
#pragma once
#include "Common/Storage.h"
#include "NotificationSocket.h"

namespace AaSysComKernelGw {

class EventThread {
public:
    EventThread(std::shared_ptr<Storage> storage, NotificationSocket socket)
        : storage_(std::move(storage)), socket_(std::move(socket))
    {
    }
    void run(); // until the exit notification

private:
    using Bytes = std::span<const u8>;
    struct Event;

    // Each tells whether its event was handled.
    bool handle(u16 type, Bytes bytes);
    bool handleGatewayEvent(Bytes bytes, size_t leastSize, bool isExact,
                            bool (EventThread::*handler)(const Event&));
    bool handleGwAdded(const Event& event);
    bool handleGwBound(const Event& event);
    bool handleGwConnected(const Event& event);
    bool handleGwRemoved(const Event& event);
    bool handleExitMessage(Bytes bytes);

    std::vector<RouteEntry*> entriesAllowing(const std::string& parentName,
                                             const sockaddr_storage& peer) const;
    bool renameChildName(const RouteEntry& entry, std::string& name);
    bool installKernelRoute(RouteEntry& entry, const std::string& childName);
    void removeKernelRoute(RouteEntry& entry);

    const std::shared_ptr<Storage> storage_;
    NotificationSocket socket_;
    bool isRunning_ = true;
};

// Its argument is the address of an EventThread made with new, which it takes over.
u32 kernel_gw_ev(void* argument);

} // namespace AaSysComKernelGw
