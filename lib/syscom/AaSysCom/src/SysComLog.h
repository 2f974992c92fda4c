// Feature ids of SysCom's prints, and the checks that print.
#pragma once
#include "AaSysComLightLogger.h"
#include "AaSysLog.h"

constexpr u32 sysComFeature = 0x10000;
constexpr u32 sysComUserFeature = 0x10031;
constexpr u32 sysComHopFeature = 0x10033;
constexpr u32 sysComQueueFeature = 0x10061;
constexpr u32 sysComEndianFeature = 0x1003A;

constexpr auto Inf = EAaSysLogSeverityLevel_Inf;
constexpr auto Wrn = EAaSysLogSeverityLevel_Wrn;
constexpr auto Err = EAaSysLogSeverityLevel_Err;

// Guards functions that get a message: they can leave at once when it returns false, since the
// warning with the name of the calling function is printed here.
inline bool sysComHasMessage(const void* message, const char* function)
{
    if (message) [[likely]]
        return true;
    AaSysLogPrintE(Wrn, sysComFeature, "%s: message is NULL", function);
    return false;
}
