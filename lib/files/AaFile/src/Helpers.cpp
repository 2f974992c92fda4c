#include "AaFileHelpers.h"
#include "AaFileVolumes.h"
#include "Print.h"
#include <cerrno>
#include <cstring>

bool aaFileIsFiletype(const char* path, AaFileType type)
{
    static constexpr mode_t modes[] = {S_IFREG, S_IFDIR, S_IFCHR, S_IFBLK, S_IFIFO, S_IFLNK, S_IFSOCK};
    const AaFileText native(AaFileGetAbsPath(path));
    if (!native) {
        print.err("%s(): AaFileGetAbsPath() failed for path=\"%s\", longPath=GLO_NULL", __func__,
                  path ? path : "(null)");
        return false;
    }
    struct stat status;
    if (lstat(native.get(), &status)) {
        const int error = errno;
        print.err("%s(): lstat failed on file=\"%s\", (errno=%d, %s)", __func__, native.get(), error,
                  strerror(error));
        return false;
    }
    const bool result = (status.st_mode & S_IFMT) == modes[size_t(type)];
    print.dbg("%s(): For _type=%u of \"%s\" retVal=%u", __func__, u32(type), path, result);
    return result;
}

i64 aaFileGetDirSize(const char* path)
{
    SAaFileDirNode** entries = nullptr;
    u32 count = 0;
    if (const EAaFileRet result = AaFileListDirExt(&entries, &count, path, true)) {
        print.inf("%s: AaFileListDirExt failed, reason=%d !", __func__, result);
        return -1;
    }
    i64 size = 0;
    for (u32 i = 0; i < count; ++i)
        size += i64(entries[i]->stat.size);
    AaFileFreeListDirArray(&entries);
    return size;
}

EAaFileRet aaFileConvertStat(const struct stat* native, SAaFileStat* stat)
{
    if (!native || !stat) {
        print.err("%s(): NULL pointer to %s!", __func__, native ? "abstractStat" : "posixStat");
        return EAaFileRet_InvalidParameter;
    }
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
