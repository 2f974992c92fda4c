#pragma once
#include "SocketReceiver.h"
#include <functional>
#include <map>
#include <mutex>
#include <poll.h>
#include <vector>

namespace AaSysComLink {

class SocketThreadInterface {
public:
    virtual ~SocketThreadInterface() = default;
    virtual void stopThread() = 0;
    virtual void runThread() = 0;
};

using SocketReceivers = std::map<i32, std::shared_ptr<SocketReceiverInterface>>; // by descriptor

class SocketReceiverThreadInterface : public SocketThreadInterface {
public:
    virtual void addReceiver(i32 handle, std::shared_ptr<SocketReceiverInterface> receiver) = 0;
};

// The receiving EU of a link. A single socket is read directly, several are polled.
class SocketReceiverThread : public SocketReceiverThreadInterface {
public:
    SocketReceiverThread(const SocketReceivers& receivers, std::function<void(i32)> onError);

    void addReceiver(i32 handle, std::shared_ptr<SocketReceiverInterface> receiver) override;
    void stopThread() override { running_ = false; } // takes effect after the current receive or poll
    void runThread() override;

private:
    void adoptReceivers();
    void poll();
    void receive(SocketReceiverInterface& receiver);

    std::atomic<bool> running_{true};
    std::atomic<bool> isChanged_{true};
    const std::function<void(i32)> onError_; // gets the descriptor of a socket that can't be read

    std::mutex lock_; // protects receivers_
    SocketReceivers receivers_;

    // Only used by the EU.
    std::vector<std::shared_ptr<SocketReceiverInterface>> served_;
    std::vector<pollfd> pollSet_; // in the same order
};

} // namespace AaSysComLink
