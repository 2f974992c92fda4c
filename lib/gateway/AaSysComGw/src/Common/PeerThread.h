// The base of the TCP and SCTP threads that own connections. It has a timer for each peer.
#pragma once
#include "EventThread.h"
#include "OutgoingQueue.h"

namespace AaSysComGw::Common {

constexpr u64 never = UINT64_MAX;

struct PeerState {
    OutgoingQueue queue;
    u32 events = 0;            // for which the socket is watched
    bool waitsForPool = false; // the socket is not watched meanwhile
    int sendError = 0;         // of the last try
    u64 connectAt = never;
    u64 lookAt = never; // when to check that it still answers
    u64 dueAt = never;  // of its earliest timer
};

template <class Peer, class Order>
class PeerThread : public EventThread<Peer, Order> {
protected:
    virtual void handleTimer(const std::shared_ptr<Peer>& peer) = 0;

    // Call this after every change of a peer.
    void setTimer(const std::shared_ptr<Peer>& peer)
    {
        // For changes without an event: new room in the pool, or in the kernel's memory.
        constexpr u64 retryDelay = 4 * aaMillisecond;
        // Expired messages are removed in batches, after this time. They are not sent meanwhile.
        constexpr u64 expirySlack = 50 * aaMillisecond;
        u64 due = std::min(peer->connectAt, peer->lookAt);
        if (const auto expiry = peer->queue.nextExpiry())
            due = std::min(due, *expiry + expirySlack);
        if (peer->waitsForPool || peer->sendError)
            due = std::min(due, aaNow() + retryDelay);
        if (due < peer->dueAt)
            timers_.emplace(peer->dueAt = due, peer);
    }

    int finishRound() override
    {
        if (timers_.empty())
            return -1;
        const u64 now = aaNow();
        while (!timers_.empty() && timers_.begin()->first <= now) {
            const auto timer = timers_.extract(timers_.begin());
            if (const auto peer = timer.mapped().lock(); peer && peer->dueAt == timer.key()) {
                peer->dueAt = never;
                handleTimer(peer);
            }
        }
        return timers_.empty() ? -1 : int((timers_.begin()->first - now) / aaMillisecond + 1);
    }

private:
    std::multimap<u64, std::weak_ptr<Peer>> timers_;
};

} // namespace AaSysComGw::Common
