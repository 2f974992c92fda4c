/*
 * Formats nothing itself: each log function packs its variable arguments into a va_list and passes
 * them with its severity to one helper, which adds the feature id and calls the system log.
 */
#include "Print.h"

namespace AaRtos {

// While this is null, debugging() is false and debug lines are skipped.
const SFlagCacheInfo* debugFlag = nullptr;

namespace {
void print(EAaSysLogSeverityLevel severity, const char* format, va_list arguments)
{
    AaSysLogVPrintE(severity, FeatureId, format, arguments);
}
} // namespace

void logInf(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    print(EAaSysLogSeverityLevel_Inf, format, arguments);
    va_end(arguments);
}

void logWrn(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    print(EAaSysLogSeverityLevel_Wrn, format, arguments);
    va_end(arguments);
}

void logErr(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    print(EAaSysLogSeverityLevel_Err, format, arguments);
    va_end(arguments);
}

} // namespace AaRtos
