/*
 * Starts a program without arguments and, if it brings up the hardware, blocks until the online
 * tag is set. startExecutable uses the inherited start and then waitForTeskaOnlineTag, which
 * allows a second, longer wait during a firmware update. If the tag is still missing after that, a
 * fatal error is raised.
 */
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaError.h"
#include "AaFeaturePrint.h"
#include "AaReport.h"
#include "AaStartupAppDef.h"
#include <cstdio>

namespace AaStartup::AppDef {

namespace {
constexpr AaFeaturePrint print{aaRadKey("QOXDaemon")};
constexpr u32 radWaitTime = aaRadKey("ERadQox_QOXDaemonWaitTime");
constexpr u32 pollMs = 50;
constexpr char onlineTag[] = "sys.teska.online";

// The slash is part of the match: /opt/HWRStartupExe counts, but a bare HWRStartupExe does not.
bool bringsUpHardware(const std::string& executable)
{
    return executable.find("/HWRStartupExe") != std::string::npos;
}
} // namespace

// The same test sets supervision, tag and wait flag, so hardware programs are critical and
// awaited, and others are neither.
Executable::Executable(const std::string& name, const std::string& executable)
    : AppDefEntry(name, executable, "", 0, bringsUpHardware(executable) ? 2 : 0,
                  bringsUpHardware(executable) ? onlineTag : "", print.featureId),
      waitForOnlineTag_(bringsUpHardware(executable))
{
}

bool Executable::startExecutable()
{
    if (getExecutable().empty())
        return false;
    if (const u32 error = start()) {
        print.err("%s: Startup Exe failed with error %d", __func__, error);
        return false;
    }
    return !waitForOnlineTag_ || waitForTeskaOnlineTag();
}

bool Executable::waitForTeskaOnlineTag()
{
    if (waitForConfigTag(AaConfigRadGetValue(radWaitTime), pollMs))
        return true;
    // Read only after the normal wait has run out; 0 means that there is no extension.
    const u32 updateWait = getFirmwareUpdateWaitTime();
    if (updateWait) {
        print.inf("%s: Firmware update ongoing, continue to wait for %s tag", __func__, onlineTag);
        if (waitForConfigTag(updateWait, pollMs))
            return true;
    }
    char text[128];
    if (updateWait)
        snprintf(text, sizeof text,
                 "%s: Time for firmware update expired, %s tag not set in time for Application startup",
                 __func__, onlineTag);
    else
        snprintf(text, sizeof text, "%s: %s tag not set in time for Application startup", __func__,
                 onlineTag);
    print.err("%s", text);
    // No return value follows, so this function relies on the call not returning.
    AaErrorFatalExceptionRaise(aaCodeLaunch, nullptr, 0, text, "AaStartup/src/appdef/Executable", __LINE__);
}

u32 Executable::getFirmwareUpdateWaitTime()
{
    static constexpr char tag[] = "sys.firmware.update";
    u32 value = 0;
    if (const EAaConfigRet status = AaConfigTagGetU32(tag, &value)) {
        print.wrn("AaConfigTagGetU32 for %s failed with status %d", tag, status);
        return 0;
    }
    // The result is in milliseconds: 1 stands for seven minutes, and other values are seconds, so
    // 600 gives 600000 and 0 gives no extension.
    return value == 1 ? 420000 : value * 1000;
}

} // namespace AaStartup::AppDef
