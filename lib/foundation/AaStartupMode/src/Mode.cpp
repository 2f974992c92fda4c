// Whether this process is the daemon or an application, and whether the node shares its board.
#include "AaConfigTag.h"
#include "AaFeaturePrint.h"
#include "AaReport.h"
#include "AaStartupMode.h"
#include "AaTagNames.h"
#include <atomic>

namespace {
constexpr AaFeaturePrint print{aaRadKey("AaStartup")};
std::atomic<u32> mode{EAaStartupMode_NotSet};
} // namespace

u32 AaStartupSetStartupMode(u32 value)
{
    // Storing this value would report success and still leave the mode unset.
    if (value == EAaStartupMode_NotSet) {
        print.wrn("%s: Invalid mode", __func__);
        return 0;
    }
    u32 current = EAaStartupMode_NotSet;
    // Succeeds only while the mode is unset, so one of several racing callers wins. On failure it
    // loads the present mode into current for the warning: after Ce, a request for Ee logs current
    // = 0, requested = 1.
    if (mode.compare_exchange_strong(current, value))
        return 1;
    print.wrn("%s: Setting startup mode allowed only once, current = %u, requested = %u", __func__, current,
              value);
    return 0;
}

i32 AaStartupGetStartupMode(void)
{
    return i32(mode.load(std::memory_order_relaxed));
}

u32 AaStartupIsCeStartupMode(void)
{
    const u32 value = mode.load(std::memory_order_relaxed);
    if (value == EAaStartupMode_NotSet)
        aaFail(aaCodeStartup, "Startup mode not set !");
    return value == EAaStartupMode_Ce;
}

u32 AaStartupRatModeEnabled(void)
{
    // The static makes the lookup run once, even with concurrent first calls; later changes of the
    // tag have no effect. A failed lookup counts as disabled.
    static const bool enabled = [] {
        u32 value = 0;
        return AaConfigTagGetU32(aaTagQoxRatModeEnabled, &value) == EAaConfigRet_Ok && value != 0;
    }();
    print.dbg("%s: result: %s", __func__, enabled ? "ENABLED" : "DISABLED");
    return enabled;
}
