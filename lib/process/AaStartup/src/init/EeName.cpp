// The name of an application: from its tag, else from its command line.
#include "EeName.h"
#include "AaConfigTag.h"
#include "AaMem.h"
#include "Startup.h"
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

namespace {
constexpr char step[] = "AaStartupGetApplicationName";
constexpr size_t maxCustomName = 15;

bool customName(std::string& name)
{
    char* value = nullptr;
    u32 length = 0;
    if (AaConfigTagGetString("qox.application.startup.custom.ee.name", &value, &length) || !value || !length)
        return false;
    name.assign(value, strnlen(value, length));
    AaMemUnRef(&value);
    if (length > maxCustomName)
        print.inf("%s: Too long application name = %s, length = %u, allowed = %u", step, name.c_str(), length,
                  u32(maxCustomName));
    name.resize(std::min(name.size(), maxCustomName));
    return true;
}

std::string commandName()
{
    const int fd = open("/proc/self/cmdline", O_RDONLY | O_CLOEXEC);
    if (fd < 0)
        return "";
    char buffer[128];
    const ssize_t length = read(fd, buffer, sizeof buffer - 1);
    if (length <= 0)
        print.inf("%s: getting application name failed with errno = %d", step, errno);
    close(fd);
    buffer[std::max<ssize_t>(length, 0)] = 0;
    return {buffer, strcspn(buffer, " \t\n")};
}
} // namespace

std::string aaApplicationName()
{
    std::string name;
    if (!customName(name))
        name = commandName();
    return name.substr(name.rfind('/') + 1);
}
