// Copies one direction of a server's stream for a dump, and blanks out messages that carry a password.
#pragma once
#include "AaSecretMessages.h"
#include "AaSysComMsg.h"
#include <algorithm>
#include <span>
#include <vector>

namespace testPort {
class ShownBytes {
public:
    // Pass all bytes of the stream; they may be cut anywhere. The result is valid until the next call.
    std::span<const u8> next(std::span<const u8> bytes)
    {
        shown_.assign(bytes.begin(), bytes.end());
        for (size_t at = 0; at < shown_.size();) {
            if (!payloadLeft_) {
                header_[headerSize_++] = shown_[at++];
                if (headerSize_ == sizeof header_) {
                    headerSize_ = 0;
                    payloadLeft_ = std::max<size_t>(aaMsg::length(header_), sizeof header_) - sizeof header_;
                }
                continue;
            }
            const size_t size = std::min(payloadLeft_, shown_.size() - at);
            if (aaIsSecretMessage(aaMsg::id(header_)))
                std::fill_n(shown_.begin() + i64(at), size, u8(0));
            payloadLeft_ -= size;
            at += size;
        }
        return shown_;
    }

private:
    std::vector<u8> shown_;
    u8 header_[aaSysComHeaderSize];
    size_t headerSize_ = 0, payloadLeft_ = 0;
};
} // namespace testPort
