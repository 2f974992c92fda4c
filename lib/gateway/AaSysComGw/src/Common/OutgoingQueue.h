// The messages that wait for one peer's socket, in their own buffers. They live in the node's pool, so they
// wait for a short time only; whatever is given up leaves a drop record. It belongs to one thread.
#pragma once
#include "AaClock.h"
#include "AaMessage.h"
#include <deque>
#include <optional>
#include <sys/uio.h>

namespace AaSysComGw::Common {

struct OutgoingMessage {
    AaMessage message;
    std::span<const u8> data; // what travels of it; not empty
    u64 time = 0;             // when it was queued, by aaNow
};

// The drop record of a message that was not sent in time, or in vain.
void recordDrop(const void* header);

class OutgoingQueue {
public:
    OutgoingQueue(u32 lifeTimeMs) : lifeTimeMs_(lifeTimeMs) {}

    u32 getLifeTime() const { return lifeTimeMs_; }
    bool noMessagesToSend() const { return messages_.empty(); }
    u32 size() const { return u32(messages_.size()); }
    void addMsg(OutgoingMessage message);

    // Points the places at what is to be sent next, one for each message; the result is how many.
    size_t gather(std::span<iovec> places) const;
    // So many bytes have gone; gone gets each message that is complete with them. A message of which a part
    // has gone no longer ages.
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
    // For a new connection: that message is sent again from its beginning.
    void rewind() { sentCount_ = 0; }

    // These two answer how many drops are to be told.
    u32 controlTtl(u64 now);
    u32 dropAll();
    void clear(); // without drop records
    std::optional<u64> nextExpiry() const;

private:
    using Iterator = std::deque<OutgoingMessage>::iterator;
    u32 drop(Iterator first, Iterator last);

    const u32 lifeTimeMs_;
    std::deque<OutgoingMessage> messages_;
    size_t sentCount_ = 0; // of the first
    bool firstIsBegun_ = false;
};

} // namespace AaSysComGw::Common
