// Cuts a tool's bytes into messages and sends them into the node. A message that is not yet whole waits
// outside the message pool.
#pragma once
#include "TestPort.h"
#include <array>
#include <vector>

namespace testPort {
class StreamParser {
public:
    // keepSenders: only a message without a sender gets the CPID for one.
    StreamParser(AaFeaturePrint print, std::string name, TAaSysComCpid cpid, bool keepSenders)
        : print_(print), name_(std::move(name)), cpid_(cpid), keepSenders_(keepSenders)
    {
    }

    // False at a header that is none: the rest is dropped, and the next bytes are taken for a header.
    bool receive(std::span<const u8> bytes);
    void reset() { collected_.clear(); }

private:
    bool isValid(const u8* header) const;
    void handOn(std::span<const u8> message);
    void tellOutOfSync() const;

    const AaFeaturePrint print_;
    const std::string name_;
    const TAaSysComCpid cpid_;
    const bool keepSenders_;
    bool poolStaysShort_ = false;
    std::vector<u8> collected_;
    std::array<std::array<u8, aaSysComHeaderSize>, 10> lastHeaders_{}; // a ring
    size_t newest_ = 0;
};
} // namespace testPort
