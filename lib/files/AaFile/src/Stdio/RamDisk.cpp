// The volume "/raml/": a RAM file system. The CE mounts it when the tags for its size and its path are both
// set. All of this runs in a tag observer, one call at a time. Other processes see the volume only when it is
// ready.
#include "AaConfigTag.h"
#include "AaFilePrint.h"
#include "AaPEXO.h"
#include "AaTagNames.h"
#include "Stdio.h"
#include <linux/magic.h>
#include <string>
#include <sys/stat.h>
#include <sys/vfs.h>

// Ends with a slash while it is set. makeLogFolder() fills it before the folder exists, and
// cleanUp() empties it again.
char rflogsPath[AAFILE_MOUNT_PATH_SIZE];

namespace {

// The largest size is 196608 KiB, which is 201326592 bytes and still fits the u32 in bytes_.
constexpr u32 minSizeKiB = 1, maxSizeKiB = 192 * 1024;
constexpr const char* mounting = "aaFileRamlMount";
constexpr const char* listening = "configListener";

// A mounted folder lies on another device than its parent, and the file system type then tells
// whether it is in RAM. The folder must end with a slash, since ".." is appended directly. If any
// call fails, for example because the folder is missing, the answer is no.
bool isMountedRam(const std::string& folder)
{
    struct stat own, parent;
    struct statfs system;
    return stat(folder.c_str(), &own) == 0 && stat((folder + "..").c_str(), &parent) == 0 &&
           own.st_dev != parent.st_dev && statfs(folder.c_str(), &system) == 0 &&
           (system.f_type == TMPFS_MAGIC || system.f_type == RAMFS_MAGIC);
}

// Returns 0 or an errno.
int makeFolder(const char* path, mode_t mode)
{
    print.inf("%s(): Calling mkdir(%s, 0x%.8X)", mounting, path, mode);
    if (mkdir(path, mode) == 0)
        return 0;
    // Built right after the failed call, before printing can change errno.
    const Failure failure;
    print.err("%s(): Failed to create directory \"%s\"! (errno = %d: %s)", mounting, path, failure.error,
              failure.reason);
    // EEXIST is returned like any other error. The callers decide that it is harmless.
    return failure.error;
}

int unreadable(const char* tag, EAaConfigRet result)
{
    return print.fail(EINVAL, "%s(): Failed to get tag \"%s\"! (configRet = %d)", mounting, tag, int(result));
}

// The two tags may arrive in either order, and the second one starts the mount. A failed mount or
// an empty path that comes later leads to cleanUp(), which returns to the state where both tags
// are awaited.
class RamDisk {
public:
    void sizeArrived();
    void pathArrived(const std::string& value);

private:
    void advance(const char* otherTag);
    // These return 0 or an errno.
    int mount();
    int readTags();
    int mountFileSystem();
    int makeLogFolder();
    void cleanUp();
    void publish() const { aaFileMountPathWrite(*aaFileStdioMountPaths[EAaFileVolume_Raml], path_); }

    // cleanUp() resets both, so a new mount needs both tags to arrive again.
    bool hasSize_ = false, hasPath_ = false;
    u32 bytes_ = 0;
    std::string path_;
    // Forgotten only when the removal has succeeded, so a later cleanUp() for the same path may
    // still remove the folder.
    std::string madeHere_; // the folder that this process has created
};

void RamDisk::sizeArrived()
{
    print.inf("Received %s", aaTagFsRamlSize);
    // exchange() sets the flag and returns its old value, so a second size is reported and does
    // not change the mounted volume.
    if (std::exchange(hasSize_, true))
        print.err("%s(): ramlSizeConfigured=GLO_TRUE, \"%s\" was already configured", listening,
                  aaTagFsRamlSize);
    else
        advance(aaTagFsRamlPath);
}

void RamDisk::pathArrived(const std::string& value)
{
    print.inf("%s(): Received %s(): \"%s\"", listening, aaTagFsRamlPath, value.c_str());
    // The value matters only once a path has arrived before: empty then means that the volume is
    // to go. The path for mounting is not taken from here, since readTags() reads the tag again.
    if (!std::exchange(hasPath_, true))
        advance(aaTagFsRamlSize);
    else if (value.empty())
        cleanUp();
    else
        print.err("%s(): \"%s\" was already configured! (ramlPathConfigured=GLO_TRUE)", listening,
                  aaTagFsRamlPath);
}

// Each caller names the tag that it did not receive, which is used only in the message about
// waiting.
void RamDisk::advance(const char* otherTag)
{
    if (!hasSize_ || !hasPath_) {
        print.inf("%s(): Waiting for %s", listening, otherTag);
    } else if (const int error = mount()) {
        print.err("%s(): aaFileRamlMount() failed, (err=%d, %s)", listening, error, strerror(error));
        cleanUp();
    }
}

int RamDisk::mount()
{
    // The steps build on each other and run in this order up to the first error. publish() follows
    // all of them, so the path becomes known only when the log folder is there too.
    for (const auto step : {&RamDisk::readTags, &RamDisk::mountFileSystem, &RamDisk::makeLogFolder})
        if (const int error = (this->*step)())
            return error;
    publish();
    print.inf(
        "%s(): Successfully mounted \"%s\" with path \"%s\" and size %u (and contained subdirectory \"%s\")",
        mounting, aaTagFsRamlPath, path_.c_str(), bytes_, rflogsPath);
    return 0;
}

int RamDisk::readTags()
{
    u32 kiB = 0;
    if (const EAaConfigRet result = AaConfigTagGetU32(aaTagFsRamlSize, &kiB))
        return unreadable(aaTagFsRamlSize, result);
    if (kiB < minSizeKiB || kiB > maxSizeKiB)
        return print.fail(EINVAL, "%s(): /raml volume size of %u is not in the allowed range of [%u,%u] kB!",
                          mounting, kiB, minSizeKiB, maxSizeKiB);
    // 4096 KiB become 4194304 bytes.
    bytes_ = kiB * 1024;
    void* value = nullptr;
    u32 length = 0;
    if (const EAaConfigRet result = AaConfigTagGetString(aaTagFsRamlPath, &value, &length); result || !value)
        return unreadable(aaTagFsRamlPath, result);
    const AaFileText copy(static_cast<char*>(value));
    path_ = MountText(value, length).text;
    // MountText leaves out the final slash only when there is no room for it. Such a path is
    // refused, because names are appended to it without a separator.
    return path_.ends_with('/') ? 0 : EINVAL;
}

int RamDisk::mountFileSystem()
{
    static constexpr const char* owner = "root";
    // mkdir also serves as the test for an earlier mount: if the folder exists, it is taken as the
    // mounted volume and the step succeeds without mounting. Mode 0 keeps ordinary users out of
    // the bare folder until the file system covers it.
    const int error = makeFolder(path_.c_str(), 0);
    if (error == EEXIST)
        print.err("%s(): Volume /raml is already mounted!", mounting);
    if (error)
        return error == EEXIST ? 0 : error;
    // Noted before the mount is tried. If that fails, the folder is no RAM disk, and only this
    // note lets cleanUp() remove it.
    madeHere_ = path_;
    u32 mode = 0555;
    print.inf("%s(): Calling AaPEXO_fs_createAndMountInRam(%s, %u, %s, %s, 0x%.8X)", mounting, path_.c_str(),
              bytes_, owner, owner, mode);
    const EAaPEXORet result = AaPEXO_fs_createAndMountInRam(path_.c_str(), bytes_, owner, owner, &mode);
    if (result)
        print.err("%s(): Mounting volume /raml failed! (pexoRet = %d)", mounting, int(result));
    return result ? ENXIO : 0;
}

int RamDisk::makeLogFolder()
{
    // copy() returns the number of characters and writes no terminator. "/raml/" gives
    // "/raml/rflogs/" with 13 characters, so the zero goes to index 13.
    rflogsPath[(path_ + "rflogs/").copy(rflogsPath, sizeof rflogsPath - 1)] = '\0';
    if (const int error = makeFolder(rflogsPath, ACCESSPERMS))
        return error == EEXIST ? 0 : error;
    // mkdir reduces the mode by the umask, for example from 0777 to 0755 with umask 022, and chmod
    // restores the full mode. A folder that existed before keeps its mode.
    print.inf("%s(): Calling chmod(%s, 0x%.8X)", mounting, rflogsPath, ACCESSPERMS);
    if (chmod(rflogsPath, ACCESSPERMS) == 0)
        return 0;
    const Failure failure;
    print.err("%s(): changing mode for directory %s failed (errno = %d: %s)!", mounting, rflogsPath,
              failure.error, failure.reason);
    return failure.error;
}

// Removes the folder only if it is a RAM disk or was created here, because the tag may name any folder.
void RamDisk::cleanUp()
{
    static constexpr const char* function = "aaFileRamlCleanup";
    print.inf("%s(): Cleaning up RAML", function);
    // The path is taken out and the empty one published before anything is removed, so nobody
    // picks up the path of a volume that is being taken down.
    const std::string folder = std::exchange(path_, "");
    publish();
    rflogsPath[0] = '\0';
    hasSize_ = hasPath_ = false;
    // The path is empty when nothing was mounted or when readTags() failed before it had the path.
    if (folder.empty())
        return;
    if (folder != madeHere_ && !isMountedRam(folder))
        print.wrn("%s(): \"%s\" is no RAM disk and is not removed", function, folder.c_str());
    else if (const EAaFileRet result =
                 AaFileStdio_RemoveDir(folder.c_str(), aaFileVolumes[EAaFileVolume_Raml].prefix, ""))
        print.err("%s(): Failed to remove directory \"%s\"! (ret = %d)", function, folder.c_str(), result);
    else
        madeHere_.clear();
}

} // namespace

void aaFileRamDiskListener(const char* name, const void* value, u32 length)
{
    // Created on the first call and never destroyed, so no destructor runs at exit while a tag
    // might still arrive.
    static RamDisk& disk = *new RamDisk;
    if (!isUsableTagValue(name, value, length))
        return;
    // Any other name counts as the path tag, so the listener must be registered for these two tags
    // only. The path text ends at its first zero byte or at length, whichever comes first.
    if (std::strcmp(name, aaTagFsRamlSize) == 0)
        disk.sizeArrived();
    else
        disk.pathArrived({static_cast<const char*>(value), strnlen(static_cast<const char*>(value), length)});
}
