// Writes a report. Uses stack buffers only, because it must work in a signal handler and when memory is
// exhausted or damaged.
#include "AaAssert.h"
#include "AaErrorCodeRange.h"
#include "AaGpuHelpers.h"
#include "AaGuards.h"
#include "AaLinuxSysLog.h"
#include "AaPro.h"
#include "AaProcFile.h"
#include "AaErrorPrint.h"
#include "AaErrorReporting.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <execinfo.h>
#include <pthread.h>
#include <unistd.h>

const char* const AAERROR_FATALITY_STR[EAaErrorFatality_NbrOf] = {
    "EAaErrorFatality_NonFatal", "EAaErrorFatality_Fatal", "EAaErrorFatality_System",
    "EAaErrorFatality_Supervision"};

constinit SAaErrorParameters aaerrorParameters;
static SAaErrorExceptionTrace exceptionTrace;
// Counts fatal reports raised by handlers of fatal reports: the second one calls no handlers, the third one
// only aborts.
static thread_local u32 fatalDepth = 0;

SAaErrorParameters* AaErrorGetParametersStructure()
{
    return &aaerrorParameters;
}
SAaErrorExceptionTrace* AaErrorGetExceptionTrace()
{
    return &exceptionTrace;
}
i32 AaErrorGetContext()
{
    return aaerrorParameters.context;
}

namespace {

struct Exception {
    u32 euId;
    u32 osThread;
    u32 pid;
    char command[256];
    char euName[AAPRO_EU_NAME_LENGTH];
    u32 coreGeneration = 0;
    EAaErrorFatality fatality;
    i32 code;
    const void* extra;
    u32 extraLength;
    const char* description;
    const char* file;
    i32 line;
};

constexpr u32 logOnly = AAGPUHELPERS_OUTPUT_LOG;
constexpr u32 bothLogs = AAGPUHELPERS_OUTPUT_LOG | AAGPUHELPERS_OUTPUT_SYSTEM_LOG;

// Writes the lines of a report, each after the process id.
class Lines {
public:
    explicit Lines(const Exception& e)
        : outputs_(e.fatality == EAaErrorFatality_NonFatal ? logOnly : bothLogs), pid_(e.pid)
    {
    }
    void operator()(const char* format, ...) const AA_PRINTF(2, 3)
    {
        va_list arguments;
        va_start(arguments, format);
        write(outputs_, format, arguments);
        va_end(arguments);
    }
    void closing(const char* format, ...) const AA_PRINTF(2, 3)
    {
        va_list arguments;
        va_start(arguments, format);
        write(bothLogs, format, arguments);
        va_end(arguments);
    }
    u32 outputs() const { return outputs_; }

private:
    void write(u32 outputs, const char* format, va_list arguments) const AA_PRINTF(3, 0)
    {
        char text[480];
        std::vsnprintf(text, sizeof text, format, arguments);
        AaGpuHelpersBacktraceLogPrint(outputs, aaerrorParameters.eeName, "(pid:%u) %s", pid_, text);
    }
    u32 outputs_;
    u32 pid_;
};

void readCommand(char (&command)[256])
{
    ssize_t length = aaReadProcFile("/proc/self/cmdline", command);
    while (length > 0 && command[length - 1] == 0)
        --length;
    for (ssize_t i = 0; i < length; ++i)
        if (command[i] == 0)
            command[i] = ' ';
}

void GetExceptionInfo(Exception& e)
{
    step();
    e.euId = AaProEuCurrent();
    e.osThread = u32(pthread_self());
    e.pid = u32(getpid());
    readCommand(e.command);
    step();
    if (!AaProEuGetName(e.euId, e.euName, sizeof e.euName))
        std::strcpy(e.euName, "Unknown");
    if (e.fatality == EAaErrorFatality_NonFatal)
        return;
    char text[128];
    int length =
        std::snprintf(text, sizeof text, "%s(): Preparing Error Exception Report for \"%s\" execution unit",
                      __func__, e.euName);
    aaLinuxSysLogWrite(LOG_INFO, "ERR", true, text, size_t(length));
    print.inf("%s", text);
}

void printCoreGenerationStatus(const Exception& e, const Lines& line)
{
    step();
    static const char* const reasons[] = {"", "Shutdown in progress", "Owner of EE request",
                                          "Core Dump R&D tag not set"};
    if (e.coreGeneration == 0)
        line("Core dump generation is enabled");
    else if (e.coreGeneration < std::size(reasons))
        line("Core dump generation is disabled (reason '%s')", reasons[e.coreGeneration]);
    else
        print.wrn("%s: Undefined behavior (coreGeneration=%d)", __func__, e.coreGeneration);
}

void LogExceptionHeader(const Exception& e, const Lines& line)
{
    step();
    line("NEW -=-= Error Handler exception report =-=-");
    if (e.fatality == EAaErrorFatality_Supervision)
        line("Supervision detected an issue with '%s'", e.euName);
    line("Please contact the owner of '%s'", e.euName);
    if (e.fatality == EAaErrorFatality_Fatal || e.fatality == EAaErrorFatality_System)
        printCoreGenerationStatus(e, line);
    step();
    line("fatality       : %i (%s)", e.fatality, AAERROR_FATALITY_STR[e.fatality]);
    if (e.code < 4)
        line("code           : internal (%u)", u32(e.code));
    else if (e.code < aaErrorEndCode)
        line("code           : QOX (%u)", u32(e.code) - aaErrorFirstCode);
    else
        line("code           : %u (0x%X)", u32(e.code), u32(e.code));
    line("description    : %s", e.description ? e.description : "");
    line("EU name        : %s", e.euName);
    line("EE id (OS)     : %u (0x%X)", e.pid, e.pid);
    line("EU id          : %u (0x%X)", e.euId, e.euId);
    line("EU id (OS)     : %u (0x%X)", e.osThread, e.osThread);
    line("EE command     : %s", e.command);
    if (e.file && e.fatality != EAaErrorFatality_Supervision) {
        line("filename       : %s", e.file);
        line("line number    : %i", e.line);
    } else {
        line("filename       : not defined");
    }
}

void LogExceptionExtra(const Exception& e, const Lines& line)
{
    step();
    if (!e.extra || e.extraLength == 0) {
        line("extra          : not defined");
        return;
    }
    line("extra          : %p, length: %i", e.extra, i32(e.extraLength));
    if (e.code == 1) { // the extra data is text, perhaps without a NUL
        line("                 %.*s", int(std::min<u32>(e.extraLength, 4096)),
             static_cast<const char*>(e.extra));
        return;
    }
    auto* cursor = static_cast<u8*>(const_cast<void*>(e.extra));
    for (u32 remaining = e.extraLength, before = 0; remaining != 0 && remaining != before;) {
        char text[52];
        before = remaining;
        AaGpuHelpersHexdumpBuild(&cursor, &remaining, text, sizeof text, 4, 1, 1);
        line("                 %s", text);
    }
}

void LogExceptionCalltrace(const Exception& e, const Lines& line)
{
    step();
    SAaErrorParameters& p = aaerrorParameters;
    if (e.fatality == EAaErrorFatality_System)
        p.savedTraceCount = u32(backtrace(p.savedTrace, SAaErrorParameters::maxTrace));
    if (e.fatality == EAaErrorFatality_Supervision)
        return;
    line("calltrace:");
    step();
    if (p.signalNumber && p.savedTraceCount)
        AaGpuHelpersBacktrace_DumpIpsBT(line.outputs(), e.fatality, p.signalContext, p.savedTrace,
                                        p.savedTraceCount, p.eeName);
    else
        AaGpuHelpersBacktrace_DumpIps(line.outputs(), e.fatality, nullptr, p.eeName);
}

void writeReport(const Exception& e, const Lines& line)
{
    LogExceptionHeader(e, line);
    LogExceptionExtra(e, line);
    LogExceptionCalltrace(e, line);
}

// Skips the flush if another thread has locked standard output, because that thread may be stuck.
void flushStandardOutput()
{
    if (ftrylockfile(stdout) != 0)
        return;
    fflush_unlocked(stdout);
    funlockfile(stdout);
}

[[noreturn]] void handleFatalException(Exception& e)
{
    step();
    if (++fatalDepth > 2)
        AaErrorAbortProcess();
    Lines line(e);
    writeReport(e, line);
    if (fatalDepth == 1)
        CallRegisteredHandler(EAaErrorFatality_Fatal, e.code, e.extra, e.extraLength);
    step();
    line.closing("===>>> aborting current EE");
    flushStandardOutput();
    AaErrorAbortProcess();
}

i32 handleException(Exception& e)
{
    step();
    Lines line(e);
    writeReport(e, line);
    i32 result = CallRegisteredHandler(e.fatality, e.code, e.extra, e.extraLength);
    step();
    if (e.fatality == EAaErrorFatality_System)
        line.closing("===>>> letting OS handle the error");
    else if (e.fatality == EAaErrorFatality_Supervision)
        line.closing("===>>> further steps will be taken by supervisor");
    flushStandardOutput();
    return result;
}

Exception makeException(EAaErrorFatality fatality, i32 code, const void* extra, u32 extraLength,
                        const char* description, const char* file, i32 line)
{
    Exception e;
    e.fatality = fatality;
    e.code = code;
    e.extra = extra;
    e.extraLength = extraLength;
    e.description = description;
    e.file = file;
    e.line = line;
    GetExceptionInfo(e);
    step();
    if (fatality == EAaErrorFatality_Fatal || fatality == EAaErrorFatality_System)
        e.coreGeneration = configureCoreGenerationForEE();
    return e;
}

// Permission to write a report; at most 20 run at the same time.
class ReportUnit {
public:
    ReportUnit() : counted_(aaerrorParameters.reportsLimited), granted_(true)
    {
        if (counted_ && aaerrorParameters.reports.fetch_add(1) >= 20) {
            aaerrorParameters.reports.fetch_sub(1);
            counted_ = granted_ = false;
        }
    }
    ~ReportUnit()
    {
        if (counted_)
            aaerrorParameters.reports.fetch_sub(1);
    }
    ReportUnit(const ReportUnit&) = delete;
    ReportUnit& operator=(const ReportUnit&) = delete;
    bool granted() const { return granted_; }

private:
    bool counted_, granted_;
};

} // namespace

i32 AaErrorExceptionRaise(u32 fatality, i32 code, const void* extra, u32 extraLength, const char* description,
                          const char* file, i32 line)
{
    if (fatality >= EAaErrorFatality_NbrOf)
        return AaErrorExceptionRaise(EAaErrorFatality_NonFatal, 3, nullptr, 0,
                                     "Invalid parameters given to call AaErrorExceptionRaise", file, line);
    // Callers rely on a fatal report not returning, so it needs no permission.
    if (fatality == EAaErrorFatality_Fatal)
        AaErrorFatalExceptionRaise(code, extra, extraLength, description, file, line);
    ReportUnit unit;
    if (!unit.granted())
        return 0;
    step();
    AaCancelGuard cancel;
    Exception e =
        makeException(EAaErrorFatality(fatality), code, extra, extraLength, description, file, line);
    return handleException(e);
}

void AaErrorFatalExceptionRaise(i32 code, const void* extra, u32 extraLength, const char* description,
                                const char* file, i32 line)
{
    AaCancelGuard cancel;
    Exception e = makeException(EAaErrorFatality_Fatal, code, extra, extraLength, description, file, line);
    handleFatalException(e);
}

void AaErrorAssertion(const char* expression, const char* file, i32 line)
{
    AaErrorFatalExceptionRaise(1, expression, expression ? u32(std::strlen(expression)) : 0,
                               "Assertion error occurred", file, line);
}

void AaErrorAbortProcess()
{
    signal(SIGABRT, SIG_DFL);
    aaerrorParameters.interruptedLock.putBack();
    abort();
}
