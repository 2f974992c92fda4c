// Lines for the Linux system log. Keeps no state and takes no lock, so it works in signal handlers, inside
// malloc and after fork, and leaves the application's own openlog() alone.
#pragma once
#include "AaBase.h"
#include <cstdarg>
#include <syslog.h>

// ident NULL: QOX_EARLY_LOG_TAG of the environment, or "QOX". withPid adds "[pid]" behind it.
void aaLinuxSysLogWrite(int priority, const char* ident, bool withPid, const char* text, size_t length);
void aaLinuxSysLog(int priority, const char* format, ...) AA_PRINTF(2, 3);
