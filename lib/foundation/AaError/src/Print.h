// Prints of the error service. They never raise a report themselves.
#pragma once
#include "AaSysLog.h"

constexpr u32 aaErrorFeature = 0x1001D;
constexpr auto Dbg = EAaSysLogSeverityLevel_Dbg;
constexpr auto Inf = EAaSysLogSeverityLevel_Inf;
constexpr auto Wrn = EAaSysLogSeverityLevel_Wrn;
constexpr auto Err = EAaSysLogSeverityLevel_Err;

inline void print(EAaSysLogSeverityLevel severity, const char* format, ...) AA_PRINTF(2, 3);
inline void print(EAaSysLogSeverityLevel severity, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    AaSysLogVPrintE(severity, aaErrorFeature, format, arguments);
    va_end(arguments);
}
