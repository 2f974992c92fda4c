/*
 * Compresses and decompresses whole blocks in the zlib format, with zlib's own memory also coming
 * from the record's allocator. Init allocates the z_stream; begin checks the record, ties it to
 * one direction and resets the stream; the worker runs zlib into a Buffer, and finish hands the
 * block to the caller. A failure after begin leaves the output NULL, because Buffer releases what
 * was not handed out. A record can be used repeatedly in its direction until uninit releases the
 * z_stream.
 */
#include "AaGpuCompressions.h"
#include "AaMem.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <zlib.h>

using State = AaGpuCompressionsState;

static constexpr u32 zipFailed = 1, badRecord = 2, wrongState = 3, noMemory = 4, otherVersion = 5;
static constexpr u32 forCompression = 1, forDecompression = 2;
static constexpr u32 stateInitialised = 1, stateUsed = 2, stateReleased = 3;

void* AaGpuCompressionsAllocator(void*, u32 size)
{
    return AaMemAlloc(AAMEM_POOL_BDM, size);
}

void AaGpuCompressionsUnallocator(void*, void* memory)
{
    // Only the local copy of the pointer is passed on, so callers must clear or replace their own.
    AaMemUnRef(&memory);
}

u32 AaGpuCompressionsSizeGet(void*, void* memory)
{
    return memory != nullptr ? AaMemSizeGet(memory) : 0;
}

u32 AaGpuCompressionsCompress(AaGpuCompressions* record, const void* input, u32 length, void** output,
                              u32* outputLength)
{
    return record != nullptr ? record->compress(&record->state, input, length, output, outputLength)
                             : badRecord;
}

u32 AaGpuCompressionsDecompress(AaGpuCompressions* record, const void* input, u32 length, void** output,
                                u32* outputLength)
{
    return record != nullptr ? record->decompress(&record->state, input, length, output, outputLength)
                             : badRecord;
}

u32 AaGpuCompressionsUninit(AaGpuCompressions* record)
{
    return record != nullptr ? record->uninit(&record->state) : badRecord;
}

u32 AaGpuZlibInit(AaGpuCompressions* record, TAaGpuCompressionsAllocator allocator,
                  TAaGpuCompressionsUnallocator unallocator, TAaGpuCompressionsSizeGet sizeGet, void* context)
{
    if (record == nullptr)
        return badRecord;
    // Each operation falls back by itself, so a caller with its own allocator must also pass the
    // matching unallocator.
    if (allocator == nullptr)
        allocator = AaGpuCompressionsAllocator;
    if (unallocator == nullptr)
        unallocator = AaGpuCompressionsUnallocator;
    if (sizeGet == nullptr)
        sizeGet = AaGpuCompressionsSizeGet;
    // The record is filled only after this succeeds; on noMemory it keeps its former content.
    void* stream = allocator(context, sizeof(z_stream));
    if (stream == nullptr)
        return noMemory;
    memset(stream, 0, sizeof(z_stream));
    *record = {AaGpuZlibUninit,
               AaGpuZlibCompress,
               AaGpuZlibDecompress,
               {0, EAaGpuCompressionsLevel_Default, 4095, 0, stateInitialised, stream, allocator, unallocator,
                sizeGet, context}};
    return 0;
}

u32 AaGpuZlibUninit(State* state)
{
    if (state == nullptr)
        return badRecord;
    // After the first release the phase is stateReleased, so a second call returns wrongState and
    // does not free the stream twice.
    if (state->phase != stateInitialised && state->phase != stateUsed)
        return wrongState;
    state->unallocator(state->context, state->stream);
    state->stream = nullptr;
    state->phase = stateReleased;
    return 0;
}

static void* zlib_alloc(void* opaque, unsigned items, unsigned size)
{
    auto* state = static_cast<State*>(opaque);
    // The product needs 64 bits: 65536 items of 65536 bytes would wrap to 0 in 32 bits. The NULL
    // given instead makes zlib report Z_MEM_ERROR.
    const u64 bytes = u64(items) * size;
    return bytes <= 0xFFFFFFFF ? state->allocator(state->context, u32(bytes)) : nullptr;
}

static void zlib_free(void* opaque, void* memory)
{
    auto* state = static_cast<State*>(opaque);
    state->unallocator(state->context, memory);
}

static u32 resultOf(int zlib)
{
    return zlib >= 0                 ? 0
           : zlib == Z_MEM_ERROR     ? noMemory
           : zlib == Z_VERSION_ERROR ? otherVersion
                                     : zipFailed;
}

namespace {
// A block of the record's allocator, released unless it is handed out.
class Buffer {
public:
    explicit Buffer(State* state) : state_(state) {}
    ~Buffer() { release(); }
    Buffer(const Buffer&) = delete;
    Buffer& operator=(const Buffer&) = delete;

    u8* data() { return static_cast<u8*>(memory_); }
    void* handOut() { return std::exchange(memory_, nullptr); }

    // Moves the first keep bytes into a new block of this size.
    bool resize(u64 size, u32 keep)
    {
        // Size 0 is raised to 1, so an empty result still gets a block. If the allocation fails,
        // the old block stays in place.
        void* fresh =
            size <= 0xFFFFFFFF ? state_->allocator(state_->context, u32(std::max<u64>(size, 1))) : nullptr;
        if (fresh == nullptr)
            return false;
        // keep must not exceed the old or the new size. It is 0 for the first block, when memory_
        // is still NULL.
        if (keep != 0)
            memcpy(fresh, memory_, keep);
        release();
        memory_ = fresh;
        return true;
    }

private:
    // memory_ keeps its old value here: resize overwrites it at once, and the destructor does not
    // use it again.
    void release()
    {
        if (memory_ != nullptr)
            state_->unallocator(state_->context, memory_);
    }
    State* state_;
    void* memory_ = nullptr;
};
} // namespace

// Checks the record and prepares the stream for its direction.
static u32 begin(State* state, u32 direction, const void* input, u32 length, void** output, u32* outputLength)
{
    // NULL input is accepted only with length 0.
    if (state == nullptr || output == nullptr || outputLength == nullptr || (input == nullptr && length != 0))
        return badRecord;
    *output = nullptr;
    *outputLength = 0;
    if ((state->phase != stateInitialised && state->phase != stateUsed) ||
        (state->direction != 0 && state->direction != direction))
        return wrongState;
    // This comes before the direction is stored, so a bad level does not tie an unused record. The
    // level later serves as an array index.
    if (direction == forCompression && state->level > EAaGpuCompressionsLevel_Fastest)
        return badRecord;
    state->direction = direction;
    state->phase = stateUsed;
    auto* stream = static_cast<z_stream*>(state->stream);
    *stream = {};
    // zlib passes opaque back to both callbacks, which find the record's allocator through it.
    stream->zalloc = zlib_alloc;
    stream->zfree = zlib_free;
    stream->opaque = state;
    // zlib declares its input pointer without const but only reads from it.
    stream->next_in = static_cast<Bytef*>(const_cast<void*>(input));
    stream->avail_in = length;
    return 0;
}

static u32 finish(State* state, Buffer& buffer, u32 produced, void** output, u32* outputLength)
{
    // Trimming copies the result into a block of exactly its length, so both blocks exist for a
    // moment.
    if (state->trim == 1 && !buffer.resize(produced, produced))
        return noMemory;
    *output = buffer.handOut();
    *outputLength = produced;
    return 0;
}

u32 AaGpuZlibCompress(State* state, const void* input, u32 length, void** output, u32* outputLength)
{
    if (const u32 result = begin(state, forCompression, input, length, output, outputLength))
        return result;
    // Indexed by EAaGpuCompressionsLevel, so the order must follow that enum; begin has limited
    // the level to 3.
    constexpr int zlibLevels[] = {Z_NO_COMPRESSION, Z_DEFAULT_COMPRESSION, Z_BEST_COMPRESSION, Z_BEST_SPEED};
    auto* stream = static_cast<z_stream*>(state->stream);
    if (const int zlib = deflateInit(stream, zlibLevels[state->level]); zlib != Z_OK)
        return resultOf(zlib);
    // The bound depends on the initialised stream. With this much room a single deflate call with
    // Z_FINISH can complete, so a result other than Z_STREAM_END counts as failure.
    const u64 bound = deflateBound(stream, length);
    Buffer buffer(state);
    // Stays in place if resize fails, so that case still passes deflateEnd and then returns
    // noMemory.
    int zlib = Z_MEM_ERROR;
    if (buffer.resize(bound, 0)) {
        stream->next_out = buffer.data();
        stream->avail_out = u32(bound);
        zlib = deflate(stream, Z_FINISH);
    }
    const u32 produced = u32(stream->total_out);
    deflateEnd(stream);
    if (zlib != Z_STREAM_END)
        return zlib == Z_MEM_ERROR ? noMemory : zipFailed;
    return finish(state, buffer, produced, output, outputLength);
}

u32 AaGpuZlibDecompress(State* state, const void* input, u32 length, void** output, u32* outputLength)
{
    if (const u32 result = begin(state, forDecompression, input, length, output, outputLength))
        return result;
    auto* stream = static_cast<z_stream*>(state->stream);
    if (const int zlib = inflateInit(stream); zlib != Z_OK)
        return resultOf(zlib);
    Buffer buffer(state);
    // A chunk of 0 would cause a division by zero below.
    const u32 chunk = std::max(state->chunkSize, 1u);
    u64 room = 0;
    int zlib = Z_OK;
    // Z_BUF_ERROR with no output room only asks for a larger buffer. With room left it means that
    // the input ended too early, so the loop stops and the call fails.
    while (zlib == Z_OK || (zlib == Z_BUF_ERROR && stream->avail_out == 0)) {
        const u32 produced = u32(stream->total_out);
        // begin cleared avail_out, so the first pass allocates too. With a chunk of 4095 the room
        // grows to 4095, 8190, 12285, 16380, 24570 and 36855, always a multiple of the chunk.
        if (stream->avail_out == 0) {
            // Grow by half of the current size, so that large results are not copied for each chunk.
            room += std::max<u64>(chunk, room / chunk / 2 * chunk);
            if (!buffer.resize(room, produced)) {
                zlib = Z_MEM_ERROR;
                break;
            }
            // resize has moved the data, so the output pointer must be set anew, behind the bytes
            // already produced.
            stream->next_out = buffer.data() + produced;
            stream->avail_out = u32(room - produced);
        }
        zlib = inflate(stream, Z_NO_FLUSH);
    }
    const u32 produced = u32(stream->total_out);
    inflateEnd(stream);
    // A stream that asks for a preset dictionary also ends here as zipFailed.
    if (zlib != Z_STREAM_END)
        return zlib == Z_MEM_ERROR ? noMemory : zipFailed;
    // Rounds up to whole chunks and gives back the surplus of the growth: 20000 bytes at chunk
    // 4095 have a room of 24570 and end in a block of 20475.
    const u64 whole = (u64(produced) + chunk - 1) / chunk * chunk;
    if (state->trim != 1 && whole < room && !buffer.resize(whole, produced))
        return noMemory;
    return finish(state, buffer, produced, output, outputLength);
}
