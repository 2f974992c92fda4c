/*
 * Replaces a file by filling a new one beside it and renaming that over the target, so a failure
 * before the rename leaves the old content untouched. If the folder refuses a new file but the
 * target itself is writable, the target is overwritten in place instead. Writing and reading both
 * return 0 or an errno value. Reading accepts regular files only and stops at a size limit.
 */
#include "AaSafeFile.h"
#include "AaDescriptor.h"

#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

// "/f" gives "/", "f" gives "." and "/a/f" gives "/a".
static std::string folderOf(const std::string& path)
{
    auto slash = path.rfind('/');
    return slash == std::string::npos ? "." : slash == 0 ? "/" : path.substr(0, slash);
}

// Creates the new file. Its name contains the id of the writing thread, so that the next writer can remove
// what a killed writer left.
static int openNew(const std::string& target, std::string& path)
{
    const std::string prefix = target + ".new-";
    std::error_code error;
    std::filesystem::directory_iterator entry(folderOf(target), error), end;
    for (; !error && entry != end; entry.increment(error)) {
        const std::string& other = entry->path().native();
        // For "f.new-123" the number after the prefix is 123. A file whose writer still lives is
        // kept, because that writer will rename it.
        if (other.starts_with(prefix) && !aaThreadAlive(pid_t(std::atoi(other.c_str() + prefix.size()))))
            unlink(other.c_str());
    }
    path = prefix + std::to_string(gettid());
    // A leftover under this thread's own id belongs to a living thread for the loop above, and
    // O_EXCL would then fail with EEXIST.
    unlink(path.c_str());
    // Mode 0600 keeps the content private until the final owner and mode are set.
    return open(path.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0600);
}

static int finish(int fd, int error)
{
    // fsync() gives EINVAL for files that cannot be synchronized, which is no failure here. The
    // first error is the one returned.
    if (error == 0 && fsync(fd) != 0 && errno != EINVAL)
        error = errno;
    if (close(fd) != 0 && error == 0)
        error = errno;
    return error;
}

static int writeInPlace(const std::string& path, std::string_view content)
{
    int fd = open(path.c_str(), O_WRONLY | O_CLOEXEC);
    if (fd < 0)
        return errno;
    // Reserve the space first, so that a full disk is reported before any old content is overwritten.
    struct stat present;
    int error = 0;
    if (fstat(fd, &present) == 0 && S_ISREG(present.st_mode) && off_t(content.size()) > present.st_size) {
        error = posix_fallocate(fd, 0, off_t(content.size()));
        if (error != 0 && ftruncate(fd, present.st_size) != 0)
            error = errno;
    }
    if (error == 0 && !aaWriteAll(fd, content))
        error = errno;
    // Cuts off the old tail: 4 bytes written over 10 would otherwise leave 6 old ones.
    if (error == 0 && ftruncate(fd, off_t(content.size())) != 0)
        error = errno;
    return finish(fd, error);
}

int aaSafeFileWrite(const std::string& path, std::string_view content, const AaSafeFileOwner& owner)
{
    // Follow a link, so that its target is replaced and the link stays.
    std::string target = path;
    if (char* real = realpath(path.c_str(), nullptr)) {
        target = real;
        free(real);
    }
    std::string fresh;
    int fd = openNew(target, fresh);
    if (fd < 0) {
        int error = errno;
        return (error == EACCES || error == EROFS || error == EPERM) && access(target.c_str(), W_OK) == 0
                   ? writeInPlace(target, content)
                   : error;
    }
    struct stat present;
    bool exists = stat(target.c_str(), &present) == 0;
    int error = aaWriteAll(fd, content) ? 0 : errno;
    if (error == 0) {
        // An id of -1 tells fchown() to leave that id unchanged.
        uid_t uid = exists ? present.st_uid : uid_t(-1);
        gid_t gid = exists ? present.st_gid : owner.group;
        // If this process may not change the owner, it sets at least the group.
        if (fchown(fd, uid, gid) != 0 && fchown(fd, uid_t(-1), gid) != 0 && !exists)
            error = errno;
        // The mode comes after the owner, because changing the owner can clear the set-user-ID and
        // set-group-ID bits.
        if (error == 0 && fchmod(fd, exists ? present.st_mode & 07777 : owner.mode) != 0)
            error = errno;
    }
    // The content must be on the disk before the rename, or a power failure could leave the name
    // pointing to an incomplete file.
    error = finish(fd, error);
    if (error == 0 && rename(fresh.c_str(), target.c_str()) != 0)
        error = errno;
    if (error != 0) {
        unlink(fresh.c_str());
        return error;
    }
    // Makes the rename itself durable. The result is ignored, since the new file is already in
    // place.
    const AaDescriptor folder(open(folderOf(target).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    fsync(folder.get());
    return 0;
}

int aaSafeFileRead(const std::string& path, std::string& content, size_t limit)
{
    content.clear();
    int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK); // opening a FIFO would block
    if (fd < 0)
        return errno;
    struct stat present;
    int error = fstat(fd, &present) != 0 ? errno : S_ISREG(present.st_mode) ? 0 : EINVAL;
    char block[16384];
    while (error == 0) {
        ssize_t n = read(fd, block, sizeof block);
        if (n < 0 && errno == EINTR)
            continue;
        if (n < 0)
            error = errno;
        else if (content.size() + size_t(n) > limit)
            error = EFBIG;
        if (n <= 0 || error != 0)
            break;
        // After an error, content still holds the blocks appended before it.
        content.append(block, size_t(n));
    }
    close(fd);
    return error;
}
