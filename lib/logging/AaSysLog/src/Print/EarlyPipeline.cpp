// Until the log is available, prints go to the file that QOX_EARLY_LOGFILE names, or to the Linux system log.
#include "AaLinuxSysLog.h"
#include "AaSeverity.h"
#include "Lines/CSyslogPrint.h"
#include "LineFile.h"
#include "Pipeline.h"
#include "UtcClock.h"
#include <cstdlib>

// Initialized at compile time, so a print from another file's static constructor already finds a
// pipeline.
constinit std::atomic<const Pipeline*> aaPipeline{&aaEarlyPipeline};

namespace {

int systemPriority(u32 severity)
{
    switch (severity) {
    case Dbg:
        return LOG_DEBUG;
    case Inf:
        return LOG_INFO;
    case Wrn:
        return LOG_WARNING;
    case Err:
        return LOG_ERR;
    case Vip:
        return LOG_NOTICE;
    default:
        // Tells process to drop the print, unless a file is named.
        return -1;
    }
}

u32 room(u32, u32)
{
    return 512;
}

void process(u32 severity, u32 length, const char* text, u32, u32)
{
    char line[512];
    u32 n = CSyslogPrint_FormatThePrintEarly(line, sizeof line, aaUtcNow(), severity, text, length);
    // Looked up anew for each print. A named file takes prints of every severity, even those
    // without a system log priority, and nothing then goes to the system log.
    if (const char* path = getenv("QOX_EARLY_LOGFILE"))
        aaAppendToFile(path, line, n);
    else if (int priority = systemPriority(severity); priority >= 0)
        aaLinuxSysLogWrite(priority, nullptr, true, line, n);
}

} // namespace

// Constant as well, because aaPipeline points here from the very beginning.
constinit const Pipeline aaEarlyPipeline{room, process, false};
