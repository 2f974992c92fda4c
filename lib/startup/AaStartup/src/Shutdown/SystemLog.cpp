/*
 * Formats a line into a fixed buffer and passes it to the system log, cut to fit.
 */
#include "SystemLog.h"
#include "AaLinuxSysLog.h"
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

void stopLog(int priority, const char* format, ...)
{
    static const char* const identity = getenv("QOX_SHUTDOWN_LOG_TAG");
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    const int length = vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    // vsnprintf returns the uncut length, so 600 becomes 511 and a negative error becomes 0.
    aaLinuxSysLogWrite(priority, identity ? identity : "QOX", true, text,
                       size_t(std::clamp(length, 0, int(sizeof text - 1))));
}
