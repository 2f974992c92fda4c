#include "OutgoingQueue.h"
#include "AaSysComGw.h"

namespace AaSysComGw::Common {

namespace {

template <class Iterator>
u32 drop(std::deque<OutgoingMessage>& messages, Iterator first, Iterator last)
{
    constexpr u32 outdated = 14, noMinorCode = 0xFFFF;
    const u32 count = u32(last - first);
    for (const OutgoingMessage& each : std::ranges::subrange(first, last))
        AaSysComMsgDropHistoryAddMsg(each.message.get(), AASYSCOM_GW_CPID,
                                     EAaSysComMsgDropHistoryError_Gateway, outdated, noMinorCode);
    messages.erase(first, last);
    return count;
}

} // namespace

size_t OutgoingQueue::gather(std::span<iovec> places) const
{
    const size_t count = std::min(places.size(), messages_.size());
    for (size_t i = 0; i < count; ++i) {
        const std::span<const u8> rest = messages_[i].data.subspan(i ? 0 : sentCount_);
        places[i] = {const_cast<u8*>(rest.data()), rest.size()};
    }
    return count;
}

void OutgoingQueue::consume(size_t bytes)
{
    for (sentCount_ += bytes; sentCount_ && sentCount_ >= messages_.front().data.size();
         messages_.pop_front())
        sentCount_ -= messages_.front().data.size();
    firstIsBegun_ = sentCount_ != 0;
}

u32 OutgoingQueue::controlTtl(u64 now)
{
    const auto first = messages_.begin() + firstIsBegun_;
    return drop(messages_, first, std::find_if(first, messages_.end(), [&](const OutgoingMessage& each) {
                    return each.time + lifeTimeMs_ * aaMillisecond >= now;
                }));
}

u32 OutgoingQueue::dropAll()
{
    sentCount_ = 0;
    firstIsBegun_ = false;
    return drop(messages_, messages_.begin(), messages_.end());
}

std::optional<u64> OutgoingQueue::nextExpiry() const
{
    const size_t oldest = firstIsBegun_;
    if (oldest >= messages_.size())
        return std::nullopt;
    return messages_[oldest].time + lifeTimeMs_ * aaMillisecond;
}

} // namespace AaSysComGw::Common
