#pragma once
#include "Threads/Backlog.h"
#include "Threads/SocketSenderThread.h"
#include <map>

namespace AaSysComLink {

// Sends the messages that the link's EU receives.
class ConnectionlessSocketSender : public SocketSenderInterface {
public:
    explicit ConnectionlessSocketSender(std::shared_ptr<SocketInterface> socket) : socket_(std::move(socket))
    {
    }
    void sendMessage() const override;

private:
    void sendOnSocket(const AaMessage& message) const;
    void sendWaiting() const;

    const std::shared_ptr<SocketInterface> socket_;
    mutable std::map<u16, Backlog> full_; // the nodes that did not take the last message
    mutable u64 nextTry_ = UINT64_MAX;    // for waiting messages
};

} // namespace AaSysComLink
