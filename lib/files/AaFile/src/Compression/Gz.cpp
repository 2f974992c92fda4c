// gzip streams. For writing, zlib makes header and trailer. Reading parses them here, because a file may hold
// several members. Any other bytes after a member are ignored.
#include "AaFileStreamFailures.h"
#include "Compressed.h"
#include <algorithm>
#include <cstring>
#include <utility>
#include <zlib.h>

// One gzip stream, used in one direction only. Reading repeats header, data and trailer for each
// member; writing collects small pieces and makes a single member. Once failed is set, it stays
// set: reads and writes then return 0, and no more compressed data is written.
struct SAaFileGzStream {
    CompressedFile file;
    bool failed = false;

    // Also runs for a stream whose start() failed halfway; coding_ tells whether there is a coder
    // to end.
    ~SAaFileGzStream() { endCoder(); }
    bool start(const CompressedOpening& opening);
    u32 read(u8* target, u32 length);
    u32 write(const u8* data, u32 length);
    bool finish();
    static void tellNotClosed(const char* function, const char* name)
    {
        print.err("%s(): Could not close file stream! file \"%s\"", function, name);
    }

private:
    bool fail(const char* function, const char* what, int reason = Z_OK);
    void endCoder();

    // Reading.
    int nextByte();
    bool load();
    bool readHeader();
    bool dropRest();
    void skip(u32 count);
    void skipText();
    bool inflateTo(u8* target, u32 room, u32& produced);
    bool readTrailer();
    bool trailerWord(u32& word);

    // Writing.
    bool compress(const u8* data, u32 length, int flush);

    z_stream coder_ = {};
    enum { None, Inflating, Deflating } coding_ = None;
    u32 bufferSize_ = 0;
    AaFileBytes input_;        // reading: compressed bytes; writing: small writes, collected
    AaFileBytes output_;       // reading: plain bytes, up to twice the buffer size; writing: compressed ones
    const u8* next_ = nullptr; // reading: the plain bytes not yet returned
    u32 available_ = 0;        // reading: their number; writing: bytes in input_
    u32 check_ = 0;            // CRC of the member's data so far
    // True at the start and after each trailer: the next input byte must then begin a header.
    bool headerExpected_ = true;
    // Decides what a wrong header means: an error in the first member, ignored bytes after a whole
    // one.
    bool hasMember_ = false;
    // No more bytes will be read from the file, but input_ may still hold some. So the end of the
    // data is reached only when avail_in is 0 too.
    bool fileEnded_ = false;
};

// Marks the stream as failed: none of its data can be trusted any more.
bool SAaFileGzStream::fail(const char* function, const char* what, int reason)
{
    // Z_OK is 0, so without a zlib result the message has no reason. The result is always false,
    // so that callers can return it directly.
    if (reason)
        print.err("%s(): %s file \"%s\" (reason: %d)!", function, what, file.name(), reason);
    else
        print.err("%s(): %s file \"%s\"!", function, what, file.name());
    failed = true;
    return false;
}

bool SAaFileGzStream::start(const CompressedOpening& opening)
{
    // Negative window bits make zlib expect bare deflate data, since the header and trailer are
    // parsed here. Adding 16 to 15 makes it write the gzip header and trailer itself.
    static constexpr int rawData = -15, gzipWrapper = 15 + 16, memoryLevel = 8;
    const bool reads = opening.reads();
    bufferSize_ = opening.bufferSize;
    input_ = compressedBuffer(bufferSize_);
    // Doubled in 64 bits, so that a size from 2^31 on is refused instead of wrapping. This also
    // keeps the 32-bit product 2 * bufferSize_ in read() from overflowing.
    output_ = compressedBuffer(reads ? 2 * u64(bufferSize_) : bufferSize_);
    if (!input_ || !output_)
        return print.fail(false,
                          "%s(): Memory allocation (%u bytes) for gzip %s %s buffer failed! file \"%s\"",
                          opening.function, bufferSize_, reads ? "read" : "write",
                          input_ ? "output" : "input", opening.path);
    const int result = reads ? inflateInit2(&coder_, rawData)
                             : deflateInit2(&coder_, Z_DEFAULT_COMPRESSION, Z_DEFLATED, gzipWrapper,
                                            memoryLevel, Z_DEFAULT_STRATEGY);
    if (result != Z_OK)
        return print.fail(false, "%s(): %s() failed! file \"%s\" (reason: %d)!", opening.function,
                          reads ? "inflateInit2" : "deflateInit2", opening.path, result);
    // Set only after zlib has initialised the coder, because endCoder() relies on it.
    coding_ = reads ? Inflating : Deflating;
    coder_.next_out = output_.get();
    coder_.avail_out = bufferSize_;
    return true;
}

void SAaFileGzStream::endCoder()
{
    if (coding_ == Inflating)
        inflateEnd(&coder_);
    else if (coding_ == Deflating)
        deflateEnd(&coder_);
    coding_ = None;
}

// Reads more input if there is none left. Also returns true at the end of the file, without input.
bool SAaFileGzStream::load()
{
    if (coder_.avail_in || fileEnded_)
        return true;
    bool readFailed = false;
    coder_.next_in = input_.get();
    // The last part of a file usually sets both avail_in and fileEnded_. These bytes are still
    // used before the end is noticed.
    coder_.avail_in = file.read(input_.get(), bufferSize_, fileEnded_, readFailed);
    if (readFailed) {
        print.err("%s(): Read error for input file \"%s\". Read %u bytes!", "aaFileGzReadLoad", file.name(),
                  coder_.avail_in);
        failed = true;
    }
    return !readFailed;
}

// Returns -1 at the end of the file.
int SAaFileGzStream::nextByte()
{
    // A read error gives -1 too; only failed tells it from the end of the file.
    if (!load() || coder_.avail_in == 0)
        return -1;
    --coder_.avail_in;
    return *coder_.next_in++;
}

void SAaFileGzStream::skip(u32 count)
{
    // Stops early at the end of the file without an error. inflateTo() then finds no input and
    // reports the missing data.
    while (count-- && nextByte() >= 0)
        ;
}

void SAaFileGzStream::skipText()
{
    // Stops behind the zero byte that ends the text, or at the end of the file.
    while (nextByte() > 0)
        ;
}

bool SAaFileGzStream::dropRest()
{
    print.wrn("%s(): ignore trailing garbage! file \"%s\"!", "AaFileGzRead", file.name());
    // With no input and fileEnded_ set, the next round of read() sees a normal end. failed stays
    // false, so the data before it is still delivered.
    coder_.avail_in = 0;
    fileEnded_ = true;
    return false;
}

bool SAaFileGzStream::readHeader()
{
    static constexpr char function[] = "aaFileGzReadHead";
    enum Flags { HeaderCheck = 2, Extra = 4, Name = 8, Comment = 16, Unknown = 0xE0 };
    // The second byte is read only if the first fits; otherwise it is -1, so testing it covers
    // both. If zeros follow a whole member, first is 0 and second is -1, and the rest is dropped.
    const int first = nextByte(), second = first == 31 ? nextByte() : -1;
    if (hasMember_ && !failed && second != 139)
        return dropRest();
    if (first != 31)
        return fail(function, "First gzip magic header byte is wrong! (It has to be 31)!");
    if (second != 139)
        return fail(function, failed ? "Input file is too short to contain a valid gzip header!"
                                     : "Second gzip magic header byte is wrong! (It has to be 139)!");
    if (nextByte() != Z_DEFLATED)
        return fail(function, "Unknown compression method in gzip header!");
    const int flags = nextByte();
    if (flags < 0 || flags & Unknown)
        return fail(function, "unknown header flags set!");
    skip(6); // time, extra flags, operating system
    // The optional fields follow each other in this order in the file, so these steps can't be
    // swapped.
    if (flags & Extra) {
        // The length has its low byte first: 4 and 1 give 4 | 256 = 260 bytes to skip.
        const int low = nextByte(), high = nextByte();
        if (high >= 0)
            skip(u32(low | high << 8));
    }
    if (flags & Name)
        skipText();
    if (flags & Comment)
        skipText();
    // The header's own check value is skipped, not compared.
    if (flags & HeaderCheck)
        skip(2);
    // The skipping functions return nothing, so a read error during them shows only here.
    if (failed)
        return false;
    // Sets total_out back to 0, so that the trailer's length is compared with this member alone.
    // Input that is already loaded stays in place.
    if (const int result = inflateReset(&coder_))
        return fail(function, "inflateReset() failed!", result);
    check_ = u32(crc32(0, nullptr, 0));
    headerExpected_ = false;
    return true;
}

bool SAaFileGzStream::trailerWord(u32& word)
{
    word = 0;
    // The low byte comes first: 78 56 34 12 gives 0x12345678.
    for (int shift = 0; shift < 32; shift += 8) {
        const int byte = nextByte();
        if (byte < 0)
            return fail("aaFileGzReadNext4", "unexpected end of file!");
        word |= u32(byte) << shift;
    }
    return true;
}

bool SAaFileGzStream::readTrailer()
{
    static constexpr char function[] = "aaFileGzReadDecomp";
    u32 check, length;
    if (!trailerWord(check) || !trailerWord(length))
        return false;
    if (check != check_)
        return fail(function, "incorrect data check!");
    // The trailer holds the length modulo 2^32, so total_out is cut likewise: a member of
    // 4294967301 bytes has 5 here.
    if (length != u32(coder_.total_out)) {
        print.err("%s(): incorrect length check! file \"%s\", len %lu, total_out %lu!", function, file.name(),
                  ulong(length), ulong(coder_.total_out));
        failed = true;
        return false;
    }
    headerExpected_ = true;
    hasMember_ = true;
    return true;
}

// Decompresses up to room bytes. At the end of the member, it checks the trailer.
bool SAaFileGzStream::inflateTo(u8* target, u32 room, u32& produced)
{
    static constexpr char function[] = "aaFileGzReadDecomp";
    coder_.next_out = target;
    coder_.avail_out = room;
    int result = Z_OK;
    // Z_BUF_ERROR is not fatal: the loop loads more input and goes on. If room fills up exactly
    // with the last byte, the end may be seen only by the next call, which then produces 0 bytes.
    while (coder_.avail_out && result != Z_STREAM_END) {
        if (!load())
            return fail(function, "nothing available!");
        if (coder_.avail_in == 0)
            return fail(function, "unexpected end of file!");
        result = inflate(&coder_, Z_NO_FLUSH);
        if (result == Z_MEM_ERROR)
            return fail(function, "out of memory!", result);
        if (result == Z_DATA_ERROR)
            return fail(function, "compressed data error!", result);
        if (result == Z_NEED_DICT || result == Z_STREAM_ERROR)
            return fail(function, "inflate stream corrupt!", result);
    }
    produced = room - coder_.avail_out;
    // Must come before readTrailer(), which compares the finished check value.
    check_ = u32(crc32(check_, target, produced));
    return result != Z_STREAM_END || readTrailer();
}

u32 SAaFileGzStream::read(u8* target, u32 length)
{
    u32 delivered = 0;
    // Each round does one step: hand out buffered bytes, read a header, or decompress. Buffered
    // bytes come first, or the next decompression would overwrite them.
    while (delivered < length && !failed) {
        const u32 wanted = length - delivered;
        if (available_) {
            const u32 count = std::min(wanted, available_);
            std::memcpy(target + delivered, next_, count);
            next_ += count;
            available_ -= count;
            delivered += count;
            continue;
        }
        if (headerExpected_) {
            if (!load())
                fail("aaFileGzReadHead", "Failed to read data from input");
            else if (coder_.avail_in == 0)
                break; // the file ends after a whole member
            else
                readHeader();
            continue;
        }
        u32 produced = 0;
        // With a buffer size of 16384, a request for 40000 bytes is decompressed directly into the
        // target. For 10000 bytes, up to 32768 go into output_, and what is not copied waits for
        // later calls.
        if (wanted >= 2 * u64(bufferSize_)) { // decompress without a copy
            if (inflateTo(target + delivered, wanted, produced))
                delivered += produced;
            else
                fail("AaFileGzRead", "decompress error!");
        } else if (inflateTo(output_.get(), 2 * bufferSize_, produced)) {
            next_ = output_.get();
            available_ = produced;
        } else {
            fail("aaFileGzReadMake", "decompress error!");
        }
    }
    // After a failure, the result is 0 even if bytes were already copied to the target.
    return failed ? 0 : delivered;
}

// Writes compressed bytes only when the buffer is full. After a failure, the file is damaged.
bool SAaFileGzStream::compress(const u8* data, u32 length, int flush)
{
    static constexpr char function[] = "aaFileGzWriteComp";
    coder_.next_in = const_cast<u8*>(data);
    coder_.avail_in = length;
    int result = Z_OK;
    // Without Z_FINISH, the loop ends when the input is used up, and zlib may keep output for
    // later. With Z_FINISH, it goes on until the trailer is out, even if there is no input.
    while (!failed && result != Z_STREAM_END && (coder_.avail_in || flush == Z_FINISH)) {
        result = deflate(&coder_, flush);
        if (result == Z_STREAM_ERROR)
            return fail(function, "deflate() failed!", result);
        if (coder_.avail_out && result != Z_STREAM_END)
            continue;
        // The last block is usually partial: with a buffer of 16384 and 16000 bytes free, 384 are
        // written.
        if (!file.write(output_.get(), bufferSize_ - coder_.avail_out))
            return fail(function, "Could not write all compressed output to file!");
        coder_.next_out = output_.get();
        coder_.avail_out = bufferSize_;
    }
    return !failed;
}

u32 SAaFileGzStream::write(const u8* data, u32 length)
{
    if (length >= bufferSize_) {
        // The collected bytes are older, so they must be compressed first. The exchange empties
        // the buffer, so that finish() does not write them again.
        if (!compress(input_.get(), std::exchange(available_, 0), Z_NO_FLUSH) ||
            !compress(data, length, Z_NO_FLUSH))
            return 0;
        return length;
    }
    for (u32 left = length; left && !failed;) {
        // A full buffer is compressed only when more data comes. With 16000 of 16384 bytes
        // collected, a write of 1000 copies 384, compresses the buffer and then collects the other
        // 616.
        if (available_ == bufferSize_)
            compress(input_.get(), std::exchange(available_, 0), Z_NO_FLUSH);
        const u32 count = std::min(left, bufferSize_ - available_);
        std::memcpy(input_.get() + available_, data, count);
        available_ += count;
        data += count;
        left -= count;
    }
    // Success means that the data was accepted. It may still be in memory, so a write error can
    // appear as late as the close.
    return failed ? 0 : length;
}

bool SAaFileGzStream::finish()
{
    // Runs even if nothing was collected, so a stream without data still gets a header and
    // trailer. After an earlier failure, compress() writes nothing and returns false.
    return coding_ == Inflating || compress(input_.get(), available_, Z_FINISH);
}

SAaFileGzStream* AaFileGzOpen(const char* path, const char* mode)
{
    return openCompressed<SAaFileGzStream>({__func__, path, mode, defaultBufferSize});
}

SAaFileGzStream* AaFileGzOpenExt(const char* path, const char* mode, u32 bufferSize)
{
    return openCompressed<SAaFileGzStream>({__func__, path, mode, bufferSize});
}

u32 AaFileGzRead(void* buffer, u32 length, SAaFileGzStream* stream)
{
    return readCompressed(__func__, "gzip", buffer, length, stream);
}

u32 AaFileGzWrite(const void* buffer, u32 length, SAaFileGzStream* stream)
{
    const u32 written = writeCompressed(__func__, "gzip", buffer, length, stream);
    // Misuse has already been reported by writeCompressed(), so only a failed compression or file
    // write is printed here.
    if (buffer && stream && !stream->file.reads() && written != length)
        print.err("%s(): Compress error! file \"%s\"", __func__, stream->file.name());
    return written;
}

i32 AaFileGzClose(SAaFileGzStream* stream)
{
    // closeCompressed() uses the stream without a check, so NULL is handled here. The stream is
    // deleted even if the result is -1, so the call must not be repeated.
    if (stream)
        return closeCompressed(__func__, "gzstream", stream);
    printMisuse(__func__, "Given gzip stream pointer is NULL!");
    return -1;
}

bool aaFileGzHasFailed(const SAaFileGzStream* stream)
{
    return stream->failed;
}
