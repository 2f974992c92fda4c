/*
 * Packs log records into a ring of LZ4-compressed chunks inside one mapped file. Records gather
 * uncompressed in the buffer area; when the next one would not fit, the whole buffer is compressed
 * and linked behind the newest chunk in the pool, which may cost the oldest chunks. The file's
 * header and links change in steps that nextStep keeps apart, while chain_ mirrors the order of
 * the chunks in memory.
 */
#include "Writer.h"
#include "AaWire.h"
#include "SelfPrint.h"
#include "Storage/RuntimeFile.h"
#include <atomic>
#include <lz4.h>
#include <sys/mman.h>
#include <unistd.h>

namespace aaSysLog::logCompression {

namespace {

// Keeps two steps in order: a kill between them leaves the first done and the second not begun.
void nextStep()
{
    // The fence restrains only the compiler and adds no processor barrier.
    std::atomic_signal_fence(std::memory_order_seq_cst);
}

} // namespace

CompressedDomainWriter::CompressedDomainWriter(std::string physicalFileName, u32 domain, u32 size,
                                               u32 chunkSize)
    : physicalFileName_(std::move(physicalFileName)), size_(size), chunkSize_(chunkSize)
{
    constexpr char name[] = "initializeWriter";
    const char* path = physicalFileName_.c_str();
    selfPrint(Inf, "%s: Creating new domain file named %s with size %u", name, path, size);
    void* address = nullptr;
    if (CSysLogRingBufferLinux_CreateSharedLogFile(path, size, &address) != 0) {
        selfPrint(Err, "%s: Failed to create shared log file named %s with size %u", name, path, size);
        return;
    }
    file_ = static_cast<char*>(address);
    // With room for LZ4's worst case, the compression in addChunk cannot run out of space.
    compressed_.resize(LZ4_COMPRESSBOUND(chunkSize));
    header() = {historyMagic, domain, chunkSize, noChunk, 0, 0, AaSysLogIsEuNamePrintingEnabled()};
    selfPrint(Dbg, "%s: Created compressed domain %s", name, path);
}

CompressedDomainWriter::~CompressedDomainWriter()
{
    if (file_)
        munmap(file_, size_);
}

void CompressedDomainWriter::removeFile()
{
    if (unlink(physicalFileName_.c_str()) != 0)
        selfPrint(Err, "%s: Failed to remove file errno=%d physicalFileName=%s", __func__, errno,
                  physicalFileName_.c_str());
}

void CompressedDomainWriter::addLog(const void* object, u32 size)
{
    if (!file_)
        return;
    // The size must fit the u16 stored on both sides of the record, and testing that first keeps
    // the sum from wrapping. A record that passes also fits an empty buffer, so addChunk is never
    // called with nothing buffered.
    if (size > UINT16_MAX || size + recordFrame >= chunkSize_)
        return selfPrint(Wrn,
                         "%s: addLog for print with size %d returned compressedChunk again! Dropping chunk!",
                         __func__, size);
    if (position_ + size + recordFrame >= chunkSize_)
        addChunk();
    char* record = bufferArea() + position_;
    aaStore(record, u16(size));
    memcpy(record + sizeof(u16), object, size);
    aaStore(record + sizeof(u16) + size, u16(size));
    position_ += size + recordFrame;
    // The count rises after the record is complete, so a kill here leaves an uncounted record, not
    // a counted partial one.
    nextStep();
    ++header().bufferedPrints;
}

void CompressedDomainWriter::addChunk()
{
    const u32 size =
        u32(LZ4_compress_default(bufferArea(), compressed_.data(), int(position_), int(compressed_.size())));
    const u32 needed = u32(calculateNeededSize(size));
    const u32 offset = getChunkFromPool(needed);
    selfPrint(Dbg, "%s: Filling new %d domain chunk(%p) with %d bytes of data compressed into %d bytes",
              "fillChunk", header().domain, static_cast<void*>(pool() + offset), position_, size);
    nextStep();
    memcpy(pool() + offset + sizeof(ChunkHeader), compressed_.data(), size);
    aaStore(pool() + offset, ChunkHeader{historyMagic, size, position_, header().bufferedPrints, noChunk});
    // The chunk must be complete before a link leads to it.
    nextStep();
    if (chain_.empty())
        header().oldest = offset;
    else
        aaStore(pool() + chain_.back().offset + offsetof(ChunkHeader, next), offset);
    chain_.push_back({offset, offset + needed});
    ++header().chunks;
    // A kill between linking and emptying leaves the prints in both places rather than in neither.
    nextStep();
    header().bufferedPrints = position_ = 0;
    nextStep();
    selfPrint(Dbg, "%s: Added new %d domain chunk with offset %d, containing %d compressed data", __func__,
              header().domain, offset, size);
}

// Returns the place after the newest chunk, or the start of the pool if there is no room after it.
u32 CompressedDomainWriter::getChunkFromPool(u32 needed)
{
    const u32 poolSize = size_ - u32(sizeof(FileHeader)) - chunkSize_;
    u32 offset = chain_.empty() ? 0 : chain_.back().end;
    if (u64(offset) + needed >= poolSize) {
        selfPrint(Dbg,
                  "%s: Chunk from domain %d is too big to fit it at the end of CC buffer - trying to put it "
                  "at the beginning",
                  "addChunk", header().domain);
        // Chunks from here to the pool's end are older than those at its start, so they go first.
        // With a pool of 1000, chunks at 600, 0 and 300, the newest ending at 500, and 600 needed,
        // this drops 600; the loop below then drops 0 and 300.
        while (!chain_.empty() && chain_.front().offset >= offset)
            deleteOldestChunk();
        offset = 0;
    }
    while (!chain_.empty() && chain_.front().offset >= offset && chain_.front().offset < offset + needed)
        deleteOldestChunk();
    return offset;
}

void CompressedDomainWriter::deleteOldestChunk()
{
    selfPrint(Dbg, "%s: Removing oldest %d domain chunk with offset %d", __func__, header().domain,
              chain_.front().offset);
    chain_.pop_front();
    // The dropped chunk's bytes stay in the pool until they are overwritten; moving the start is
    // what gives up its place.
    header().oldest = chain_.empty() ? noChunk : chain_.front().offset;
    --header().chunks;
    if (chain_.empty())
        selfPrint(Wrn, "%s: Last chunk deleted!", __func__);
}

} // namespace aaSysLog::logCompression
