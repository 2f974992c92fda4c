// The EU "syscom_tcp": it accepts connections, refuses those that no route allows and assigns the others to
// the executors. Only this EU closes listening sockets.
#pragma once
#include "ExecutorThread.h"
#include "Listener.h"

namespace AaSysComGw::Tcp {

class ControlThread final : public Common::SocketThread<Listener> {
public:
    static constexpr const char* name = "syscom_tcp";

    // For the gateway EU, which also creates this object. So this EU owns the addresses that notifications
    // come from, and destroys messages to them.
    bool startExecutorThreads(Receiver& receiver); // true: at least one runs
    bool stopExecutorThreads();

    // For any thread.
    ExecutorThread& getNextExecutor() { return *executors_[++turn_ % executors_.size()]; }
    Subscribers subscribers;

private:
    void obey(Common::SocketOrder<Listener>& order) override;
    void handleSocketEvent(u32 events, const std::shared_ptr<Listener>& listener) override;
    int finishRound() override;
    void handleNewConnection(const std::shared_ptr<Listener>& listener, AaDescriptor socket,
                             const sockaddr_storage& remote);

    std::vector<std::unique_ptr<ExecutorThread>> executors_;
    std::atomic<u32> turn_{0};
    std::set<int> resting_; // listening sockets whose accept failed
    u64 restEndsAt_ = 0;
};

} // namespace AaSysComGw::Tcp
