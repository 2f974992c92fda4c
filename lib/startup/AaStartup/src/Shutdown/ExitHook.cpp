// Reports a process that ends through exit() or a return from main without having stopped its services.
#include "AaLinuxSysLog.h"
#include "AaPro.h"
#include "EeShutdown.h"
#include "Startup.h"
#include <cstdio>
#include <cstdlib>
#include <syslog.h>
#include <unistd.h>

namespace {
constexpr char step[] = "AaStartupAtEeExit";
TAaProEuId euId;
char euName[AAPRO_EU_NAME_LENGTH];
char eeName[AAPRO_EE_NAME_LENGTH];
pid_t pid;

void atExit()
{
    if (aaStartupIsForked())
        return;
    char text[150];
    const int length =
        snprintf(text, sizeof text, "exit() called (euId=0x%x, euName=%s, eeId=%u, eeName=%s).", euId, euName,
                 AaProEeCurrent(), eeName);
    aaLinuxSysLogWrite(LOG_INFO, step, true, text, size_t(length));
    if (aaStartupEeIsStopped())
        return;
    snprintf(
        text, sizeof text,
        "%s: Process %s exiting without QOX cleanup by calling return or exit(). Please contact %s owner",
        step, eeName, eeName);
    aaStartupReport(text, "AaStartup/src/shutdown/AaStartup_EE_Shutdown", __LINE__);
}
} // namespace

bool aaStartupIsForked()
{
    return pid != 0 && getpid() != pid;
}

void AaStartupInitAtEeExit()
{
    pid = getpid();
    euId = AaProEuCurrent();
    AaProEuGetNameCurrent(euName, sizeof euName);
    AaProEeGetNameCurrent(eeName, sizeof eeName);
    atexit(atExit);
}
