// Divides the received bytes of a connection into messages. The length field is at offset msgSizePos of a
// message and contains its whole size. Data of a transparent stream is passed on as received.
#pragma once
#include "TcpUtils.h"
#include <memory>

namespace AaSysComGw::Tcp {

class ReceiveBuffer {
public:
    static constexpr size_t capacity = 131072;

    explicit ReceiveBuffer(const AaSysComGwRegTcpParameters& framing) : framing_(framing) {}

    // The space for the next bytes. It is not empty if peek() has no message.
    std::span<u8> space();
    void commit(size_t received) { end_ += received; }
    size_t size() const { return end_ - begin_; }

    // Returns the next message, or an empty one while a part of it is missing. Returns nothing if its length
    // is invalid, so that no later message can be found. sd is for the warning.
    std::optional<std::span<const u8>> peek(int sd) const;
    void removeProceddedData(size_t count) { begin_ += count; }
    void clear() { begin_ = end_ = 0; }

private:
    size_t resolveNextMessageSize(const u8* field) const;
    bool isMsgSizeCorrect(size_t size, int sd) const;
    u64 fieldEnd() const { return u64(framing_.msgSizePos) + framing_.msgSizeLen; }

    const AaSysComGwRegTcpParameters framing_;
    std::unique_ptr<u8[]> bytes_; // allocated for the first data
    size_t begin_ = 0, end_ = 0;
};

} // namespace AaSysComGw::Tcp
