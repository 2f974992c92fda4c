// Packets of lines, several of them compressed into one LZ4 block. A block is sent as an
// AaSysLogPrintLz4DumpInd.
#pragma once
#include "AaSysLogMsg.h"
#include "Device.h"
#include <functional>
#include <optional>

namespace aaSysLog::devices {

struct Lz4Block {
    static constexpr u32 head = offsetof(AaSysLogPrintLz4DumpInd, data), frame = head + 3;

    std::string_view data;
    u32 uncompressedSize;

    static std::optional<Lz4Block> of(std::string_view record); // none if record is too short
    std::string record() const;
};

// Takes the next packet from the front of lines: whole lines until the packet has the recommended size, but
// never more than the maximum size. A line longer than the maximum is cut into pieces.
std::string_view getNextPacket(std::string_view& lines, const SPacketsConfiguration& packets);

// Returns the lines of a block; empty if it is damaged.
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
    u32 compress(size_t bytes, u32 limit); // 0 if the result exceeds limit
    void send(size_t bytes, u32 compressedSize);

    SPacketsConfiguration packets_;
    u32 headerSize_, recommended_;
    Send send_;
    std::string raw_, compressed_;
    u32 count_ = 0; // packets in raw_
};

} // namespace aaSysLog::devices
