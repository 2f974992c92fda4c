// Reads the name of an application from its tag, or if that is not set, from its command line.
#include "EeName.h"
#include "AaConfigTag.h"
#include "AaMem.h"
#include "AaProcFile.h"
#include "Startup.h"
#include <cerrno>
#include <cstring>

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
    char buffer[128];
    if (aaReadProcFile("/proc/self/cmdline", buffer) <= 0)
        print.inf("%s: getting application name failed with errno = %d", step, errno);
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
