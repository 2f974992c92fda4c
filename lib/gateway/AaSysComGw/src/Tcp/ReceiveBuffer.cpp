#include "ReceiveBuffer.h"
#include "Print.h"
#include "Transport/Transport.h"

namespace AaSysComGw::Tcp {

std::span<u8> ReceiveBuffer::space()
{
    if (!bytes_)
        bytes_ = std::make_unique_for_overwrite<u8[]>(capacity);
    if (begin_) {
        std::memmove(bytes_.get(), bytes_.get() + begin_, end_ - begin_);
        end_ -= std::exchange(begin_, 0);
    }
    return {bytes_.get() + end_, capacity - end_};
}

std::optional<std::span<const u8>> ReceiveBuffer::peek(int sd) const
{
    const std::span<const u8> buffered(bytes_.get() + begin_, end_ - begin_), incomplete;
    if (framing_.msgSizePos == AASYSCOM_GW_TCP_TRANSPARENT)
        return buffered.first(std::min<size_t>(buffered.size(), Receiver::longestPiece));
    if (buffered.size() < std::min<u64>(fieldEnd(), capacity))
        return incomplete;
    const size_t size =
        fieldEnd() > capacity ? fieldEnd() : resolveNextMessageSize(&buffered[framing_.msgSizePos]);
    if (!isMsgSizeCorrect(size, sd))
        return std::nullopt;
    if (size <= buffered.size())
        return buffered.first(size);
    tcpPrint.in(__func__).dbg("no data for whole msg %zu/%zu, sd=%d", buffered.size(), size, sd);
    return incomplete;
}

size_t ReceiveBuffer::resolveNextMessageSize(const u8* field) const
{
    const bool isBigEndian = framing_.msgSizeFormat == AaSysComCommon::msgSizeBigEndian;
    size_t size = 0;
    for (u32 i = 0; i < framing_.msgSizeLen; ++i)
        size = size << 8 | field[isBigEndian ? i : framing_.msgSizeLen - 1 - i];
    return size;
}

bool ReceiveBuffer::isMsgSizeCorrect(size_t size, int sd) const
{
    if (size > capacity)
        tcpPrint.in(__func__).wrn("Receive buffer too small %zu for message size %zu, sd=%d", capacity, size,
                                  sd);
    else if (size < fieldEnd())
        tcpPrint.in(__func__).wrn("Invalid size %zu in received packet for socket sd=%d (%d %d %d)", size, sd,
                                  int(framing_.msgSizePos), int(framing_.msgSizeLen),
                                  int(framing_.msgSizeFormat));
    else
        return true;
    return false;
}

} // namespace AaSysComGw::Tcp
