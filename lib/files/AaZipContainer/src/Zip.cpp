// Lets minizip use the streams of the file service.
#include "AaFileHelpers.h"
#include "AaSysTime.h"
#include "AaZip.h"
#include "Container.h"
#include <minizip/zip.h>

// Routes minizip's file access through AaFile streams and wraps its archive calls. AaZipOpen fills
// a callback table and passes it to zipOpen2, which copies it; later calls on the archive reach
// the stream through these callbacks. The wrappers return minizip's results unchanged. The
// constants of AaZip.h are handed over without translation, so the build must fail here if their
// values differ.
static_assert(AAZIP_CREATE == APPEND_STATUS_CREATE && AAZIP_CREATE_AFTER == APPEND_STATUS_CREATEAFTER &&
              AAZIP_ADD == APPEND_STATUS_ADDINZIP && AAZIP_DEFLATED == Z_DEFLATED);

static SAaFileStream* file(void* stream)
{
    return static_cast<SAaFileStream*>(stream);
}

static void* openFile(void*, const char* path, int mode)
{
    // Reading is tested first, because minizip opens archives for reading with READ and EXISTING
    // together: 5 & 3 is 1, hence "rb". Adding to an archive sets both access bits and EXISTING
    // (7) and gives "r+b"; creating one (11) gives "wb".
    const char* text = (mode & ZLIB_FILEFUNC_MODE_READWRITEFILTER) == ZLIB_FILEFUNC_MODE_READ ? "rb"
                       : mode & ZLIB_FILEFUNC_MODE_EXISTING                                   ? "r+b"
                       : mode & ZLIB_FILEFUNC_MODE_CREATE                                     ? "wb"
                                                                                              : nullptr;
    // Seeking is required, since minizip returns to a member's header to fill in the checksum and
    // sizes.
    return path && text && aaFileIsSeekInVolumePossible(path) && !aaFileIsSpecial(path)
               ? AaFileOpen(path, text)
               : nullptr;
}

static long seekFile(void*, void* stream, uLong offset, int origin)
{
    switch (origin) {
    case ZLIB_FILEFUNC_SEEK_CUR:
        return AaFileSeek(file(stream), long(offset), AAFILE_SEEK_CUR);
    case ZLIB_FILEFUNC_SEEK_END:
        return AaFileSeek(file(stream), long(offset), AAFILE_SEEK_END);
    // The offset does not pass through long, so 3000000000 stays positive even where long has 32
    // bits.
    case ZLIB_FILEFUNC_SEEK_SET:
        return AaFileSeek(file(stream), i64(offset), AAFILE_SEEK_SET);
    }
    return -1;
}

void AaZipFillAaFileFunction(zlib_filefunc_def* callbacks)
{
    if (!callbacks)
        return;
    *callbacks = {
        .zopen_file = openFile,
        .zread_file = [](void*, void* stream, void* buffer, uLong size) -> uLong {
            return AaFileRead(buffer, 1, size, file(stream));
        },
        .zwrite_file = [](void*, void* stream, const void* buffer, uLong size) -> uLong {
            return AaFileWrite(buffer, 1, size, file(stream));
        },
        .ztell_file = [](void*, void* stream) -> long { return AaFileTell(file(stream)); },
        .zseek_file = seekFile,
        .zclose_file = [](void*, void* stream) { return AaFileClose(file(stream)); },
        .zerror_file = [](void*, void*) { return 0; },
    };
}

// Each call is guarded, because minizip can't handle a thread that ends inside a callback.
zipFile AaZipOpen(const char* path, int append)
{
    const AaCancelGuard whole;
    zlib_filefunc_def callbacks;
    AaZipFillAaFileFunction(&callbacks);
    return zipOpen2(path, append, nullptr, &callbacks);
}

int openMember(zipFile archive, const char* name, int method, int level, bool isLarge)
{
    const AaCancelGuard whole;
    zip_fileinfo information = {};
    // Without a clock reading the date fields stay 0, and the member is still added.
    if (SAaTime now; AaLocalTimeGet(&now) == EAaSysTimeRetVal_NoError) {
        tm_zip& date = information.tmz_date;
        date.tm_sec = now.second;
        date.tm_min = now.minute;
        date.tm_hour = now.hour;
        date.tm_mday = now.day;
        // minizip counts months from 0, so December, 12, becomes 11.
        date.tm_mon = now.month - 1;
        date.tm_year = now.year;
    }
    return zipOpenNewFileInZip64(archive, name, &information, nullptr, 0, nullptr, 0, nullptr, method, level,
                                 isLarge);
}

int AaZipOpenNewFileInZip(zipFile archive, const char* name, int method, int level)
{
    // Members opened here get no 64-bit size fields; addFile calls openMember itself to choose
    // them for large files.
    return openMember(archive, name, method, level, false);
}

int AaZipWrite(zipFile archive, const void* buffer, u32 length)
{
    const AaCancelGuard whole;
    return zipWriteInFileInZip(archive, buffer, length);
}

int AaZipCloseFileInZip(zipFile archive)
{
    const AaCancelGuard whole;
    return zipCloseFileInZip(archive);
}

int AaZipClose(zipFile archive)
{
    const AaCancelGuard whole;
    // Writes the archive's directory and releases the archive, so the handle must not be used
    // afterwards.
    return zipClose(archive, nullptr);
}
