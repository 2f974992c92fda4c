// Messages that wait for one peer, while the link's EU serves the other peers. A peer that has accepted no
// message for a second may hang. Until it accepts one, each message gets only one try.
#pragma once
#include "AaClock.h"
#include "AaMessage.h"
#include "Sockets/SocketExceptions.h"
#include <cerrno>
#include <list>

namespace AaSysComLink {

class Backlog {
public:
    // Sends the message, or keeps it if the peer is full. trySend(message) throws SocketSendException, which
    // is passed on for other errors, and when the peer has been full for a second.
    template <class TrySend>
    void send(AaMessage& message, TrySend&& trySend)
    {
        if (!waiting_.empty() || !isTaken(message, trySend))
            waiting_.push_back(std::move(message));
    }

    // Returns false if messages still wait. giveUp(message, exception) gets messages that cannot be sent.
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

    // The peer has accepted a message that another thread sent.
    void trust()
    {
        if (waiting_.empty())
            fullSince_ = 0;
    }
    u64 fullSince() const { return fullSince_; } // 0: the peer accepted the last message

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
