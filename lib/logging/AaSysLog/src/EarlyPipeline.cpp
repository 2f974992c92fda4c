// Before the log is reachable, prints go to the file that QOX_EARLY_LOGFILE names, or to the Linux system
// log.
#include "AaGuards.h"
#include "AaLinuxSysLog.h"
#include "AaSysLog.h"
#include "LineFile.h"
#include "Pipeline.h"
#include "UtcClock.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>

// Constant initialisation sets this pointer before any constructor of a static object runs, so
// prints from such constructors already find a pipeline.
constinit std::atomic<const Pipeline*> aaPipeline{&aaEarlyPipeline};

namespace {

int systemPriority(u32 severity)
{
    switch (severity) {
    case EAaSysLogSeverityLevel_Dbg:
        return LOG_DEBUG;
    case EAaSysLogSeverityLevel_Inf:
        return LOG_INFO;
    case EAaSysLogSeverityLevel_Wrn:
        return LOG_WARNING;
    case EAaSysLogSeverityLevel_Err:
        return LOG_ERR;
    case EAaSysLogSeverityLevel_Vip:
        return LOG_NOTICE;
    default:
        return -1;
    }
}

u32 room(u32, u32)
{
    return 512;
}

// Severity 2 with the text "up" gives a time stamp in angle brackets, two spaces and INF/up.
void process(u32 severity, u32 length, const char* text, u32, u32)
{
    static const char names[][4] = {"?V?", "DBG", "INF", "WRN", "ERR", "VIP"};
    char line[512];
    SAaSysLogTime t = aaUtcNow();
    int n = snprintf(line, sizeof line - 1, "<%04u-%02u-%02uT%02u:%02u:%02u.%06uZ>  %s/%.*s", t.year, t.month,
                     t.day, t.hour, t.minute, t.second, t.microsecond, names[severity <= 5 ? severity : 0],
                     int(length), text);
    // snprintf returns the length that the whole text would have had, for example 600. The limit
    // of 510 leaves index 510 for the line end and 511 for the NUL, and an error becomes an empty
    // line.
    n = std::clamp(n, 0, int(sizeof line) - 2);
    line[n++] = '\n';
    line[n] = '\0';
    if (const char* path = getenv("QOX_EARLY_LOGFILE"))
        aaAppendToFile(path, line, size_t(n));
    else if (int priority = systemPriority(severity); priority >= 0)
        aaLinuxSysLogWrite(priority, nullptr, true, line, size_t(n));
}

} // namespace

constinit const Pipeline aaEarlyPipeline{room, process, false};
