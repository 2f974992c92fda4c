/*
 * Writes error reports to stderr and the system log, and aborts the process for fatal ones. Fatal
 * raises and failed assertions both end in AaErrorFatalExceptionRaise, which writes before it
 * aborts.
 */
#include "AaError.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <syslog.h>

// Indexed by the enum's value, so the order must follow EAaErrorFatality.
const char* const AAERROR_FATALITY_STR[EAaErrorFatality_NbrOf] = {
    "EAaErrorFatality_NonFatal", "EAaErrorFatality_Fatal", "EAaErrorFatality_System", "EAaErrorFatality_Supervision"};

static void write(i32 code, const void* extra, u32 extraLength, const char* description, const char* file, i32 line)
{
    char text[512];
    // Extra data is printed for code 1 only, and its length limits the read, so it needs no
    // terminator. For other codes the precision is 0 and the bytes are not touched. Longer reports
    // are cut to 511 characters.
    std::snprintf(text, sizeof text, "exception report: code 0x%x, %s: %.*s (%s:%d)", unsigned(code),
                  description ? description : "", code == 1 ? int(extraLength) : 0,
                  extra ? static_cast<const char*>(extra) : "", file ? file : "", line);
    std::fprintf(stderr, "%s\n", text);
    syslog(LOG_ERR, "%s", text);
}

i32 AaErrorExceptionRaise(EAaErrorFatality fatality, i32 code, const void* extra, u32 extraLength,
                          const char* description, const char* file, i32 line)
{
    if (fatality == EAaErrorFatality_Fatal)
        AaErrorFatalExceptionRaise(code, extra, extraLength, description, file, line);
    write(code, extra, extraLength, description, file, line);
    return 0;
}

void AaErrorFatalExceptionRaise(i32 code, const void* extra, u32 extraLength, const char* description, const char* file,
                                i32 line)
{
    write(code, extra, extraLength, description, file, line);
    // Restores the default action, so that abort ends the process without running an installed
    // SIGABRT handler.
    signal(SIGABRT, SIG_DFL);
    abort();
}

void AaErrorAssertion(const char* expression, const char* file, i32 line)
{
    // Code 1 makes the expression appear as text in the report.
    AaErrorFatalExceptionRaise(1, expression, u32(strlen(expression)), "Assertion error occurred", file, line);
}
