// Prints of one component, under the feature id that is its R&D parameter's key:
//
//     constexpr AaFeaturePrint print{aaRadKey("AaStartup")};
//     print.wrn("%s: Invalid mode", __func__);
#pragma once
#include "AaRadParameters.h"
#include "AaSeverity.h"

struct AaFeaturePrint {
    u32 featureId;

#define AA_FEATURE_PRINT(name, severity)                                                                     \
    AA_PRINTF(2, 3) void name(const char* format, ...) const                                                 \
    {                                                                                                        \
        va_list arguments;                                                                                   \
        va_start(arguments, format);                                                                         \
        AaSysLogVPrintE(severity, featureId, format, arguments);                                             \
        va_end(arguments);                                                                                   \
    }
    AA_FEATURE_PRINT(dbg, EAaSysLogSeverityLevel_Dbg)
    AA_FEATURE_PRINT(inf, EAaSysLogSeverityLevel_Inf)
    AA_FEATURE_PRINT(wrn, EAaSysLogSeverityLevel_Wrn)
    AA_FEATURE_PRINT(err, EAaSysLogSeverityLevel_Err)
    AA_FEATURE_PRINT(vip, EAaSysLogSeverityLevel_Vip)
#undef AA_FEATURE_PRINT

    AA_PRINTF(3, 4) void operator()(u32 severity, const char* format, ...) const
    {
        va_list arguments;
        va_start(arguments, format);
        AaSysLogVPrintE(severity, featureId, format, arguments);
        va_end(arguments);
    }
};
