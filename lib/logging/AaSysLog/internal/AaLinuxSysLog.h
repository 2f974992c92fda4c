// These functions write to the Linux system log. They take no lock, so they work in signal handlers, inside
// malloc and after fork. They don't change what the application set with openlog().
#pragma once
#include "AaBase.h"
#include <cstdarg>
#include <syslog.h>

// If ident is NULL, the name is QOX_EARLY_LOG_TAG of the environment, or "QOX". withPid appends "[pid]" to
// it.
void aaLinuxSysLogWrite(int priority, const char* ident, bool withPid, const char* text, size_t length);
void aaLinuxSysLog(int priority, const char* format, ...) AA_PRINTF(2, 3);
