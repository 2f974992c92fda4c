// The data from an SCTP socket: records, which may come in pieces, and notifications.
#pragma once
#include "AaSysComGwUtils.h"
#include <netinet/sctp.h>
#include <optional>
#include <span>
#include <vector>

namespace AaSysComGw::Sctp {

// A record that comes in pieces. It is on the heap, never in the pool. If it is too long for any message,
// only its beginning is kept.
class PartialMsg {
public:
    static constexpr size_t maxBufferSize = 65536;

    bool isPending() const { return received_ != 0; }
    size_t received() const { return received_; }
    std::span<const u8> kept() const { return buffer_; }
    bool isDirty() const { return received_ > buffer_.size(); }
    bool concatPartialMsgs(std::span<const u8> piece); // false: it is too long (dirty)

private:
    std::vector<u8> buffer_;
    size_t received_ = 0;
};

// Checks a record's header, for routes that retain it. received: the whole record's size. Logs failures.
bool hasSoundHeader(std::span<const u8> kept, size_t received, int sd, const sockaddr_storage& peer);
// Records the drop of bytes that are no valid message.
void recordDrop(std::span<const u8> kept);

struct AssocChange {
    u16 state, error;
    sctp_assoc_t assocId;
};
// Returns the notification if an association has changed. Prints any other notification and returns nothing.
std::optional<AssocChange> asAssocChange(std::span<const u8> notification, int sd,
                                         const sockaddr_storage& peer);
// The reason that a peer gave for its abort, as the last part of a print.
std::string getCommLostAdditionalInfo(std::span<const u8> assocChange);

} // namespace AaSysComGw::Sctp
