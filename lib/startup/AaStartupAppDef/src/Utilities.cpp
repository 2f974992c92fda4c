/*
 * Small helpers for start-up code: one splits text into pieces, one reacts to an application that
 * was not ready, and one raises a formatted error. The reaction goes through its checks in a fixed
 * order, and the first that applies decides the outcome.
 */
#include "Utilities.h"
#include "AaConfigRad.h"
#include "AaError.h"
#include "AaFeaturePrint.h"
#include "AaPEXO.h"
#include "AaProSupervision.h"
#include "AaReboot.h"
#include "AaReport.h"
#include "AaStartup.h"
#include "AaSysTime.h"
#include <cstdarg>
#include <cstdio>

void tokenize(std::vector<std::string>& pieces, const std::string& text, const std::string& separator)
{
    // find() matches an empty separator at once, so the loop would never advance. The pieces stay
    // unchanged.
    if (separator.empty())
        return;
    for (size_t at = 0;;) {
        const size_t end = text.find(separator, at);
        // For the last piece end is npos, and the huge count makes substr take the rest. "a;;b;"
        // gives "a", "", "b" and "".
        pieces.push_back(text.substr(at, end - at));
        if (end == std::string::npos)
            return;
        at = end + separator.size();
    }
}

void resetMcuOrSetNodeStatus(u32 featureId)
{
    constexpr u32 radRebootDisable = aaRadKey("ERadQox_AaProWDRebootDisable");
    constexpr u32 delaySeconds = 30;
    const AaFeaturePrint print{featureId};
    // Any value other than 0 also skips the node status below.
    if (const u32 disabled = AaConfigRadGetValue(radRebootDisable)) {
        print.inf("%s: PEXO reset disabled rad 0x%x is %u", __func__, radRebootDisable, disabled);
        return;
    }
    if (AaStartupRatModeEnabled()) {
        print.inf("%s: QOX in virtual node. Set node status to Critical Application failure.", __func__);
        AaProEuSupervisionSetNodeStatus(1);
        return;
    }
    if (AaPEXO_watchdog_isSupported() == EAaPEXORet_NotSupported) {
        print.inf("%s(): pexo watchdog from vyr is not supported", __func__);
        return;
    }
    // The sleep blocks the caller.
    print.inf("%s: Adding a 30s delay before the system RESET !", __func__);
    AaSysTimeSleep(delaySeconds, EAaSysTimeScale_Seconds);
    if (aaReboot(print, __func__) == EAaPEXORet_NotSupported)
        print.inf("%s: MCU reset not supported in this QOX build variant", __func__);
}

void reportStartup(const char* source, i32 line, const char* format, ...)
{
    // Longer messages are cut to 331 characters.
    char text[332];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    AaErrorExceptionRaise(EAaErrorFatality_NonFatal, aaCodeStartup, nullptr, 0, text, source, line);
}
