/*
 * Checks the arguments of an open call, opens the file with the compressed bytes, and reads and
 * closes it for the gzip and xz streams. CompressedOpening::isGood() must succeed before open(),
 * because it fills the place and the access bits that open() passes on. CompressedFile then owns
 * the opened stream until close().
 */
#include "Compressed.h"
#include "AaError.h"
#include "AaFileHelpers.h"
#include "AaReport.h"
#include <cstdio>
#include <cstring>
#include <utility>

AaFileBytes compressedBuffer(u64 size)
{
    // A larger size would be cut by the cast: twice a buffer size of 0x80000000 is 0x100000000,
    // which would become 0.
    return AaFileBytes(size <= UINT32_MAX ? static_cast<u8*>(AaMemAlloc(AAMEM_POOL_BDM, u32(size)))
                                          : nullptr);
}

void raiseMisuse(const char* function, const char* what)
{
    char description[128];
    snprintf(description, sizeof description, "%s(): %s", function, what);
    AaErrorExceptionRaise(EAaErrorFatality_NonFatal, aaCodeFileCompression, nullptr, 0, description,
                          "AaFileUtilities/src/AaFileCompression", __LINE__);
}

void printMisuse(const char* function, const char* format, ...)
{
    char what[96];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(what, sizeof what, format, arguments);
    va_end(arguments);
    print.err("%s(): %s", function, what);
    raiseMisuse(function, what);
}

bool CompressedOpening::isGood()
{
    if (aaFileCheckPathPortable(function, path, place)) {
        raiseMisuse(function, "Invalid path. Check previous ERR logs.");
        return false;
    }
    attributes = aaFileCheckAndConvertMode(function, mode);
    // Compares the whole value, so a mode that sets several access bits is refused too. For 0, the
    // mode check has already printed its error.
    if (attributes != AAFILE_ATTR_READ && attributes != AAFILE_ATTR_WRITE) {
        if (attributes)
            print.err(
                "%s(): Invalid mode (%s), attr (%d) for file %s. Only READ_ONLY or WRITE_ONLY are allowed.",
                function, mode, int(attributes), path);
        raiseMisuse(function, "Invalid mode. Check previous ERR logs.");
        return false;
    }
    if (bufferSize == 0) {
        print.err("%s(): Given internal buffer size %u is invalid! file \"%s\"", function, bufferSize, path);
        raiseMisuse(function, "Invalid size. Check previous ERR logs.");
        return false;
    }
    print.dbg("%s() [ENTRY]: path = \"%s\", mode = \"%s\"", function, path, mode);
    return true;
}

SAaFileStream* CompressedOpening::open() const
{
    int error = 0;
    SAaFileStream* stream = aaFileOpen(function, nullptr, mode, attributes, &error, place);
    if (!stream)
        print.err("%s(): Could not open file %s with mode %s (errno %d, %s)!", function, path, mode, error,
                  strerror(error));
    return stream;
}

u32 CompressedFile::read(u8* buffer, u32 size, bool& ended, bool& failed)
{
    const u32 count = u32(AaFileRead(buffer, 1, size, stream));
    // A short count alone does not tell the end from an error, so the stream is asked.
    if (count < size)
        (aaFileHasFailed(stream) ? failed : ended) = true;
    return count;
}

bool CompressedFile::close()
{
    // Clears the pointer before the close. The close also releases the text behind name(), so
    // callers copy the name first.
    return aaFileClose(std::exchange(stream, nullptr), true) == 0;
}
