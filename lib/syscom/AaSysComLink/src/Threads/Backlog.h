// Messages that wait for one peer at a link's EU, which serves the others meanwhile. A peer that has taken none
// for a second may hang: until it takes one, each message gets one try.
#pragma once
#include "AaClock.h"
#include "AaMessage.h"
#include "Sockets/SocketExceptions.h"
#include <cerrno>
#include <list>

namespace AaSysComLink {

class Backlog {
public:
    // trySend(message) throws a SocketSendException. What does not wait for room is thrown on.
    template <class TrySend>
    void send(AaMessage& message, TrySend&& trySend)
    {
        if (!waiting_.empty() || !isTaken(message, trySend))
            waiting_.push_back(std::move(message));
    }

    // False while some have to wait on. giveUp(message, exception) gets those that can't be sent.
    template <class TrySend, class GiveUp>
    bool sendWaiting(TrySend&& trySend, GiveUp&& giveUp)
    {
        for (; !waiting_.empty(); waiting_.pop_front()) {
            try {
                if (!isTaken(waiting_.front(), trySend))
                    return false;
            } catch (const SocketSendException& e) {
                giveUp(waiting_.front(), e);
            }
        }
        return true;
    }

    u64 fullSince() const { return fullSince_; } // 0: the peer took the last message

private:
    template <class TrySend>
    bool isTaken(const AaMessage& message, TrySend&& trySend)
    {
        try {
            trySend(message);
            fullSince_ = 0;
            return true;
        } catch (const SocketSendException& e) {
            if (e.error != EAGAIN && e.error != ENOBUFS)
                throw;
            const u64 now = aaNow();
            if (fullSince_ == 0)
                fullSince_ = now;
            if (now >= fullSince_ + aaSecond)
                throw;
            return false;
        }
    }

    std::list<AaMessage> waiting_;
    u64 fullSince_ = 0;
};

} // namespace AaSysComLink
