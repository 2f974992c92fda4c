// Packets of lines, several of them in one LZ4 block. On the wire a block stands in an
// SAaSysLogPrintLz4DumpInd.
#pragma once
#include "AaSysLogMsg.h"
#include "Device.h"
#include <functional>
#include <optional>

namespace aaSysLog::devices {

struct Lz4Block {
    static constexpr u32 head = offsetof(SAaSysLogPrintLz4DumpInd, data), frame = head + 3;

    std::string_view data;
    u32 uncompressedSize;

    static std::optional<Lz4Block> of(std::string_view record); // nothing when it is shorter than it says
    std::string record() const;
};

// Takes the next packet off a run of lines: whole lines until it has the recommended size, and never more
// than the maximum. A line that is longer than that comes in pieces.
std::string_view getNextPacket(std::string_view& lines, const SPacketsConfiguration& packets);

// The lines of a block; empty when it is damaged.
std::string decompress(const Lz4Block& block);

class Lz4Compressor {
public:
    using Send = std::function<void(const Lz4Block&)>;

    // Blocks leave headerSize bytes of a packet free, unless a single packet does not compress.
    Lz4Compressor(const SPacketsConfiguration& packets, u32 headerSize, Send send);
    u32 recommendedPacketSize() const { return recommended_; }
    u32 getCompressBound() const { return u32(compressed_.size()); }

    void add(std::string_view lines);
    void flush();

private:
    void addPacketAndCompress(std::string_view packet);
    u32 compress(size_t bytes, u32 limit); // 0 when they do not fit
    void send(size_t bytes, u32 compressedSize);

    SPacketsConfiguration packets_;
    u32 headerSize_, recommended_;
    Send send_;
    std::string raw_, compressed_;
    u32 count_ = 0; // packets in raw_
};

} // namespace aaSysLog::devices
