#include "AaFileVolumes.h"
#include "AaFilePrint.h"
#include <cerrno>
#include <cstring>
#include <sys/stat.h>
#include <unistd.h>

static AaFileText absolute(const char* path)
{
    return AaFileText(AaFileGetAbsPath(path));
}

static int createLink(const char* function, const char* target, const char* link)
{
    if (!aaFileCheckPortableName(link)) {
        print.err("%s(): Link path %s is not portable!", function, link);
        return -1;
    }
    const AaFileText native = absolute(link);
    if (!native) {
        print.err("%s(): Could not derive absolute Linux path for symbolic link %s!", function, link);
        return -1;
    }
    if (symlink(target, native.get()) == 0)
        return 0;
    const int error = errno;
    print.err("%s(): Failed to create symbolic link %s! Reason: %s (errno %d)", function, native.get(),
              strerror(error), error);
    return -1;
}

static int createLinkToVolumePath(const char* function, const char* target, const char* link)
{
    if (!aaFileCheckPortableName(target)) {
        print.err("%s(): Target path %s is not portable!", function, target);
        return -1;
    }
    const AaFileText native = absolute(target);
    if (!native) {
        print.err("%s(): Could not derive absolute Linux path for target %s!", function, target);
        return -1;
    }
    return createLink(function, native.get(), link);
}

static int create(const char* function, const char* target, const char* link,
                  int (*run)(const char*, const char*, const char*))
{
    if (isEmpty(target)) {
        print.err("%s(): Given target file path is NULL or empty!", function);
        return -1;
    }
    if (isEmpty(link)) {
        print.err("%s(): Given symbolic link path is NULL or empty!", function);
        return -1;
    }
    print.dbg("%s(): [ENTRY]: targetPath = \"%s\", linkPath = \"%s\"", function, target, link);
    const int result = run(function, target, link);
    traceCallstack(function);
    print.dbg("%s() [EXIT]: %s", function, outcome(result == 0));
    return result;
}

int AaFileCreateSymbLink(const char* target, const char* link)
{
    return create(__func__, target, link, createLinkToVolumePath);
}

int AaFileCreateSymbLinkAbsPath(const char* nativeTarget, const char* link)
{
    return create(__func__, nativeTarget, link, createLink);
}

static bool isLink(const char* function, const char* path)
{
    if (!aaFileCheckPortableName(path)) {
        print.err("%s(): Given symbolic link path %s is not portable!", function, path);
        return false;
    }
    const AaFileText native = absolute(path);
    if (!native) {
        print.err("%s(): Could not drive absolute Linux path for %s", function, path);
        return false;
    }
    struct stat status;
    return lstat(native.get(), &status) == 0 && S_ISLNK(status.st_mode);
}

bool AaFileIsSymbLink(const char* path)
{
    if (isEmpty(path)) {
        print.err("%s(): Given link path is NULL or empty!", __func__);
        return false;
    }
    print.dbg("%s() [ENTRY]: linkPath = \"%s\"", __func__, path);
    const bool result = isLink(__func__, path);
    traceCallstack(__func__);
    print.dbg("%s() [EXIT]: %s", __func__, truth(result));
    return result;
}

// A cut path would name another file: what does not fit is a failure.
static int readTarget(const char* function, const char* link, char* buffer, u32 size)
{
    const AaFileText native = absolute(link);
    std::memset(buffer, 0, size);
    const ssize_t length = native ? readlink(native.get(), buffer, size) : -1;
    if (length >= 0 && size_t(length) < size)
        return 0;
    const int error = length < 0 ? errno : ENAMETOOLONG;
    std::memset(buffer, 0, size);
    print.err("%s(): Failed to read target path from symbolic link %s! Reason: %s (errno %d)", function, link,
              strerror(error), error);
    return -1;
}

int AaFileGetAbsTargetPath(const char* link, char* buffer, u32 size)
{
    auto refuse = [](const char* reason) {
        print.err("%s(): %s", "AaFileGetAbsTargetPath", reason);
        return -1;
    };
    if (isEmpty(link))
        return refuse("Given symbolic link path is NULL or empty!");
    if (!buffer)
        return refuse("Given pointer to target path buffer is NULL!");
    if (size == 0)
        return refuse("Given size of target path buffer is 0!");
    if (!aaFileCheckPortableName(link)) {
        print.err("%s(): Given symbolic link path %s is not portable!", __func__, link);
        return -1;
    }
    if (!AaFileIsSymbLink(link)) {
        print.err("%s(): Given path %s is not related to a symbolic link!", __func__, link);
        return -1;
    }
    print.dbg("%s() [ENTRY]: linkPath = \"%s\"", __func__, link);
    const int result = readTarget(__func__, link, buffer, size);
    traceCallstack(__func__);
    print.dbg("%s() [EXIT]: %s", __func__, outcome(result == 0));
    return result;
}
