#include "AaFileHelpers.h"
#include "AaFileStreams.h"
#include "AaFilePrint.h"
#include <cerrno>
#include <cstring>

bool aaFileIsFiletype(const char* path, AaFileType type)
{
    static constexpr mode_t modes[] = {S_IFREG, S_IFDIR, S_IFCHR, S_IFBLK, S_IFIFO, S_IFLNK, S_IFSOCK};
    const AaFileText native(AaFileGetAbsPath(path));
    if (!native)
        return print.fail(false, "%s(): AaFileGetAbsPath() failed for path=\"%s\", longPath=GLO_NULL",
                          __func__, shown(path));
    struct stat status;
    if (lstat(native.get(), &status)) {
        const int error = errno;
        return print.fail(false, "%s(): lstat failed on file=\"%s\", (errno=%d, %s)", __func__, native.get(),
                          error, strerror(error));
    }
    const bool result = (status.st_mode & S_IFMT) == modes[size_t(type)];
    print.dbg("%s(): For _type=%u of \"%s\" retVal=%u", __func__, u32(type), path, result);
    return result;
}

i64 aaFileGetDirSize(const char* path)
{
    AaFileEntries entries;
    if (const EAaFileRet result = AaFileListDirExt(&entries.array, &entries.count, path, true)) {
        print.inf("%s: AaFileListDirExt failed, reason=%d !", __func__, result);
        return -1;
    }
    i64 size = 0;
    for (const SAaFileDirNode* entry : entries.all())
        size += i64(entry->stat.size);
    return size;
}

EAaFileRet aaFileConvertStat(const struct stat* native, SAaFileStat* stat)
{
    if (!native || !stat)
        return print.fail(EAaFileRet_InvalidParameter, "%s(): NULL pointer to %s!", __func__,
                          native ? "abstractStat" : "posixStat");
    *stat = {.mode = native->st_mode,
             .links = u32(native->st_nlink),
             .uid = native->st_uid,
             .gid = native->st_gid,
             .size = u64(native->st_size),
             .modificationTime = native->st_mtime};
    return EAaFileRet_Ok;
}

bool aaFileIsSeekInVolumePossible(const char* path)
{
    if (!path || !*path) {
        print.wrn("%s: Input parameter check failed. filePath is NULL or empty", __func__);
        return false;
    }
    AaFilePlace place;
    if (aaFileParsePrefix(path, place) && place.volume != EAaFileVolume_Safe)
        return true;
    print.wrn("%s: volume \"%.*s\" is either unknown or does not allow SEEK operation!", __func__,
              int(std::min<size_t>(size_t(place.relative - path), 239)), path);
    return false;
}

bool aaFileIsEncrypted(const char* path)
{
    AaFilePlace place;
    return path && *path && aaFileParsePrefix(path, place) && place.volume == EAaFileVolume_Safe;
}

static bool statusOf(const char* path, struct stat& status)
{
    AaFilePlace place;
    if (!path || !aaFileParsePrefix(path, place))
        return false;
    const AaFileText native = aaFileJoin(place.mountPath, aaFileSkipSlashes(place.relative));
    return native && stat(native.get(), &status) == 0;
}

bool aaFileIsSpecial(const char* path)
{
    struct stat status;
    return statusOf(path, status) && !S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode);
}

bool aaFileIsSameFile(const char* first, const char* second)
{
    struct stat one, other;
    return statusOf(first, one) && statusOf(second, other) && one.st_dev == other.st_dev &&
           one.st_ino == other.st_ino;
}

bool aaFileHasFailed(const SAaFileStream* stream)
{
    return stream->failed || ferror(stream->filePtr);
}
