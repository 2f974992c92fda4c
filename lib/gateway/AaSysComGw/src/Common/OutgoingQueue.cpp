/*
 * Holds the messages for one socket in the order they were queued, and gives up those that waited
 * too long. The sender offers data with gather() and reports the bytes that really went out with
 * consume(), which moves sentCount_ and firstIsBegun_ on. controlTtl() and dropAll() both give
 * messages up through drop(), which records each loss.
 */
#include "OutgoingQueue.h"
#include "AaSysComInternal.h"

namespace AaSysComGw::Common {

void recordDrop(const void* header)
{
    constexpr u32 notSentInTime = 14, noMinorCode = 0xFFFF;
    AaSysComMsgDropHistoryAddMsg(header, AASYSCOM_GW_CPID, EAaSysComMsgDropHistoryError_Gateway,
                                 notSentInTime, noMinorCode);
}

void OutgoingQueue::addMsg(OutgoingMessage message)
{
    // The message would otherwise be freed with the thread that received or created it, while it
    // still waits here.
    AaSysComMsgTake(message.message.get());
    messages_.push_back(std::move(message));
}

u32 OutgoingQueue::drop(Iterator first, Iterator last)
{
    if (first == last)
        return 0;
    // The first message decides for the whole batch, and must be asked before erase() frees it.
    const u32 count = aaSysComShouldLogLoss(first->message.get()) ? u32(last - first) : 0;
    std::for_each(first, last, [](const OutgoingMessage& each) { recordDrop(each.message.get()); });
    messages_.erase(first, last);
    return count;
}

size_t OutgoingQueue::gather(std::span<iovec> places) const
{
    const size_t count = std::min(places.size(), messages_.size());
    for (size_t i = 0; i < count; ++i) {
        // Only the first message can be partly sent: with 30 of its 100 bytes gone, its place gets
        // the other 70.
        const std::span<const u8> rest = messages_[i].data.subspan(i ? 0 : sentCount_);
        places[i] = {const_cast<u8*>(rest.data()), rest.size()};
    }
    return count;
}

u32 OutgoingQueue::controlTtl(u64 now)
{
    // A message that has begun is skipped, or the peer would get only a part of it.
    const auto first = messages_.begin() + firstIsBegun_;
    return drop(first, std::find_if(first, messages_.end(), [&](const OutgoingMessage& each) {
                    return each.time + lifeTimeMs_ * aaMillisecond >= now;
                }));
}

u32 OutgoingQueue::dropAll()
{
    sentCount_ = 0;
    firstIsBegun_ = false;
    return drop(messages_.begin(), messages_.end());
}

void OutgoingQueue::clear()
{
    messages_.clear();
    sentCount_ = 0;
    firstIsBegun_ = false;
}

std::optional<u64> OutgoingQueue::nextExpiry() const
{
    const size_t oldest = firstIsBegun_;
    if (oldest >= messages_.size())
        return std::nullopt;
    return messages_[oldest].time + lifeTimeMs_ * aaMillisecond;
}

} // namespace AaSysComGw::Common
