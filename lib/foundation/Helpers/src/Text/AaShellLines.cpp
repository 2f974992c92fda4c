#include "AaShellLines.h"
#include "AaShell.h"
#include "AaSysTime.h"

#include <cstdio>

void AaShellLines::operator()(const char* format, ...) const
{
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(text, size_, format, arguments);
    va_end(arguments);
    if (length < 0)
        return;
    if (toLog_)
        log_.inf("%s", text);
    else
        AaShellPrint("%s\r\n", text);
}

void AaShellLines::timestamp() const
{
    SAaTimeOptimized now{};
    AaLocalTimeGetWithUseconds(&now);
    (*this)("Timestamp <%02u:%02u:%02u.%06u>", now.hour, now.minute, now.second, now.microsecond);
}
