// Dump lines and call traces for error reports until the helpers are there.
#include "AaGpuHelpers.h"
#include "AaLinuxSysLog.h"
#include "AaSysLog.h"
#include <cstdio>
#include <cstring>
#include <dlfcn.h>
#include <execinfo.h>
#include <unistd.h>

#define WEAK __attribute__((weak))

WEAK void AaGpuHelpersHexdumpBuild(u8** cursor, u32* remaining, char* line, u32 lineSize, u32 groupSize, u32, u32)
{
    u32 length = 0;
    line[0] = 0;
    for (u32 i = 0; *remaining && length + 4 < lineSize; ++i, ++*cursor, --*remaining)
        length += u32(std::snprintf(line + length, lineSize - length, i % groupSize ? "%02X" : " %02X", **cursor));
}

WEAK void AaGpuHelpersBacktraceLogPrint(u32 outputs, const char* prefix, const char* format, ...)
{
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    int head = std::snprintf(text, sizeof text, "%s:", prefix);
    std::vsnprintf(text + head, sizeof text - size_t(head), format, arguments);
    va_end(arguments);
    if (outputs & AAGPUHELPERS_OUTPUT_SYSTEM_LOG)
        aaLinuxSysLogWrite(LOG_ERR, "ERR", true, text, std::strlen(text));
    if (outputs & AAGPUHELPERS_OUTPUT_LOG)
        AaSysLogPrint(EAaSysLogSeverityLevel_Err, "%s", text);
}

WEAK void AaGpuHelpersBacktrace_DumpIpsBT(u32 outputs, u32, const void*, void* const* addresses, u32 count,
                                          const char* prefix)
{
    for (u32 i = 0; i < count; ++i) {
        Dl_info info{};
        dladdr(addresses[i], &info);
        AaGpuHelpersBacktraceLogPrint(outputs, prefix, "(pid:%u) #%u %p in %s from %s", u32(getpid()), i + 1,
                                      addresses[i], info.dli_sname ? info.dli_sname : "?",
                                      info.dli_fname ? info.dli_fname : "?");
    }
}

WEAK void AaGpuHelpersBacktrace_DumpIps(u32 outputs, u32 fatality, const void* context, const char* prefix)
{
    void* addresses[100];
    int count = backtrace(addresses, 100);
    AaGpuHelpersBacktrace_DumpIpsBT(outputs, fatality, context, addresses, u32(count), prefix);
}
