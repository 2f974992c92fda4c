#include "SocketReceiverThread.h"
#include "AaSysTime.h"
#include "Sockets/SocketExceptions.h"

namespace AaSysComLink {

namespace {
constexpr i32 pollTimeoutMs = 100, retryMs = 1;
constexpr u32 errorPauseMs = 100; // a socket with a lasting error must not keep a real-time EU busy
} // namespace

SocketReceiverThread::SocketReceiverThread(const SocketReceivers& receivers, std::function<void(i32)> onError)
    : onError_(std::move(onError)), receivers_(receivers)
{
}

void SocketReceiverThread::addReceiver(i32 handle, std::shared_ptr<SocketReceiverInterface> receiver)
{
    std::lock_guard held(lock_);
    receivers_[handle] = std::move(receiver);
    isChanged_ = true;
}

void SocketReceiverThread::adoptReceivers()
{
    std::lock_guard held(lock_);
    isChanged_ = false;
    served_.clear();
    pollSet_.clear();
    for (const auto& [handle, receiver] : receivers_) {
        served_.push_back(receiver);
        pollSet_.push_back({handle, POLLIN, 0});
    }
}

void SocketReceiverThread::receive(SocketReceiverInterface& receiver)
{
    i32 failed = -1;
    try {
        receiver.receiveMessage();
        return;
    } catch (const SocketReceiveException& e) {
        failed = e.handle;
    }
    if (running_)
        onError_(failed);
    AaSysTimeSleep(errorPauseMs, EAaSysTimeScale_Milliseconds);
}

void SocketReceiverThread::poll()
{
    i32 timeoutMs = pollTimeoutMs;
    for (size_t i = 0; i < pollSet_.size(); ++i) {
        const bool mayReceive = served_[i]->mayReceive();
        pollSet_[i].events = mayReceive ? POLLIN : 0;
        timeoutMs = mayReceive ? timeoutMs : retryMs;
    }
    i32 ready = ::poll(pollSet_.data(), pollSet_.size(), timeoutMs);
    for (size_t i = 0; i < pollSet_.size() && ready > 0; ++i)
        if (pollSet_[i].revents & (POLLIN | POLLERR | POLLHUP | POLLNVAL)) {
            --ready;
            receive(*served_[i]);
        }
}

void SocketReceiverThread::runThread()
{
    while (running_) {
        if (isChanged_)
            adoptReceivers();
        if (served_.size() == 1 && served_.front()->mayReceive())
            receive(*served_.front());
        else
            poll();
    }
    for (const auto& receiver : served_)
        receiver->flushCache();
}

} // namespace AaSysComLink
