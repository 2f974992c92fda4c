// Ends the applications of the process group without knowing them.
#include "AaStartupMonitor.h"
#include <csignal>
#include <ctime>

#define WEAK __attribute__((weak))

WEAK bool AaStartupCeStartEeMonitoring(void) { return true; }
WEAK void AaStartupCeStopEeMonitoring(void) {}
WEAK bool AaStartupTerminateEEsInProcessGroup(void)
{
    killpg(0, SIGTERM);
    const timespec second{1, 0};
    nanosleep(&second, nullptr);
    return true;
}
WEAK void AaStartupNotifyEeStart(void) {}
WEAK void AaStartupNotifyEeExit(void) {}
WEAK void AaStartupDisableEENotification(void) {}
