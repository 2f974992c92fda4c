// The EU "kernel_gw_ev": updates the storage after events in the kernel. A new child gateway gets the routes
// of the entries that allow its peer; if there are none, it is deleted. A child that ends loses its routes,
// and the control thread connects again.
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

    // These return true if the event was handled.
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

// argument: an EventThread created with new. The function deletes it.
u32 kernel_gw_ev(void* argument);

} // namespace AaSysComKernelGw
