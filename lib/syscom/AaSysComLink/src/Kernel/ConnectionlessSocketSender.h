#pragma once
#include "Threads/SocketSenderThread.h"

namespace AaSysComLink {

// Sends what reaches the link's EU.
class ConnectionlessSocketSender : public SocketSenderInterface {
public:
    explicit ConnectionlessSocketSender(std::shared_ptr<SocketInterface> socket) : socket_(std::move(socket))
    {
    }
    void sendMessage() const override;

private:
    void sendOnSocket(const void* message, i32 flags) const;

    const std::shared_ptr<SocketInterface> socket_;
};

} // namespace AaSysComLink
