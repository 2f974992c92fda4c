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
    if (!aaFileCheckPortableName(link))
        return print.fail(-1, "%s(): Link path %s is not portable!", function, link);
    const AaFileText native = absolute(link);
    if (!native)
        return print.fail(-1, "%s(): Could not derive absolute Linux path for symbolic link %s!", function,
                          link);
    if (symlink(target, native.get()) == 0)
        return 0;
    const int error = errno;
    return print.fail(-1, "%s(): Failed to create symbolic link %s! Reason: %s (errno %d)", function,
                      native.get(), strerror(error), error);
}

static int createLinkToVolumePath(const char* function, const char* target, const char* link)
{
    if (!aaFileCheckPortableName(target))
        return print.fail(-1, "%s(): Target path %s is not portable!", function, target);
    const AaFileText native = absolute(target);
    if (!native)
        return print.fail(-1, "%s(): Could not derive absolute Linux path for target %s!", function, target);
    return createLink(function, native.get(), link);
}

static int create(const char* function, const char* target, const char* link,
                  int (*run)(const char*, const char*, const char*))
{
    if (isEmpty(target))
        return print.fail(-1, "%s(): Given target file path is NULL or empty!", function);
    if (isEmpty(link))
        return print.fail(-1, "%s(): Given symbolic link path is NULL or empty!", function);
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
    if (!aaFileCheckPortableName(path))
        return print.fail(false, "%s(): Given symbolic link path %s is not portable!", function, path);
    const AaFileText native = absolute(path);
    if (!native)
        return print.fail(false, "%s(): Could not drive absolute Linux path for %s", function, path);
    struct stat status;
    return lstat(native.get(), &status) == 0 && S_ISLNK(status.st_mode);
}

bool AaFileIsSymbLink(const char* path)
{
    if (isEmpty(path))
        return print.fail(false, "%s(): Given link path is NULL or empty!", __func__);
    print.dbg("%s() [ENTRY]: linkPath = \"%s\"", __func__, path);
    const bool result = isLink(__func__, path);
    traceCallstack(__func__);
    print.dbg("%s() [EXIT]: %s", __func__, truth(result));
    return result;
}

// If the target does not fit, the call fails: a cut path would name another file.
static int readTarget(const char* function, const char* link, char* buffer, u32 size)
{
    const AaFileText native = absolute(link);
    std::memset(buffer, 0, size);
    const ssize_t length = native ? readlink(native.get(), buffer, size) : -1;
    if (length >= 0 && size_t(length) < size)
        return 0;
    const int error = length < 0 ? errno : ENAMETOOLONG;
    std::memset(buffer, 0, size);
    return print.fail(-1, "%s(): Failed to read target path from symbolic link %s! Reason: %s (errno %d)",
                      function, link, strerror(error), error);
}

int AaFileGetAbsTargetPath(const char* link, char* buffer, u32 size)
{
    if (isEmpty(link))
        return print.fail(-1, "%s(): Given symbolic link path is NULL or empty!", __func__);
    if (!buffer)
        return print.fail(-1, "%s(): Given pointer to target path buffer is NULL!", __func__);
    if (size == 0)
        return print.fail(-1, "%s(): Given size of target path buffer is 0!", __func__);
    if (!aaFileCheckPortableName(link))
        return print.fail(-1, "%s(): Given symbolic link path %s is not portable!", __func__, link);
    if (!AaFileIsSymbLink(link))
        return print.fail(-1, "%s(): Given path %s is not related to a symbolic link!", __func__, link);
    print.dbg("%s() [ENTRY]: linkPath = \"%s\"", __func__, link);
    const int result = readTarget(__func__, link, buffer, size);
    traceCallstack(__func__);
    print.dbg("%s() [EXIT]: %s", __func__, outcome(result == 0));
    return result;
}
