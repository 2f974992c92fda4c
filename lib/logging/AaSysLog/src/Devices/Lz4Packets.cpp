#include "Lz4Packets.h"
#include "AaWire.h"
#include "SelfPrint.h"
#include <lz4.h>

namespace aaSysLog::devices {

std::optional<Lz4Block> Lz4Block::of(std::string_view record)
{
    if (record.size() < frame)
        return std::nullopt;
    const u32 size = aaLoadBig<u32>(record.data() + offsetof(AaSysLogPrintLz4DumpInd, compressedSize));
    if (!aaFits(record.size(), frame, 1, size))
        return std::nullopt;
    return Lz4Block{record.substr(head, size), aaLoadBig<u32>(record.data())};
}

std::string Lz4Block::record() const
{
    std::string bytes(frame + data.size(), '\0');
    aaStoreBig(bytes.data(), uncompressedSize);
    aaStoreBig(&bytes[offsetof(AaSysLogPrintLz4DumpInd, compressedSize)], u32(data.size()));
    data.copy(&bytes[head], data.size());
    return bytes;
}

std::string_view getNextPacket(std::string_view& lines, const SPacketsConfiguration& packets)
{
    size_t size = 0;
    while (size < lines.size() && size < std::max(packets.recommendedPacketSize, 1u)) {
        const size_t end = std::min(lines.find('\0', size), lines.size() - 1) + 1;
        if (end > packets.maxPacketSize && size != 0)
            break;
        size = std::min<size_t>(end, packets.maxPacketSize);
    }
    const std::string_view packet = lines.substr(0, size);
    lines.remove_prefix(size);
    return packet;
}

std::string decompress(const Lz4Block& block)
{
    constexpr u64 bestRatio = 255, largest = 1 << 20;
    std::string lines(std::min({u64(block.uncompressedSize), bestRatio * block.data.size(), largest}), '\0');
    const int size =
        LZ4_decompress_safe(block.data.data(), lines.data(), int(block.data.size()), int(lines.size()));
    if (size <= 0)
        selfPrint(Err, "%s: Can not decompress Package", "putCompressedPacket");
    lines.resize(size_t(std::max(size, 0)));
    return lines;
}

Lz4Compressor::Lz4Compressor(const SPacketsConfiguration& packets, u32 headerSize, Send send)
    : packets_(packets), headerSize_(headerSize), send_(std::move(send)),
      compressed_(LZ4_COMPRESSBOUND(packets.maxPacketSize), '\0')
{
    auto lessHeader = [=](u32 size) { return size - std::min(size, headerSize); };
    recommended_ = lessHeader(packets.recommendedPacketSize);
    if (LZ4_COMPRESSBOUND(recommended_) > packets.maxPacketSize) {
        const u32 smaller = 2 * packets.maxPacketSize - getCompressBound();
        selfPrint(Wrn, "%s: too big recommendedPacketSize=%u, new recommendedPacketSize=%u", __func__,
                  recommended_, smaller);
        recommended_ = smaller;
    }
    recommended_ = lessHeader(recommended_);
}

// Packets from other nodes may be larger than a block, and must not stop this node's output.
void Lz4Compressor::add(std::string_view lines)
{
    while (lines.size() > packets_.maxPacketSize)
        addPacketAndCompress(getNextPacket(lines, packets_));
    if (!lines.empty())
        addPacketAndCompress(lines);
}

void Lz4Compressor::addPacketAndCompress(std::string_view packet)
{
    const size_t before = raw_.size();
    raw_ += packet;
    const bool mayWait = ++count_ < packets_.maxPacketsCount;
    if (mayWait && raw_.size() < recommended_)
        return;
    if (const u32 size = compress(raw_.size(), packets_.maxPacketSize - headerSize_)) {
        if (!mayWait || size >= recommended_)
            send(raw_.size(), size);
    } else if (before != 0) { // the new packet begins the next block
        send(before, compress(before, getCompressBound()));
    }
}

void Lz4Compressor::flush()
{
    if (!raw_.empty())
        send(raw_.size(), compress(raw_.size(), getCompressBound()));
}

u32 Lz4Compressor::compress(size_t bytes, u32 limit)
{
    return u32(LZ4_compress_default(raw_.data(), compressed_.data(), int(bytes), int(limit)));
}

void Lz4Compressor::send(size_t bytes, u32 compressedSize)
{
    if (compressedSize != 0)
        send_({{compressed_.data(), compressedSize}, u32(bytes)});
    else
        selfPrint(Err, "%s: Compression FAILED. Some data lost!", "addPacketAndCompress");
    raw_.erase(0, bytes);
    count_ = !raw_.empty();
}

} // namespace aaSysLog::devices
