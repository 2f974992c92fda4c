// Splits a tool's bytes into messages and sends them into the node. An incomplete message is kept outside the
// message pool.
#pragma once
#include "TestPort.h"
#include <array>
#include <vector>

namespace testPort {
class StreamParser {
public:
    // With keepSenders, only messages without a sender get the CPID as sender.
    StreamParser(AaFeaturePrint print, std::string name, TAaSysComCpid cpid, bool keepSenders)
        : print_(print), name_(std::move(name)), cpid_(cpid), keepSenders_(keepSenders)
    {
    }

    // Returns false after an invalid header. The rest is dropped, and the next bytes are read as a header.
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
    std::array<std::array<u8, aaSysComHeaderSize>, 10> lastHeaders_{}; // a ring buffer
    size_t newest_ = 0;
};
} // namespace testPort
