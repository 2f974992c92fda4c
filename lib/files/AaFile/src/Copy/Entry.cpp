#include "Entry.h"
#include "AaDescriptor.h"
#include "AaFileCopy.h"
#include "AaFileEnclosure.h"
#include "AaFileVolumes.h"
#include "AaFileWriteLock.h"
#include "AaFilePrint.h"
#include <climits>
#include <fcntl.h>
#include <functional>
#include <string>
#include <sys/stat.h>

namespace {

// With these flags, the open returns even if a FIFO has replaced the file since the last check.
constexpr int openFlags = O_CLOEXEC | O_NONBLOCK | O_NOCTTY;

bool aligned(int result, const char* function, const char* what, const char* call, const char* path)
{
    if (result == 0)
        return true;
    const Failure failure;
    const bool isUnsupported = failure.error == ENOSYS;
    print(isUnsupported ? Dbg : Wrn, "%s(): could not align %s (%s %s()) on %s! Reason: %s (errno %d)",
          function, what, isUnsupported ? "file system does not support" : "failed", call, path,
          failure.reason, failure.error);
    return false;
}

// changeMode and changeOwner are chmod and chown with the copy as their first argument.
EAaFileRet align(const char* function, const char* path, mode_t mode, const SAaFileStat& status,
                 bool preserve, auto changeMode, auto changeOwner)
{
    if (!aligned(changeMode(mode), "aaFileChmod", "mode", "chmod", path))
        print.dbg("%s(): could not set mode of file \"%s\" to %o", function, path, mode);
    if (!preserve || aligned(changeOwner(status.uid, status.gid), "aaFileChown", "ownership", "chown", path))
        return EAaFileRet_Ok;
    print.dbg("%s(): could not set ownership of file \"%s\" to UID=%u GID=%u", function, path, status.uid,
              status.gid);
    return EAaFileRet_AttributeError;
}

// Call this before the destination is truncated or removed.
bool areDistinct(const char* function, const char* source, const char* destination,
                 int (*look)(const char*, struct stat*))
{
    struct stat from, to;
    if (look(source, &from) || look(destination, &to) || from.st_dev != to.st_dev || from.st_ino != to.st_ino)
        return true;
    return print.fail(false, "%s(): Source \"%s\" and destination \"%s\" are the same file!", function,
                      source, destination);
}

bool isRegularOrMissing(const char* function, const char* path)
{
    struct stat status;
    if (stat(path, &status) || S_ISREG(status.st_mode))
        return true;
    return print.fail(false, "%s(): \"%s\" is not a regular file!", function, path);
}

bool canCopyData(const char* function, const char* source, const char* destination)
{
    return isRegularOrMissing(function, source) && isRegularOrMissing(function, destination) &&
           areDistinct(function, source, destination, stat);
}

struct Transfer {
    i64 total = 0;
    ssize_t lastRead = 0; // -1 after a read error; above 0 if that many bytes could not be stored

    Transfer(int from, int to, char* buffer, size_t size)
    {
        while ((lastRead = TEMP_FAILURE_RETRY(read(from, buffer, size))) > 0 &&
               aaWriteAll(to, buffer, size_t(lastRead)))
            total += lastRead;
    }
};

EAaFileRet copyLink(const char* function, const char* source, const char* destination)
{
    auto failed = [function](const char* what, const char* path) {
        const Failure failure;
        print.err("%s(): failed to %s \"%s\"! Reason: %s (errno = %d)", function, what, path, failure.reason,
                  failure.error);
        return failure.error;
    };
    std::string target(PATH_MAX, '\0');
    if (readlink(source, target.data(), target.size() - 1) < 0)
        return failed("read target path from symbolic link", source) == ENOENT ? EAaFileRet_NotFound
                                                                               : EAaFileRet_Error;
    if (!areDistinct(function, source, destination, lstat))
        return EAaFileRet_Error;
    if (struct stat old; lstat(destination, &old) == 0 && S_ISLNK(old.st_mode)) {
        if (unlink(destination)) {
            failed("remove a pre-existing symlink", destination);
            return EAaFileRet_Error;
        }
        print.inf("%s(): removed a pre-existing symlink \"%s\".", function, destination);
    }
    if (symlink(target.c_str(), destination) == 0) {
        if (aaFileIsLinkOfArchive(source))
            aaFileMarkLinkOfArchive(destination);
        return EAaFileRet_Ok;
    }
    failed("create symbolic link", destination);
    return EAaFileRet_Error;
}

EAaFileRet copyData(const char* function, const char* source, const char* destination,
                    const SAaFileStat& status, bool preserve)
{
    static constexpr u32 bufferSize = 128 * 1024;
    if (!canCopyData(function, source, destination))
        return EAaFileRet_Error;
    const AaFileText buffer(static_cast<char*>(AaMemAlloc(AAMEM_POOL_BDM, bufferSize)));
    if (!buffer)
        return print.fail(EAaFileRet_Error, "%s(): AaMemAlloc() failed to allocate %d bytes", function,
                          int(bufferSize));
    AaDescriptor from(open(source, O_RDONLY | openFlags));
    if (!from) {
        const Failure failure;
        print.err("%s(): Open \"%s\" failed. Reason: %s (errno = %d)", function, source, failure.reason,
                  failure.error);
        return failure.error == ENOENT ? EAaFileRet_NotFound : EAaFileRet_Error;
    }
    // Leave out the set-id bits. Otherwise, a copied program of another user would run with the rights of the
    // user who copies it.
    const mode_t mode = status.mode & ACCESSPERMS;
    AaDescriptor to(open(destination, O_WRONLY | O_CREAT | O_TRUNC | openFlags, mode));
    if (!to) {
        const Failure failure;
        return print.fail(EAaFileRet_Error,
                          "%s(): Failed to open \"%s\" with mode %o. Reason: %s (errno = %d)", function,
                          destination, status.mode, failure.reason, failure.error);
    }
    const Transfer transfer(from.get(), to.get(), buffer.get(), bufferSize);
    EAaFileRet result = EAaFileRet_Error;
    if (transfer.lastRead)
        print.err("%s(): read/write error occurred while copying \"%s\" to \"%s\"! (nread=%zd, nwrite=%zd)",
                  function, source, destination, transfer.lastRead, ssize_t(-1));
    else
        result = align(function, destination, mode, status, preserve, std::bind_front(fchmod, to.get()),
                       std::bind_front(fchown, to.get()));
    auto close = [function](AaDescriptor& file, const char* role, const char* path) {
        if (file.close())
            return true;
        const Failure failure;
        return print.fail(false, "%s(): close failed on %s file stream (%s)! Reason: %s (errno = %d)",
                          function, role, path, failure.reason, failure.error);
    };
    if (!close(to, "destination", destination))
        result = EAaFileRet_Error;
    close(from, "source", source);
    print.dbg("%s() [EXIT]: %ld bytes written from source %s to destination %s", function,
              long(transfer.total), source, destination);
    return result;
}

bool aaFileNativeAlignPermUidGid(int from, int to, const char* source, const char* destination)
{
    auto failed = [](const char* what, const char* path) {
        const Failure failure;
        return print.fail(false, "%s: Failed to %s of \"%s\"! (errno = %d: %s)",
                          "aaFileNativeAlignPermUidGid", what, path, failure.error, failure.reason);
    };
    struct stat status;
    if (fstat(from, &status))
        return failed("get stat information", source);
    if (fchown(to, status.st_uid, status.st_gid))
        return failed("align ownership", destination);
    return fchmod(to, status.st_mode & ALLPERMS) == 0 || failed("align permissions", destination);
}

} // namespace

EAaFileRet copyFile(const char* source, const char* destination, const SAaFileStat& status, bool preserve)
{
    const EAaFileRet result = S_ISLNK(status.mode)
                                  ? copyLink(__func__, source, destination)
                                  : copyData(__func__, source, destination, status, preserve);
    traceCallstack(__func__);
    print.dbg("%s() [EXIT]: %s", __func__, outcome(result == EAaFileRet_Ok));
    return result;
}

EAaFileRet createDirectoryNode(const char* path, const SAaFileStat& status, bool preserve)
{
    const mode_t mode = status.mode & ALLPERMS;
    if (mkdir(path, mode)) {
        const Failure failure;
        if (failure.error == ENOENT)
            return print.fail(EAaFileRet_NotFound,
                              "%s(): Some directory in the path %s does not exist. Reason %s (errno %d)",
                              __func__, path, failure.reason, failure.error);
        if (failure.error != EEXIST)
            return print.fail(EAaFileRet_Error, "%s(): Could not create directory %s. Reason %s (errno %d)",
                              __func__, path, failure.reason, failure.error);
        struct stat existing;
        if (lstat(path, &existing)) {
            const Failure lookup;
            return print.fail(EAaFileRet_Error, "%s(): Failed call of stat(%s). Reason %s (errno %d)",
                              __func__, path, lookup.reason, lookup.error);
        }
        if (!S_ISDIR(existing.st_mode))
            return print.fail(EAaFileRet_NotDirectory, "%s(): Path %s exists, but it is not a directory.",
                              __func__, path);
        print.dbg("%s(): Found existing directory %s", __func__, path);
    }
    print.dbg("%s(): Created directory %s", __func__, path);
    return align(__func__, path, mode, status, preserve, std::bind_front(chmod, path),
                 std::bind_front(chown, path));
}

bool AaFileNativeCopy(const char* source, const char* destination)
{
    const AaCancelGuard whole;
    if (!source || !destination || !canCopyData(__func__, source, destination))
        return false;
    auto notOpened = [](const char* path, const char* purpose) {
        const Failure failure;
        return print.fail(false, "%s(): Failed to open \"%s\" for %s! (errno = %d: %s)", "AaFileNativeCopy",
                          path, purpose, failure.error, failure.reason);
    };
    const AaDescriptor from(open(source, O_RDONLY | openFlags));
    if (!from)
        return notOpened(source, "reading");
    const AaFileWriteLock lock(destination);
    // Only this user may read the copy until it has the permissions of its source.
    AaDescriptor to(open(destination, O_WRONLY | O_CREAT | O_TRUNC | openFlags, S_IRUSR | S_IWUSR));
    if (!to)
        return notOpened(destination, "writing");
    char buffer[8192];
    const Transfer transfer(from.get(), to.get(), buffer, sizeof buffer);
    if (transfer.lastRead < 0)
        print.err("%s: Failed to read data from \"%s\"!", __func__, source);
    else if (transfer.lastRead > 0)
        print.err("%s: Failed to write data to \"%s\"! (nread = %zu, nwritten = %zu)", __func__, destination,
                  size_t(transfer.lastRead), size_t(0));
    else if (aaFileNativeAlignPermUidGid(from.get(), to.get(), source, destination) && to.close())
        return true;
    unlink(destination);
    return false;
}
