// What is read from an SCTP socket: records, perhaps in pieces, and notifications.
#pragma once
#include "AaSysComGwUtils.h"
#include <netinet/sctp.h>
#include <optional>
#include <span>
#include <vector>

namespace AaSysComGw::Sctp {

// A record that comes in pieces. It lies on the heap, never in the pool, and of one that is too long for any
// message only so much is kept that it still is.
class PartialMsg {
public:
    static constexpr size_t maxBufferSize = 65536;

    bool isPending() const { return received_ != 0; }
    size_t received() const { return received_; }
    std::span<const u8> kept() const { return buffer_; }
    bool isDirty() const { return received_ > buffer_.size(); }
    bool concatPartialMsgs(std::span<const u8> piece); // false: it is dirty

private:
    std::vector<u8> buffer_;
    size_t received_ = 0;
};

// For a route that keeps the header; received counts also what was not kept. False: printed and recorded.
bool hasSoundHeader(std::span<const u8> kept, size_t received, int sd, const sockaddr_storage& peer);
// The drop record of bytes that are no message.
void recordDrop(std::span<const u8> kept);

struct AssocChange {
    u16 state, error;
    sctp_assoc_t assocId;
};
// Nothing, and printed, for any other notification.
std::optional<AssocChange> asAssocChange(std::span<const u8> notification, int sd,
                                         const sockaddr_storage& peer);
// What a peer that aborted gave as its reason, ready to be appended to a print.
std::string getCommLostAdditionalInfo(std::span<const u8> assocChange);

} // namespace AaSysComGw::Sctp
