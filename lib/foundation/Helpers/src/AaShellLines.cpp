#include "AaShellLines.h"
#include "AaFormat.h"
#include "AaShell.h"
#include "AaSysTime.h"

#include <cstdio>

namespace {
void put(std::string line)
{
    line += "\r\n";
    AaShellPrintData(line.data(), u32(line.size()));
}
} // namespace

void aaShellLine(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    std::string line = aaFormatV(format, arguments);
    va_end(arguments);
    put(std::move(line));
}

void aaShellLine()
{
    put({});
}

void aaShellPage(const char* command, std::initializer_list<const char*> lines)
{
    const std::string_view name = command ? command : "";
    for (std::string line : lines) {
        for (size_t at = 0; (at = line.find("%s", at)) != line.npos; at += name.size())
            line.replace(at, 2, name);
        put(std::move(line));
    }
}

void aaShellUsage(const char* command, const char* title, std::initializer_list<const char*> lines)
{
    aaShellPage(command, {"", "NAME"});
    aaShellLine("    %s", title);
    aaShellPage(command, {"", "USAGE"});
    aaShellPage(command, lines);
}

void aaShellToggle(std::atomic<bool>& toLog)
{
    constexpr AaFeaturePrint log{aaRadKey("AaShell")};
    toLog = !toLog;
    if (!toLog)
        return aaShellLine("Printouts will be redirected to console.");
    aaShellLine("Printouts will be redirected to SysLog.");
    log.inf("Printouts will be redirected to SysLog.");
}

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
