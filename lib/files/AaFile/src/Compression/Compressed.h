// The common parts of gzip and xz streams: opening, the file that holds the compressed bytes, and reports of
// misuse.
#pragma once
#include "AaFileStreams.h"
#include "AaFilePrint.h"
#include <new>
#include <string>

using AaFileBytes = std::unique_ptr<u8, AaMemRelease>;
// Returns NULL if there is no memory, or if size exceeds that of the largest block.
AaFileBytes compressedBuffer(u64 size);

constexpr u32 defaultBufferSize = 16384;
constexpr u32 defaultXzPreset = 6, maxXzPreset = 9;
constexpr std::string_view aaXzMagicHeader{"\xFD"
                                           "7zXZ\0",
                                           6};
constexpr std::string_view gzMagicHeader = "\x1F\x8B";

// Both report a caller's mistake; printMisuse also prints it.
void raiseMisuse(const char* function, const char* what);
void printMisuse(const char* function, const char* format, ...) AA_PRINTF(2, 3);

// The arguments of an open call. isGood() checks them and sets the last two fields.
struct CompressedOpening {
    const char* function;
    const char* path;
    const char* mode;
    u32 bufferSize;
    u32 attributes = 0; // AAFILE_ATTR_READ or AAFILE_ATTR_WRITE
    AaFilePlace place;

    bool isGood(); // reports a mistake
    bool reads() const { return attributes == AAFILE_ATTR_READ; }
    SAaFileStream* open() const;
};

// The file that holds the compressed bytes.
struct CompressedFile {
    SAaFileStream* stream = nullptr;

    bool reads() const { return stream->attributes == AAFILE_ATTR_READ; }
    const char* name() const { return stream->absPath; }
    bool write(const u8* data, size_t size) { return AaFileWrite(data, 1, size, stream) == size; }
    // Sets ended or failed if it returns less than size bytes.
    u32 read(u8* buffer, u32 size, bool& ended, bool& failed);
    bool close();
};

// Stream has the member file and the function start(opening, further...). The file is opened last, so that a
// failure before leaves it unchanged.
template <class Stream, class... Further>
Stream* openCompressed(CompressedOpening opening, Further... further)
{
    AaCancelGuard whole;
    std::unique_ptr<Stream> stream;
    if (opening.isGood()) {
        stream.reset(new (std::nothrow) Stream);
        if (!stream || !stream->start(opening, further...) || !(stream->file.stream = opening.open()))
            stream.reset();
        if (stream)
            print.dbg("%s() [EXIT]: stream %p opened with mode \"%s\" for file \"%s\"", opening.function,
                      static_cast<void*>(stream.get()), opening.mode, opening.path);
        else
            print.dbg("%s() [EXIT]: failed to open stream with mode \"%s\" for file \"%s\"", opening.function,
                      opening.mode, opening.path);
    }
    traceCallstack(opening.function);
    print.dbg("%s() [EXIT]: %s", opening.function, outcome(stream != nullptr));
    return stream.release();
}

// kind is "gzip" or "xz".
template <class Stream>
u32 readCompressed(const char* function, const char* kind, void* buffer, u32 length, Stream* stream)
{
    if (!buffer || !stream) {
        printMisuse(function, "pointer to output buffer or %s stream is NULL!", kind);
        return 0;
    }
    if (!stream->file.reads()) {
        print.err("%s(): stream was not opened for read mode! file \"%s\"", function, stream->file.name());
        raiseMisuse(function, "Invalid stream. Check previous ERR logs!");
        return 0;
    }
    return stream->read(static_cast<u8*>(buffer), length);
}

template <class Stream>
u32 writeCompressed(const char* function, const char* kind, const void* buffer, u32 length, Stream* stream)
{
    if (!buffer || !stream) {
        printMisuse(function, "pointer to input buffer or %s stream is NULL!", kind);
        return 0;
    }
    if (stream->file.reads()) {
        print.err("%s(): %s stream was not opened for write mode! file \"%s\"", function, kind,
                  stream->file.name());
        raiseMisuse(function, "stream was not opened for write mode!");
        return 0;
    }
    return stream->write(static_cast<const u8*>(buffer), length);
}

// Writes the rest of the data, closes the file and releases the stream. Returns 0 or -1.
template <class Stream>
i32 closeCompressed(const char* function, const char* kind, Stream* stream)
{
    AaCancelGuard whole;
    print.dbg("%s() [ENTRY]: %s %p", function, kind, static_cast<void*>(stream));
    const bool finished = stream->finish();
    const std::string name = stream->file.name();
    const bool closed = stream->file.close();
    if (!closed)
        Stream::tellNotClosed(function, name.c_str());
    delete stream;
    traceCallstack(function);
    print.dbg("%s() [EXIT]: %s", function, outcome(finished && closed));
    return finished && closed ? 0 : -1;
}
