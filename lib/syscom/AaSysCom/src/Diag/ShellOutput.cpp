#include "ShellOutput.h"
#include "AaRadParameters.h"
#include "AaSeverity.h"
#include "AaShell.h"
#include <atomic>
#include <cstdarg>
#include <cstdio>

static std::atomic<bool> printMode{false};

void ShellOutput::operator()(const char* format, ...) const
{
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    if (toLog_)
        AaSysLogPrintE(Inf, feature_, "%s", text);
    else
        AaShellPrint("%s\r\n", text);
}

bool shellPrintsToLog()
{
    return printMode;
}

void shellPrintsToLogToggle()
{
    constexpr u32 shellFeature = aaRadKey("AaShell");
    printMode = !printMode;
    if (!printMode) {
        shellOnly()("Printouts will be redirected to console.");
        return;
    }
    shellOnly()("Printouts will be redirected to SysLog.");
    ShellOutput(true, shellFeature)("Printouts will be redirected to SysLog.");
}
