#include "FileSystem.h"
#include "AaConfigTag.h"
#include "AaError.h"
#include "AaMem.h"
#include "AaTagNames.h"
#include "Startup.h"
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstring>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

namespace {
constexpr size_t maxBaseLength = 250;
constexpr size_t maxPathLength = 255;

[[noreturn]] void fail(const char* format, auto... arguments)
{
    char text[512];
    snprintf(text, sizeof text, format, arguments...);
    AaErrorFatalExceptionRaise(aaCodeStartup, nullptr, 0, text, "AaStartup/src/AaStartupFileSystemConfig",
                               __LINE__);
}

std::string workingDirectory()
{
    char buffer[PATH_MAX];
    if (!getcwd(buffer, sizeof buffer) || buffer[0] == '(') // "(unreachable)": outside the process's root
        return "";
    return buffer;
}
} // namespace

bool AaStartupCreatePath(const char* path, int* error)
{
    if (!path || !error)
        return false;
    bool good = true;
    for (const char* slash = strchr(path, '/'); slash; slash = strchr(slash + 1, '/'))
        if (mkdir(std::string(path, slash + 1).c_str(), 0775)) {
            *error = errno;
            good = errno == EEXIST;
        }
    return good;
}

void AaStartupSetupVolumeMapping(const char* tagName, const char* basePath, const char* volume)
{
    if (!tagName || !basePath || !volume)
        fail("Input parameter value can't be null (tagName = %s or path = %s or volume = %s)!",
             tagName ? tagName : "(null)", basePath ? basePath : "(null)", volume ? volume : "(null)");
    if (AaConfigTagIsSet(tagName))
        return;
    const std::string path = (std::string(basePath) + volume).substr(0, maxPathLength);
    int error = 0;
    if (!AaStartupCreatePath(path.c_str(), &error))
        fail("Failed to create path %s in the file system, errno = %d!", path.c_str(), error);
    if (const EAaConfigRet result = AaConfigTagSetString(tagName, path.c_str()))
        fail("Setting %s to %s failed, reason is %d!", tagName, path.c_str(), result);
}

void AaStartupConfigureFileSystem(void)
{
    std::string base = workingDirectory() + "/";
    if (base.size() >= maxBaseLength) {
        print.inf("%s(): cwd path too long, length is %zd, expected max %zd", __func__, base.size(),
                  maxBaseLength);
        base = "./";
    }
    char* name = nullptr;
    u32 length = 0;
    if (AaConfigTagGetString(aaTagCeName, &name, &length) == EAaConfigRet_Ok && name && length) {
        const std::string ceName(name, strnlen(name, length));
        if (length + base.size() < maxBaseLength)
            base += ceName + "/";
        else if (length >= maxBaseLength - 4)
            print.inf("%s(): CE name tag too long, length is %d, expected max %zd", __func__, length,
                      maxBaseLength);
        else
            base = "./" + ceName + "/";
    }
    AaMemUnRef(&name);
    AaStartupSetupVolumeMapping(aaTagFsTempPath, base.c_str(), "/ram/");
    AaStartupSetupVolumeMapping(aaTagFsPersistentPath, base.c_str(), "/rom/");
}
