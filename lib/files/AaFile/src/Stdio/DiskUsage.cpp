/*
 * Answers whether a folder is a mount point and how much disk space a file takes up. Both
 * questions are settled with stat on a native path, and the public functions wrap the helpers with
 * debug prints on entry and exit. Failures are logged and returned as 2 for the mount question and
 * as -1 for sizes.
 */
#include "AaFilePrint.h"
#include "Stdio.h"
#include <cerrno>
#include <climits>
#include <cstdio>
#include <sys/stat.h>

static u32 isMountPoint(const char* function, const char* path)
{
    // Differs from the 0 and 1 of the comparison at the end, so callers must not treat the result
    // as a plain bool.
    static constexpr u32 unknown = 2;
    const AaFileText native(AaFileGetAbsPath(path));
    if (!native)
        return print.fail(unknown, "%s(): AaFileGetAbsPath() failed, provided path \"%s\" is incorrect!",
                          function, shown(path));
    struct stat own, parent;
    if (stat(native.get(), &own))
        return print.fail(unknown, "%s(): Stat failed on provided path \"%s\"!", function, path);
    if (!S_ISDIR(own.st_mode))
        return print.fail(unknown, "%s(): Provided path \"%s\" is not a directory!", function, path);
    char parentPath[PATH_MAX];
    const int length = snprintf(parentPath, sizeof parentPath, "%s/..", native.get());
    // snprintf returns the length without the terminating zero. A length equal to the buffer's
    // size is therefore already cut off.
    if (length >= int(sizeof parentPath))
        return print.fail(unknown, "%s(): parentPath is truncated! (snprintf() returned %d > %d)", function,
                          length, int(sizeof parentPath));
    if (stat(parentPath, &parent))
        return print.fail(unknown, "%s(): Stat failed on parent path \"%s\"!", function, parentPath);
    // A mounted file system has another device number than the folder above it. The root has no
    // folder above, so "/.." is "/" itself, which the equal inode numbers show.
    return own.st_dev != parent.st_dev || own.st_ino == parent.st_ino;
}

u32 AaFileIsFsMounted(const char* path)
{
    print.dbg("%s() [ENTRY]: path = \"%s\"", __func__, shown(path));
    const u32 result = isMountPoint(__func__, path);
    print.dbg("%s() [EXIT]: retVal=%u for path=\"%s\"", __func__, result, shown(path));
    return result;
}

static i64 usedDiskSize(const char* nativePath)
{
    static constexpr i64 blockSize = 512;
    struct stat status;
    // st_blocks counts units of 512 bytes, whatever block size the file system uses. A file of 1
    // byte that occupies 8 units gives 4096, and a file with holes can give less than its length.
    if (stat(nativePath, &status) == 0)
        return status.st_blocks * blockSize;
    return print.fail(-1, "%s(): Can not execute stat() for \"%s\", errno=%d (reason: %m)",
                      "aaFileGetUsedDiskSizeOfAbsFileName", nativePath, errno);
}

static const char* shortOutcome(i64 size)
{
    return size < 0 ? "FAILED" : "SUCCES";
}

i64 AaFileGetUsedDiskSize(SAaFileStream* stream)
{
    if (!stream)
        return print.fail(-1, "%s(): Given stream pointer is NULL.", __func__);
    const int fd = fileno(stream->filePtr);
    print.dbg("%s() [ENTRY]: stream = %p, file \"%s\", fd = %d", __func__, static_cast<void*>(stream),
              stream->absPath, fd);
    // The lookup goes by path, and the descriptor is only printed. Data still in stdio's buffer
    // has no blocks yet and may be missing from the result.
    const i64 size = usedDiskSize(stream->absPath);
    print.dbg("%s() [EXIT]: %s, stream = %p, file \"%s\", fd = %d, len = %ld", __func__, shortOutcome(size),
              static_cast<void*>(stream), stream->absPath, fd, long(size));
    return size;
}

i64 AaFileGetUsedDiskSizeOf(const char* path)
{
    print.dbg("%s() [ENTRY]: path = \"%s\"", __func__, path ? path : "null");
    const AaFileText native(AaFileGetAbsPath(path));
    if (!native)
        print.err("%s(): Can not get absPath for \"%s\"", __func__, path ? path : "null");
    // Without a native path there is nothing to look up, and -1 makes the exit print show a
    // failure.
    const i64 size = native ? usedDiskSize(native.get()) : -1;
    print.dbg("%s() [EXIT]: %s, path = \"%s\", len = %ld", __func__, shortOutcome(size), path ? path : "null",
              long(size));
    return size;
}
