// Opens, closes and syncs streams.
#include "AaAssert.h"
#include "AaFileStreams.h"
#include "AaFilePrint.h"
#include <algorithm>
#include <cstring>

SAaSem* openWithLockSemPtr = nullptr;

static u32 attributesOf(const char* mode)
{
    static constexpr size_t maxLength = 3;
    const size_t length = std::strlen(mode);
    if (length == 0 || length > maxLength)
        return print.fail(0, "%s(): provided mode string is empty or longer than %d.", "aaFileParseAttr",
                          int(maxLength));
    u32 attributes = *mode == 'r'   ? AAFILE_ATTR_READ
                     : *mode == 'w' ? AAFILE_ATTR_WRITE
                     : *mode == 'a' ? AAFILE_ATTR_APPEND
                                    : 0;
    for (const char* letter = mode + 1; attributes && *letter; ++letter)
        if (*letter == '+')
            attributes |= AAFILE_ATTR_UPDATE;
        else if (*letter != 'b')
            attributes = 0;
    return attributes;
}

u32 aaFileCheckAndConvertMode(const char* function, const char* mode)
{
    if (!mode || !*mode)
        return print.fail(0, "%s(): provided mode is NULL or empty!", function);
    const u32 attributes = attributesOf(mode);
    if (!attributes)
        print.err("%s(): aaFileParseAttr() failed, (attr=0, \"invalid mode\")", function);
    return attributes;
}

SAaFileStream* aaFileOpen(const char* function, const char* path, const char* mode, u32 attributes,
                          int* error, const AaFilePlace& place)
{
    AA_ASSERT(0 != function);
    AA_ASSERT(0 != attributes);
    if (path && mode)
        print.dbg("%s() [ENTRY]: path = \"%s\", mode = \"%s\"", function, path, mode);
    AaCancelGuard whole;
    const SAaFileVolumeOperations& volume = place.operations();
    const u32 size = std::max<u32>(volume.streamSize, sizeof(SAaFileStream));
    auto* stream = static_cast<SAaFileStream*>(AaMemAlloc(AAMEM_POOL_BDM, size));
    if (!stream)
        return print.fail(nullptr, "%s(): Memory allocation failed while opening path \"%s\"!", function,
                          path ? path : "");
    std::memset(static_cast<void*>(stream), 0, size);
    if (!volume.open(place.mountPath, stream, aaFileSkipSlashes(place.relative), mode, attributes, error))
        AaMemUnRef(&stream);
    if (path && mode) {
        if (stream)
            print.dbg("%s() [EXIT]: stream %p opened with mode \"%s\" for file \"%s\"", function,
                      static_cast<void*>(stream), mode, path);
        else
            print.dbg("%s() [EXIT]: failed to open stream with mode \"%s\" for file \"%s\"", function, mode,
                      path);
    }
    return stream;
}

static SAaFileStream* openPath(const char* function, const char* path, const char* mode, int* error)
{
    AaFilePlace place;
    if (aaFileCheckGivenPath(function, path, place))
        return nullptr;
    const u32 attributes = aaFileCheckAndConvertMode(function, mode);
    if (!attributes)
        return print.fail(nullptr, "%s(): Provided mode \"%s\" is invalid!", function, shown(mode));
    return aaFileOpen(function, path, mode, attributes, error, place);
}

SAaFileStream* AaFileOpen(const char* path, const char* mode)
{
    const AaCancelGuard whole;
    SAaFileStream* stream = openPath(__func__, path, mode, nullptr);
    traceCallstack(__func__);
    print.dbg("%s() [EXIT]: %s", __func__, outcome(stream));
    return stream;
}

SAaFileStream* AaFileOpenErrno(const char* path, const char* mode, int* error)
{
    const AaCancelGuard whole;
    if (error)
        *error = 0;
    SAaFileStream* stream = openPath(__func__, path, mode, error);
    traceCallstack(__func__);
    print.dbg("%s(): [EXIT]: %s", __func__, outcome(stream));
    return stream;
}

int aaFileSync(SAaFileStream* stream)
{
    AA_ASSERT(stream->operations != 0);
    AA_ASSERT(stream->filePtr != 0);
    auto failed = [stream](const char* what) {
        print.wrn("%s(): Could not %s stream for file %s fd %d attr %d.", "aaFileSync", what, stream->absPath,
                  fileno(stream->filePtr), int(stream->attributes));
        return -1;
    };
    int result = 0;
    if (stream->operations->flush.load(std::memory_order_relaxed)(stream))
        result = failed("flush");
    if (stream->attributes & AAFILE_ATTR_WRITABLE)
        if (stream->operations->sync.load(std::memory_order_relaxed)(stream))
            result = failed("sync");
    return result;
}

static int removeLockFile(const SAaFileStream* stream)
{
    AaFileLockFileGuard guard;
    if (aaFileVolumes[stream->volume].operations->remove(stream->lockFileName) == EAaFileRet_Ok)
        return 0;
    return print.fail(-1, "%s(): Could not remove lock file %s!", "aaFileClose", stream->lockFileName);
}

int aaFileClose(SAaFileStream* stream, bool removeLock)
{
    AA_ASSERT(stream != 0);
    AaCancelGuard whole;
    int result = aaFileSync(stream);
    if (stream->operations->close.load(std::memory_order_relaxed)(stream))
        result = -1;
    if (stream->lockFileName) {
        if (removeLock && removeLockFile(stream))
            result = -1;
        AaMemUnRef(&stream->lockFileName);
    }
    AaMemUnRef(&stream);
    return result;
}

int AaFileClose(SAaFileStream* stream)
{
    const AaCancelGuard whole;
    if (!stream)
        return print.fail(-1, "%s(): input parameter check failed! (stream=GLO_NULL)", __func__);
    print.dbg("%s() [ENTRY]: stream = %p file = %s", __func__, static_cast<void*>(stream), stream->absPath);
    const int result = aaFileClose(stream, true);
    traceCallstack(__func__);
    print.dbg("%s() [EXIT]: %s", __func__, outcome(result == 0));
    return result;
}
