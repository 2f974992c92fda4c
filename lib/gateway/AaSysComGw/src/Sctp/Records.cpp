#include "Records.h"
#include "AaSysComInternal.h"
#include "AaWire.h"
#include "Print.h"

namespace AaSysComGw::Sctp {

bool PartialMsg::concatPartialMsgs(std::span<const u8> piece)
{
    const auto fitting = piece.first(std::min(piece.size(), maxBufferSize - buffer_.size()));
    buffer_.insert(buffer_.end(), fitting.begin(), fitting.end());
    received_ += piece.size();
    return !isDirty();
}

bool hasSoundHeader(std::span<const u8> kept, size_t received, int sd, const sockaddr_storage& peer)
{
    constexpr u32 least = aaSysComHeaderSize, most = aaSysComHeaderSize + aaSysComMaxPayload;
    const u32 size = u32(std::min<size_t>(received, UINT32_MAX));
    const u32 announced = size < least ? 0 : aaMsg::length(kept.data());
    if (size < least)
        print.in(__func__, &peer).wrn("Header truncated, sd=%d droppedBytes=%u!", sd, size);
    else if (announced < least || announced > most)
        print.in(__func__, &peer)
            .wrn("Malformed syscom header (invalid msg size), sd=%d msgSizeBytes=%u (min=%u max=%u) "
                 "droppedBytes=%u.",
                 sd, announced, least, most, size);
    else if (size > announced)
        print.in(__func__, &peer)
            .wrn("Malformed syscom header (size does not match received bytes), sd=%d droppedBytes=%u "
                 "(receivedBytes=%u extraBytes=%u).",
                 sd, size, announced, size - announced);
    else
        return true; // the router refuses a message that is shorter than its header says
    recordDrop(kept);
    return false;
}

void recordDrop(std::span<const u8> kept)
{
    constexpr u32 routingFailed = 15;
    alignas(u32) u8 header[aaSysComHeaderSize] = {};
    std::ranges::copy(kept.first(std::min(kept.size(), sizeof header)), header);
    aaMsg::setMef(header, AaSysComMef_Normal); // no payload follows
    AaSysComMsgDropHistoryAddMsg(header, AASYSCOM_GW_CPID, EAaSysComMsgDropHistoryError_Gateway,
                                 routingFailed, EAaSysComGwStatus_InvalidMessageSize);
}

std::optional<AssocChange> asAssocChange(std::span<const u8> notification, int sd,
                                         const sockaddr_storage& peer)
{
    constexpr int headerSize = sizeof sctp_notification::sn_header, changeSize = sizeof(sctp_assoc_change);
    const int length = int(notification.size());
    if (length < headerSize)
        print.in(__func__, &peer)
            .err("Not enough data received, sd=%d length=%d sn_header_size=%d!", sd, length, headerSize);
    else if (const u16 type = aaLoad<u16>(notification.data()); type != SCTP_ASSOC_CHANGE)
        print.in(__func__, &peer).wrn("Unhandled notification %d received, sd=%d", type, sd);
    else if (length < changeSize)
        print.in(__func__, &peer)
            .wrn("Not enough data received, sd=%d length=%d sn_assoc_change_size=%d!", sd, length,
                 changeSize);
    else {
        const auto change = aaLoad<sctp_assoc_change>(notification.data());
        return AssocChange{change.sac_state, change.sac_error, change.sac_assoc_id};
    }
    return std::nullopt;
}

std::string getCommLostAdditionalInfo(std::span<const u8> assocChange)
{
    constexpr u16 userInitiatedAbort = 12, protocolViolation = 13; // RFC 4960
    constexpr size_t causeHeaderSize = 4, longestText = 124;
    const auto cause = assocChange.subspan(sizeof(sctp_assoc_change));
    if (cause.size() <= causeHeaderSize)
        return {};
    // sac_error has the same code, but its byte order depends on the kernel.
    const u16 code = aaLoadBig<u16>(cause.data()), length = aaLoadBig<u16>(cause.data() + sizeof code);
    if ((code != userInitiatedAbort && code != protocolViolation) || length <= causeHeaderSize)
        return {};
    std::string info = ", additional info: ";
    const size_t textSize = std::min(std::min<size_t>(length, cause.size()) - causeHeaderSize, longestText);
    for (const u8 letter : cause.subspan(causeHeaderSize, textSize)) {
        if (!letter)
            break;
        info += letter >= ' ' && letter <= '~' ? char(letter) : '?';
    }
    return info;
}

} // namespace AaSysComGw::Sctp
