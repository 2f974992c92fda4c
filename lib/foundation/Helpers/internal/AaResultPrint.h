// Prints of a component whose functions print a failure and return it in one statement:
//
//     constexpr AaResultPrint print{{aaRadKey("AaFile")}};
//     return print.fail(-1, "%s(): Invalid path", __func__);
#pragma once
#include "AaFeaturePrint.h"

struct AaResultPrint : AaFeaturePrint {
    // Prints an error and returns the result.
    template <class Result>
    AA_PRINTF(3, 4) Result fail(Result result, const char* format, ...) const
    {
        va_list arguments;
        va_start(arguments, format);
        AaSysLogVPrintE(EAaSysLogSeverityLevel_Err, featureId, format, arguments);
        va_end(arguments);
        return result;
    }
};
