#include "Carrier.h"
#include "PexoState.h"
#include "SysComNet.h"
#include <cerrno>
#include <csignal>
#include <sys/epoll.h>
#include <sys/eventfd.h>

namespace pexo {

// After a failure, the next call goes on with the descriptors that are already open.
int Carrier::start()
{
    if (isRunning_)
        return 0;
    if ((epoll_ < 0 && (epoll_ = epoll_create1(EPOLL_CLOEXEC)) < 0) ||
        (waker_ < 0 && (waker_ = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) < 0) ||
        (sender_ < 0 && (sender_ = SysComNetSocket(SOCK_DGRAM | SOCK_CLOEXEC)) < 0))
        return -errno;
    if (outbox_ < 0 && (outbox_ = openOutbox()) < 0)
        return outbox_;
    for (const auto& [socket, id] : {std::pair{outbox_, outboxId}, {waker_, wakerId}})
        if (!changeWatch(EPOLL_CTL_ADD, socket, EPOLLIN, id) && errno != EEXIST)
            return -errno;

    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    pthread_t thread;
    const auto entry = [](void* self) -> void* { return static_cast<Carrier*>(self)->run(), nullptr; };
    const int error = pthread_create(&thread, nullptr, entry, this);
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    if (error)
        return -error;
    pthread_setname_np(thread, "syscom_gw");
    pthread_detach(thread);
    isRunning_ = true;
    return 0;
}

bool Carrier::changeWatch(int operation, int socket, u32 events, u64 id) const
{
    epoll_event event{events, {.u64 = id}};
    return epoll_ctl(epoll_, operation, socket, &event) == 0;
}

void Carrier::wake()
{
    if (isRunning_)
        eventfd_write(waker_, 1);
}

void Carrier::run()
{
    constexpr int soonMs = 1, laterMs = 100, lookMs = 1000, never = -1;
    for (int timeout = never;;) {
        epoll_event ready[turns];
        const int count = std::max(epoll_wait(epoll_, ready, turns, timeout), 0);
        const std::lock_guard held(lock);
        for (const epoll_event& event : std::span(ready, size_t(count)))
            call(event.data.u64, event.events);
        for (const u64 id : std::exchange(again_, {}))
            call(id, 0);
        sendEvents();
        hasNews_ |= count > 0;
        hasOpenAnswers_ |= count > 0;
        const u64 now = monotonicNs();
        if (hasOpenAnswers_ && now >= nextLookNs_) {
            hasOpenAnswers_ = isAnyAnswerAwaited();
            nextLookNs_ = now + lookMs * 1'000'000ull;
        }
        if (hasNews_ && now >= nextTablesNs_) {
            publishTables();
            hasNews_ = false;
            nextTablesNs_ = now + laterMs * 1'000'000ull;
        }
        timeout = !again_.empty() || !events_.empty() ? soonMs
                  : hasNews_                          ? laterMs
                  : hasOpenAnswers_                   ? lookMs
                                                      : never;
    }
}

void Carrier::call(u64 id, u32 events)
{
    if (eventfd_t ignored; id == wakerId)
        eventfd_read(waker_, &ignored);
    else if (id == outboxId)
        carryOut();
    else if (const auto found = gateways_.find(id); found != gateways_.end())
        std::shared_ptr(found->second)->onReady(events);
}

void Carrier::carryOut()
{
    constexpr size_t receiverAt = 4;
    for (int turn = 0; turn < turns; ++turn) {
        const ssize_t size = recv(outbox_, scratch_.data(), scratch_.size(), MSG_DONTWAIT);
        if (size < ssize_t(headerSize))
            return;
        auto route = routes_.end();
        for (int bits = 16; bits >= 0 && route == routes_.end(); --bits)
            route = routes_.find({bigEndian(&scratch_[receiverAt]), u8(bits)});
        if (route == routes_.end())
            continue;
        const std::shared_ptr<Gateway> keep = gateways_[route->second->id];
        route->second->send(Bytes(scratch_).first(size_t(size)));
    }
}

bool Carrier::isAnyAnswerAwaited()
{
    bool result = false;
    for (auto next = gateways_.begin(); next != gateways_.end();) {
        const std::shared_ptr<Gateway> gateway = (next++)->second; // awaitsAnswer() may remove it
        result |= gateway->awaitsAnswer();
    }
    return result;
}

void Carrier::sendEvents()
{
    const SSysComNetAddress reader{SYSCOMNET_FAMILY, 0, SYSCOMNET_EVENTS};
    for (; !events_.empty(); events_.pop_front())
        if (SysComNetSendTo(sender_, events_.front().data(), events_.front().size(), MSG_DONTWAIT,
                            reinterpret_cast<const sockaddr*>(&reader), sizeof reader) < 0 &&
            errno == ENOBUFS)
            return;
}

void Carrier::publishTables()
{
    std::string gateways, routes;
    for (const auto& [name, gateway] : byName_)
        gateways += gateway->describe() + '\n';
    for (const auto& [prefix, child] : routes_) {
        char text[16];
        snprintf(text, sizeof text, "%04x/%u ", prefix.first, prefix.bits);
        routes += text + child->name + '\n';
    }
    publishTable(gatewayTable, gateways);
    publishTable(routeTable, routes);
}

} // namespace pexo
