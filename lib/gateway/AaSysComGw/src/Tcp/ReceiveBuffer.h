// Cuts a connection's bytes into messages. The length field lies msgSizePos bytes into a message and counts
// all of it; a transparent stream has none and is passed on as it comes.
#pragma once
#include "TcpUtils.h"
#include <memory>

namespace AaSysComGw::Tcp {

class ReceiveBuffer {
public:
    static constexpr size_t capacity = 131072;

    explicit ReceiveBuffer(const AaSysComGwRegTcpParameters& framing) : framing_(framing) {}

    // Where the next bytes go. Not empty once peek has no message.
    std::span<u8> space();
    void commit(size_t received) { end_ += received; }
    size_t size() const { return end_ - begin_; }

    // The next message; empty while a part of it is missing. Nothing: its length is impossible, and no later
    // message can be found. sd is for the warning.
    std::optional<std::span<const u8>> peek(int sd) const;
    void removeProceddedData(size_t count) { begin_ += count; }
    void clear() { begin_ = end_ = 0; }

private:
    size_t resolveNextMessageSize(const u8* field) const;
    bool isMsgSizeCorrect(size_t size, int sd) const;
    u64 fieldEnd() const { return u64(framing_.msgSizePos) + framing_.msgSizeLen; }

    const AaSysComGwRegTcpParameters framing_;
    std::unique_ptr<u8[]> bytes_; // from the first reception on
    size_t begin_ = 0, end_ = 0;
};

} // namespace AaSysComGw::Tcp
