// "runtime_<domain>_CC.bin", the compressed history of a log domain, in host byte order:
//
//     FileHeader | buffer area, chunkSize bytes | pool of chunks
//
// Prints gather in the buffer area as records: u16 size, the stored print, u16 size. A full area is
// compressed into one LZ4 block, which goes into the pool after a ChunkHeader and replaces the oldest chunks.
// The chunks are linked from the oldest to the newest.
//
// The writer may be killed at any moment. So a record is counted after it is written; a chunk leaves the
// chain before it is overwritten, and joins the chain when it is complete. After a kill, the prints in the
// buffer area may also be in the newest chunk; the reader detects this.
#pragma once
#include "AaBase.h"

namespace aaSysLog::logCompression {

constexpr char historySuffix[] = "_CC.bin";
constexpr u32 historyMagic = 0xDEC0DE01;
constexpr u32 noChunk = 0xFFFFFFFF;
constexpr u32 recordFrame = 2 * sizeof(u16);

struct FileHeader {
    u32 magic;
    u32 domain;
    u32 chunkSize;
    u32 oldest; // offsets count from the start of the pool
    u32 chunks;
    u32 bufferedPrints;
    u32 hasEuNames;
};

struct ChunkHeader {
    u32 magic;
    u32 compressedSize;
    u32 uncompressedSize;
    u32 prints;
    u32 next;
};
static_assert(sizeof(FileHeader) == 28 && sizeof(ChunkHeader) == 20);

// The space that a chunk takes in the pool.
constexpr u64 calculateNeededSize(u64 compressedSize)
{
    return (sizeof(ChunkHeader) + compressedSize) / 4 * 4 + 4;
}
static_assert(calculateNeededSize(0) == 24 && calculateNeededSize(3) == 24 && calculateNeededSize(4) == 28);

} // namespace aaSysLog::logCompression
