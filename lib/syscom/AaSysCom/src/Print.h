// SysCom's prints, and the checks that print.
#pragma once
#include "AaFeaturePrint.h"
#include "AaSysComLightLogger.h"

constexpr AaFeaturePrint print{aaRadKey("AaSysCom")};
constexpr AaFeaturePrint userPrint{aaRadKey("AaSysComUser")};
constexpr AaFeaturePrint hopPrint{aaRadKey("AaSysComHop")};
constexpr AaFeaturePrint queuePrint{aaRadKey("AaSysComNotifList")};
constexpr u32 sysComEndianFeature = aaRadKey("AaSysComEndian4Divisible");

inline bool sysComHasMessage(const void* message, const char* function)
{
    if (message) [[likely]]
        return true;
    print.wrn("%s: message is NULL", function);
    return false;
}
