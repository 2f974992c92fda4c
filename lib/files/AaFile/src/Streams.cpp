// The calls on open streams. Each checks its arguments and then calls the back end directly, without copying
// or locking.
#include "AaAssert.h"
#include "AaFileHelpers.h"
#include "AaFilePrint.h"
#include "AaFileStreams.h"
#include <cerrno>
#include <cstring>
#include <unistd.h>

// The operation of the stream's back end.
#define OPERATION(stream, name)                                                                              \
    (AA_ASSERT(stream->operations != 0), stream->operations->name.load(std::memory_order_relaxed))

static int descriptor(const SAaFileStream* stream)
{
    return stream->filePtr ? fileno(stream->filePtr) : -1;
}

static bool forbids(const SAaFileStream* stream, u32 needed)
{
    return stream->attributes && !(stream->attributes & needed);
}

[[gnu::cold, gnu::noinline]] static size_t refuseTransfer(const char* function)
{
    return print.fail(0, "%s(): input parameter check failed! (stream=GLO_NULL or ptr=GLO_NULL)", function);
}

[[gnu::cold, gnu::noinline]] static int refuseNull(const char* function)
{
    return print.fail(-1, "%s(): input parameter check failed! (stream=GLO_NULL)", function);
}

[[gnu::cold, gnu::noinline]] static size_t refuseRead(const SAaFileStream* stream)
{
    return print.fail(0, "%s(): Reading is not allowed from this stream. (file %s fd %d)", "AaFileRead",
                      stream->absPath, descriptor(stream));
}

[[gnu::cold, gnu::noinline]] static size_t refuseWrite()
{
    return print.fail(0, "%s(): Writing is not allowed to this stream.", "AaFileWrite");
}

size_t AaFileRead(void* buffer, size_t size, size_t count, SAaFileStream* stream)
{
    if (!stream || !buffer) [[unlikely]]
        return refuseTransfer(__func__);
    if (forbids(stream, AAFILE_ATTR_READ | AAFILE_ATTR_UPDATE)) [[unlikely]]
        return refuseRead(stream);
    return OPERATION(stream, read)(buffer, size, count, stream);
}

size_t AaFileWrite(const void* buffer, size_t size, size_t count, SAaFileStream* stream)
{
    if (!stream || !buffer) [[unlikely]]
        return refuseTransfer(__func__);
    if (forbids(stream, AAFILE_ATTR_WRITABLE)) [[unlikely]]
        return refuseWrite();
    return OPERATION(stream, write)(buffer, size, count, stream);
}

char* AaFileReadLine(char* buffer, size_t size, SAaFileStream* stream)
{
    if (!buffer || !stream)
        return print.fail(nullptr, "%s(): input parameters check failed! (stream=GLO_NULL or buf=GLO_NULL)",
                          __func__);
    if (size == 0) // no room for an empty text
        return nullptr;
    char* end = buffer;
    for (; end != buffer + size - 1; ++end) {
        if (AaFileRead(end, 1, 1, stream) != 1) {
            *end = '\0';
            return nullptr;
        }
        if (*end == '\n') {
            ++end;
            break;
        }
    }
    *end = '\0';
    return buffer;
}

int AaFileSeek(SAaFileStream* stream, i64 offset, int origin)
{
    if (!stream)
        return refuseNull(__func__);
    if (u32(origin) > AAFILE_SEEK_SET)
        return print.fail(-1, "%s(): Parameter whence %d is invalid. (file %s fd %d)", __func__, origin,
                          stream->absPath, descriptor(stream));
    return OPERATION(stream, seek)(stream, offset, origin);
}

i64 AaFileTell(SAaFileStream* stream)
{
    return stream ? OPERATION(stream, tell)(stream) : refuseNull(__func__);
}

int AaFileFlush(SAaFileStream* stream)
{
    if (!stream)
        return refuseNull(__func__);
    AA_ASSERT(stream->filePtr != 0);
    if (OPERATION(stream, flush)(stream) == 0)
        return 0;
    print.wrn("%s(): Could not flush stream (file %s, fd %d).", __func__, stream->absPath,
              descriptor(stream));
    return -1;
}

int AaFileSync(SAaFileStream* stream)
{
    if (!stream)
        return refuseNull(__func__);
    print.dbg("%s() [ENTRY]: stream = %p", __func__, static_cast<void*>(stream));
    const int result = aaFileSync(stream);
    traceCallstack(__func__);
    print.dbg("%s() [EXIT]: %s", __func__, outcome(result == 0));
    return result;
}

int AaFileFlushAll(void)
{
    if (fflush(nullptr) == 0)
        return 0;
    const int error = errno;
    print.wrn("%s(): fflush() failed! (errno=%d, %s)", __func__, error, strerror(error));
    return -1;
}

int AaFileSyncAll(void)
{
    print.dbg("%s() [ENTRY]", __func__);
    const int result = fflush(nullptr) ? -1 : 0;
    const int error = errno;
    if (result)
        print.wrn("%s(): fflush(NULL) failed! Reason: %s (errno %d)", __func__, strerror(error), error);
    sync();
    traceCallstack(__func__);
    print.dbg("%s() [EXIT]: %s", __func__, outcome(result == 0));
    return result;
}

i64 AaFileGetSize(SAaFileStream* stream)
{
    if (!stream)
        return refuseNull(__func__);
    print.dbg("%s() [ENTRY]: stream = %p file %s fd %d", __func__, static_cast<void*>(stream),
              stream->absPath, descriptor(stream));
    i64 size = -1;
    if (const auto getSize = OPERATION(stream, getSize))
        size = getSize(stream);
    else
        print.err("%s(): Function is not implemented for this volume or stream type!", __func__);
    traceCallstack(__func__);
    print.dbg("%s(): [EXIT]: stream = %p file %s fd %d len %ld", __func__, static_cast<void*>(stream),
              stream->absPath, descriptor(stream), long(size));
    return size;
}

static i64 sizeOf(const char* function, const char* path, const AaFilePlace& place)
{
    const AaCancelGuard whole;
    if (aaFileIsSpecial(path)) { // opening a FIFO may block forever
        return print.fail(-1, "%s(): \"%s\" is not a regular file!", function, path);
    }
    SAaFileStream* stream = aaFileOpen(function, nullptr, "r", AAFILE_ATTR_READ, nullptr, place);
    if (!stream)
        return print.fail(-1, "%s(): aaFileOpen() failed! (stream=GLO_NULL, path=\"%s\")", function, path);
    const i64 size = AaFileGetSize(stream);
    const int fd = descriptor(stream);
    if (aaFileClose(stream, false) == 0)
        return size;
    return print.fail(-1, "%s(): Could not close stream! file %s fd %d", function, path, fd);
}

i64 AaFileGetSizeOf(const char* path)
{
    AaFilePlace place;
    if (aaFileCheckGivenPath(__func__, path, place))
        return -1;
    print.dbg("%s() [ENTRY]: path = \"%s\"", __func__, path);
    const i64 size = sizeOf(__func__, path, place);
    traceCallstack(__func__);
    print.dbg("%s() [EXIT]: path = \"%s\", len = %ld", __func__, path, long(size));
    return size;
}
