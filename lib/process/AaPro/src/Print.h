// Prints of the process service.
#pragma once
#include "AaSysLog.h"

constexpr u32 featureAaPro = 0x10004;

#define AA_PRO_PRINT(name, severity)                                                                         \
    inline void name(const char* format, ...) AA_PRINTF(1, 2);                                               \
    inline void name(const char* format, ...)                                                                \
    {                                                                                                        \
        va_list arguments;                                                                                   \
        va_start(arguments, format);                                                                         \
        AaSysLogVPrintE(severity, featureAaPro, format, arguments);                                          \
        va_end(arguments);                                                                                   \
    }
AA_PRO_PRINT(printDbg, EAaSysLogSeverityLevel_Dbg)
AA_PRO_PRINT(printInf, EAaSysLogSeverityLevel_Inf)
AA_PRO_PRINT(printWrn, EAaSysLogSeverityLevel_Wrn)
AA_PRO_PRINT(printErr, EAaSysLogSeverityLevel_Err)
#undef AA_PRO_PRINT
