#pragma once
#include "SocketReceiverThread.h"
#include <set>

namespace AaSysComLink {

class SocketSenderInterface {
public:
    virtual ~SocketSenderInterface() = default;
    virtual void sendMessage() const = 0; // waits a short time for a message and sends it
};

// The sending EU of a link. It owns the link's CPIDs, to which the router sends messages for other nodes.
class SocketSenderThread : public SocketThreadInterface {
public:
    SocketSenderThread(SocketSenderInterface* sender, std::function<void(i32)> onError, u16 cpid)
        : SocketSenderThread(sender, std::move(onError), std::set<u16>{cpid})
    {
    }
    SocketSenderThread(SocketSenderInterface* sender, std::function<void(i32)> onError,
                       const std::set<u16>& cpids)
        : sender_(sender), onError_(std::move(onError)), cpids_(cpids)
    {
    }

    void stopThread() override;
    void runThread() override;

private:
    std::atomic<bool> running_{true};
    const std::unique_ptr<SocketSenderInterface> sender_;
    const std::function<void(i32)> onError_; // gets the descriptor of a socket that can't be written
    const std::set<u16> cpids_;
};

} // namespace AaSysComLink
