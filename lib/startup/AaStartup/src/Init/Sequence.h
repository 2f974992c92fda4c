// Shared by the start of the daemon and that of an application.
#pragma once
#include "AaConfigTag.h"
#include "AaSysTime.h"
#include "AaTagNames.h"
#include "Startup.h"
#include <syslog.h>
#include <unistd.h>

constexpr u32 maxRadDomains = 105;

// Ends the process if it has not called the early configuration step for this mode.
inline void requireMode(EAaStartupMode mode, const char* function, const char* kind)
{
    const i32 current = AaStartupGetStartupMode();
    if (current == i32(mode))
        return;
    openlog(function, LOG_PID, LOG_USER);
    syslog(LOG_ERR, "%s: Invalid startup mode = %u. Required %s early startup not done", function,
           u32(current), kind);
    closelog();
    _exit(1);
}
