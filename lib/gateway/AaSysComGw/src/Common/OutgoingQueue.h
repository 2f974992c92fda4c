// The messages that wait for the socket of one peer. They stay in the node's pool, so they only wait for a
// short time. A message that is given up gets a drop record. Only one thread uses the queue.
#pragma once
#include "AaClock.h"
#include "AaMessage.h"
#include <deque>
#include <optional>
#include <sys/uio.h>

namespace AaSysComGw::Common {

struct OutgoingMessage {
    AaMessage message;
    std::span<const u8> data; // the part to be sent; not empty
    u64 time = 0;             // when it was queued, by aaNow
};

// Records the drop of a message that was not sent in time, or that did not arrive.
void recordDrop(const void* header);

class OutgoingQueue {
public:
    OutgoingQueue(u32 lifeTimeMs) : lifeTimeMs_(lifeTimeMs) {}

    u32 getLifeTime() const { return lifeTimeMs_; }
    bool noMessagesToSend() const { return messages_.empty(); }
    u32 size() const { return u32(messages_.size()); }
    void addMsg(OutgoingMessage message);

    // Fills the places with the data to be sent next, one for each message. Returns their number.
    size_t gather(std::span<iovec> places) const;
    // Call this after sending this many bytes. gone() gets each message that is now completely sent. A partly
    // sent message no longer expires.
    template <class Gone>
    void consume(size_t bytes, Gone&& gone)
    {
        sentCount_ += bytes;
        while (sentCount_ && sentCount_ >= messages_.front().data.size()) {
            sentCount_ -= messages_.front().data.size();
            gone(messages_.front());
            messages_.pop_front();
        }
        firstIsBegun_ = sentCount_ != 0;
    }
    void consume(size_t bytes)
    {
        consume(bytes, [](const OutgoingMessage&) {});
    }
    size_t sentOfFirst() const { return sentCount_; }
    // For a new connection: the first message is sent again from its beginning.
    void rewind() { sentCount_ = 0; }

    // These two return how many drops should be logged.
    u32 controlTtl(u64 now);
    u32 dropAll();
    void clear(); // without drop records
    std::optional<u64> nextExpiry() const;

private:
    using Iterator = std::deque<OutgoingMessage>::iterator;
    u32 drop(Iterator first, Iterator last);

    const u32 lifeTimeMs_;
    std::deque<OutgoingMessage> messages_;
    size_t sentCount_ = 0; // bytes of the first message
    bool firstIsBegun_ = false;
};

} // namespace AaSysComGw::Common
