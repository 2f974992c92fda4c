// xz streams. A file may hold several, one after the other. Any other bytes after a stream are ignored.
#include "AaFileStreamFailures.h"
#include "Compressed.h"
#include <algorithm>
#include <lzma.h>

struct SAaFileXzStream {
    CompressedFile file;
    // Once set, it stays set: later reads and writes return 0, and finishing a written stream
    // fails.
    bool failed = false;

    // Works also if start() failed or never ran, since lzma_end() accepts a coder that has only
    // its initial value.
    ~SAaFileXzStream() { lzma_end(&coder_); }
    bool start(const CompressedOpening& opening, u32 preset);
    u32 read(u8* target, u32 length);
    u32 write(const u8* data, u32 length);
    bool finish();
    // The second parameter is unused, as the text has no place for a path.
    static void tellNotClosed(const char* function, const char*)
    {
        print.err("%s(): Could not close file stream!", function);
    }

private:
    bool load();
    lzma_ret startDecoder();
    bool continues();
    bool encode(const char* function, lzma_action action);

    // In reading, its input lies in buffer_ and its output in the caller's memory. In writing, it
    // is the other way round.
    lzma_stream coder_ = LZMA_STREAM_INIT;
    AaFileBytes buffer_; // compressed bytes
    u32 bufferSize_ = 0;
    // Set by the first load. Later chunks start somewhere inside the data and must not be tested
    // for the header.
    bool startIsChecked_ = false;
    // The file has no more bytes, but buffer_ may still hold some that are not decoded.
    bool fileEnded_ = false;
    // No more plain data will come: the last stream has ended or the file was cut. This is not a
    // failure.
    bool dataEnded_ = false;
};

// Sets no memory limit. The flag makes a check type that liblzma can't verify show up as a result
// other than LZMA_OK, which read() treats as a failure. Without LZMA_CONCATENATED, decoding stops
// after one stream, which is why continues() exists.
lzma_ret SAaFileXzStream::startDecoder()
{
    return lzma_auto_decoder(&coder_, UINT64_MAX, LZMA_TELL_UNSUPPORTED_CHECK);
}

bool SAaFileXzStream::start(const CompressedOpening& opening, u32 preset)
{
    bufferSize_ = std::max<u32>(opening.bufferSize, aaXzMagicHeader.size()); // one read gets the header
    buffer_ = compressedBuffer(bufferSize_);
    if (!buffer_)
        return print.fail(false,
                          "%s(): Memory allocation (%u bytes) for xz output buffer failed!fileName = \"%s\"",
                          opening.function, bufferSize_, opening.path);
    // The preset matters only for writing. The decoder takes its settings from the file.
    const lzma_ret result =
        opening.reads() ? startDecoder() : lzma_easy_encoder(&coder_, preset, LZMA_CHECK_CRC32);
    if (result != LZMA_OK)
        return print.fail(false, "%s(): lzma %s failed! fileName = \"%s\" (reason: %d)!", opening.function,
                          opening.reads() ? "decoder" : "encoder", opening.path, int(result));
    // The encoder fills buffer_ from its start. A decoder gets its output place with each read()
    // instead.
    if (!opening.reads()) {
        coder_.next_out = buffer_.get();
        coder_.avail_out = bufferSize_;
    }
    return true;
}

// Reads more input if there is none left. Returns false if the file can't be read or is not an xz file.
bool SAaFileXzStream::load()
{
    // True does not promise input: at the end of the file, avail_in is 0, and the callers have to
    // check for that.
    if (coder_.avail_in || fileEnded_)
        return true;
    coder_.next_in = buffer_.get();
    coder_.avail_in = file.read(buffer_.get(), bufferSize_, fileEnded_, failed);
    if (!startIsChecked_) {
        startIsChecked_ = true;
        // A file shorter than the header, such as an empty one, fails here too.
        if (!std::string_view(reinterpret_cast<char*>(buffer_.get()), coder_.avail_in)
                 .starts_with(aaXzMagicHeader))
            failed = true;
    }
    return !failed;
}

// Returns whether another stream follows, perhaps after zeros. If so, the decoder has already taken its magic
// bytes.
bool SAaFileXzStream::continues()
{
    // Counts across loads, because the header may begin in one buffer and end in the next. By then
    // the first part is overwritten, so the decoder is given the constant instead.
    size_t matched = 0;
    for (; matched < aaXzMagicHeader.size(); ++coder_.next_in, --coder_.avail_in) {
        if (!load() || coder_.avail_in == 0)
            return false;
        // Zeros are skipped only before the first match. Once a header has begun, a byte that
        // doesn't fit it ends the data.
        const char byte = char(*coder_.next_in);
        if (byte == aaXzMagicHeader[matched])
            ++matched;
        else if (byte || matched)
            return false;
    }
    // Keeps the unread input aside while the coder is fed the header, and puts it back afterwards.
    // Otherwise the bytes behind the header would be lost.
    const std::span rest(coder_.next_in, coder_.avail_in);
    coder_.next_in = reinterpret_cast<const u8*>(aaXzMagicHeader.data());
    coder_.avail_in = aaXzMagicHeader.size();
    // Even if this fails, the function returns true. read() then sees the failure and returns 0.
    failed = startDecoder() != LZMA_OK || lzma_code(&coder_, LZMA_RUN) != LZMA_OK;
    coder_.next_in = rest.data();
    coder_.avail_in = rest.size();
    return true;
}

// A truncated file returns its data up to the cut.
u32 SAaFileXzStream::read(u8* target, u32 length)
{
    coder_.next_out = target;
    coder_.avail_out = length;
    while (coder_.avail_out && !dataEnded_) {
        if (failed || !load())
            return 0;
        // Must be noted before the call, because the coder may use up its input and leave avail_in
        // at 0 in a normal round as well.
        const bool noMoreInput = coder_.avail_in == 0;
        const lzma_ret result = lzma_code(&coder_, LZMA_RUN);
        if (result == LZMA_STREAM_END) {
            dataEnded_ = !continues();
        } else if (result == LZMA_BUF_ERROR && noMoreInput) {
            // liblzma reports LZMA_BUF_ERROR when repeated calls make no progress. With no input
            // left, this means that the file ends within a stream.
            print.wrn("%s(): file \"%s\" is incomplete!", "AaFileXzRead", file.name());
            dataEnded_ = true;
        } else if (result != LZMA_OK) {
            print.err("%s(): Could not decompress! file \"%s\" (reason: %d)!", "AaFileXzRead", file.name(),
                      int(result));
            failed = true;
        }
    }
    // With a length of 4096 and 1000 bytes of room left, the result is 3096. After a failure it is
    // 0, even if part of the target was filled.
    return failed ? 0 : length - u32(coder_.avail_out);
}

// Writes compressed bytes only when the buffer is full. After a failure, the file is damaged.
bool SAaFileXzStream::encode(const char* function, lzma_action action)
{
    lzma_ret result = LZMA_OK;
    // LZMA_RUN ends when the input is used up, and compressed bytes may stay in buffer_.
    // LZMA_FINISH needs no input and goes on until the coder reports the end of the stream.
    while (!failed && result != LZMA_STREAM_END && (coder_.avail_in || action == LZMA_FINISH)) {
        result = lzma_code(&coder_, action);
        if (result != LZMA_OK && result != LZMA_STREAM_END) {
            print.err(action == LZMA_FINISH
                          ? "%s(): Could not finish compression! fileName = \"%s\" (reason %d)!"
                          : "%s(): Could not compress! file \"%s\" (reason: %d)!",
                      function, file.name(), int(result));
            failed = true;
        } else if (coder_.avail_out == 0 || result == LZMA_STREAM_END) {
            // At the end of the stream, the buffer is usually not full: with 4096 bytes and 96
            // still free, 4000 are written.
            failed = !file.write(buffer_.get(), bufferSize_ - coder_.avail_out);
            if (failed)
                print.err(action == LZMA_FINISH
                              ? "%s(): Could not write all compressed output to file!fileName = \"%s\""
                              : "%s(): Could not write all compressed output to file! file \"%s\"",
                          function, file.name());
            coder_.next_out = buffer_.get();
            coder_.avail_out = bufferSize_;
        }
    }
    return !failed;
}

// All or nothing: on success, the coder has taken in the whole input, so the caller may reuse its
// memory.
u32 SAaFileXzStream::write(const u8* data, u32 length)
{
    coder_.next_in = data;
    coder_.avail_in = length;
    return encode("AaFileXzWrite", LZMA_RUN) ? length : 0;
}

// A stream opened for reading has nothing left to write, and its coder must not be run as an
// encoder. If a write failed before, encode() returns false at once.
bool SAaFileXzStream::finish()
{
    return file.reads() || encode("AaFileXzClose", LZMA_FINISH);
}

// The preset is checked before anything is opened, and for reading as well, although it has no
// effect there.
static TAaXzFile* open(const char* function, const char* path, const char* mode, u32 bufferSize, u32 preset)
{
    if (preset <= maxXzPreset)
        return openCompressed<TAaXzFile>({function, path, mode, bufferSize}, preset);
    print.err("%s(): Given preset value %d is invalid! (Allowed range is [0..9]) path = \"%s\"", function,
              int(preset), shown(path));
    raiseMisuse(function, "Invalid preset value! Check previous ERR logs.");
    return nullptr;
}

TAaXzFile* AaFileXzOpen(const char* path, const char* mode)
{
    return open(__func__, path, mode, defaultBufferSize, defaultXzPreset);
}

TAaXzFile* AaFileXzOpenExt(const char* path, const char* mode, u32 bufferSize, u32 preset)
{
    return open(__func__, path, mode, bufferSize, preset);
}

u32 AaFileXzRead(void* buffer, u32 length, TAaXzFile* stream)
{
    return readCompressed(__func__, "xz", buffer, length, stream);
}

u32 AaFileXzWrite(const void* buffer, u32 length, TAaXzFile* stream)
{
    return writeCompressed(__func__, "xz", buffer, length, stream);
}

i32 AaFileXzClose(TAaXzFile* stream)
{
    if (stream)
        return closeCompressed(__func__, "xzstream", stream);
    printMisuse(__func__, "Given xz stream pointer is NULL!");
    return -1;
}

// The stream must not be null. A cut file and foreign bytes after a stream don't count as
// failures.
bool aaFileXzHasFailed(const TAaXzFile* stream)
{
    return stream->failed;
}
