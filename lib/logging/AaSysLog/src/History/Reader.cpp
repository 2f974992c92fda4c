/*
 * Reads histories whose content may be damaged. The constructor of CompressedDomainReader checks
 * the file header, then follows the chain of chunks and notes their offsets; load() later unpacks
 * one of these chunks or reads the buffer area. Both paths end in loadPrintsFromMemory(), which
 * splits an area into prints and also serves the reader of the old form. The returned prints are
 * views into the file's content or into the one unpacking buffer, so the next unpacking makes the
 * latter invalid.
 */
#include "Reader.h"
#include "AaWire.h"
#include "SelfPrint.h"
#include <lz4.h>
#include <set>

namespace aaSysLog::logCompression {

// Walks from record to record and stops at the first one that does not hold together. A print of 3
// bytes takes 7: the size 3, the bytes, the size 3 again, and the next record starts 7 further on.
// An empty area gives no prints and no error.
Objects HistoryReader::loadPrintsFromMemory(std::string_view area, u32 count, bool isBigEndian)
{
    auto sizeAt = [&](size_t at) -> u32 {
        return isBigEndian ? aaLoadBig<u16>(&area[at]) : aaLoad<u16>(&area[at]);
    };
    const u32 length = u32(area.size());
    Objects objects;
    for (u32 at = 0; objects.size() < count && at != length;) {
        if (length - at < sizeof(u16)) {
            selfPrint(Err, "%s: Cannot read size from prefix dataread=%u, bufferSize=%u", __func__, at,
                      length);
            break;
        }
        const u32 size = sizeAt(at);
        // Must come before the suffix is read, which would otherwise lie outside the area. at
        // never passes length, so the subtraction cannot wrap.
        if (length - at < size + recordFrame) {
            selfPrint(Err, "%s: Cannot read size from suffix dataread=%u, bufferSize=%u, objectSize=%u",
                      __func__, at, length, size);
            break;
        }
        if (const u32 suffix = sizeAt(at + sizeof(u16) + size); suffix != size) {
            selfPrint(Err, "%s: Size in prefix doesn't match that from suffix! (%u != %u) in print %d",
                      __func__, size, suffix, int(objects.size()));
            break;
        }
        objects.push_back(area.substr(at + sizeof(u16), size));
        at += size + recordFrame;
    }
    return objects;
}

std::string_view HistoryReader::unpack(std::string_view block, u32 size)
{
    constexpr u64 bestRatio = 255;
    int result = -1;
    // LZ4 cannot expand data more than about 255 times, so a block of 100 bytes is refused if it
    // claims more than 25500. This keeps a damaged size from causing a huge allocation.
    if (size <= block.size() * bestRatio && size <= LZ4_MAX_INPUT_SIZE) {
        unpacked_.resize(size);
        result = LZ4_decompress_safe(block.data(), unpacked_.data(), int(block.size()), int(size));
    }
    if (result >= 0 && u32(result) == size)
        return unpacked_;
    selfPrint(Err,
              "%s: Decompressed size from chunks doesn't match decompressed size from LZ4_decompress_safe "
              "call! (%u != %u)",
              "loadChunkPrints", size, result);
    return {};
}

CompressedDomainReader::CompressedDomainReader(std::string file) : file_(std::move(file))
{
    if (file_.empty())
        return;
    const auto header = file_.size() >= sizeof header_ ? aaLoad<FileHeader>(file_.data()) : FileHeader{};
    // header_ is set only after these checks. Until then it is all zero, so domain() gives none
    // and blocks() is 0. bufferArea() and pool() rely on chunkSize lying within the file, as
    // substr throws when it starts beyond the end.
    if (header.magic != historyMagic || header.domain >= AASYSLOG_DOMAIN_COUNT ||
        !aaFits(file_.size(), sizeof header, 1, header.chunkSize)) {
        selfPrint(Err, "%s: Invalid header, magic mark(0x%X) domain %u chunkSize %u", "loadDomain",
                  header.magic, header.domain, header.chunkSize);
        return;
    }
    header_ = header;
    loadChunks();
    if (chain_.empty() || header_.bufferedPrints == 0)
        return;
    // Both lists can be held at once only because loading the buffer area does not unpack
    // anything; its prints point into file_, those of the chunk into the unpacking buffer.
    const Objects newestChunk = load(chain_.size() - 1), buffered = load(chain_.size());
    if (newestChunk == buffered) // the writer was killed before it emptied the buffer area
        header_.bufferedPrints = 0;
}

void CompressedDomainReader::loadChunks()
{
    const std::string_view chunks = pool();
    selfPrint(Inf, "%s: Looking for chunks from domain %d", __func__, header_.domain);
    std::set<u32> seen;
    // A damaged link may lead back to an earlier chunk; the set of seen offsets ends such a loop.
    // Chunks found before a fault stay usable.
    for (u32 offset = header_.oldest; offset != noChunk && seen.insert(offset).second;) {
        selfPrint(Dbg, "%s: Found chunk from domain %d with offset = %d", __func__, header_.domain, offset);
        // Computed in 64 bits: in 32 bits, offset 0xFFFFFFF0 plus the 20 bytes of the header would
        // wrap to 4 and pass the check.
        const u64 data = u64(offset) + sizeof(ChunkHeader);
        const auto chunk = data <= chunks.size() ? aaLoad<ChunkHeader>(&chunks[offset]) : ChunkHeader{};
        if (chunk.magic != historyMagic || !aaFits(chunks.size(), data, 1, chunk.compressedSize)) {
            selfPrint(Err, "%s: Invalid magic mark(0x%X) in chunk with offset %d from domain %d !", __func__,
                      chunk.magic, offset, header_.domain);
            break;
        }
        chain_.push_back(offset);
        offset = chunk.next;
    }
    selfPrint(Inf, "%s: Found %u chunks from domain %d", __func__, u32(chain_.size()), header_.domain);
}

Objects CompressedDomainReader::load(size_t block)
{
    if (block == chain_.size())
        return loadPrintsFromMemory(bufferArea(), header_.bufferedPrints, aaHostIsBigEndian);
    const auto chunk = aaLoad<ChunkHeader>(&pool()[chain_[block]]);
    selfPrint(Dbg, "%s: Loading %d prints from compressed chunk with offset %d from domain %d",
              "loadChunkPrints", chunk.prints, chain_[block], header_.domain);
    // A chunk is one packed buffer area, so it cannot hold more than chunkSize bytes. The position
    // and compressedSize were already checked when the chain was built.
    if (chunk.uncompressedSize > header_.chunkSize) {
        selfPrint(Err, "%s: Decompressed buffer size(%d) in chunk is bigger than bufferSize(%d) !",
                  "loadChunkPrints", chunk.uncompressedSize, header_.chunkSize);
        return {};
    }
    const std::string_view data = pool().substr(chain_[block] + sizeof chunk, chunk.compressedSize);
    return loadPrintsFromMemory(unpack(data, chunk.uncompressedSize), chunk.prints, aaHostIsBigEndian);
}

} // namespace aaSysLog::logCompression
