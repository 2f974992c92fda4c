/* Lets the daemon know the running applications (EEs) of the node, and ends them. */
#ifndef AA_STARTUP_MONITOR_H
#define AA_STARTUP_MONITOR_H

#include "AaBase.h"
#ifndef __cplusplus
#include <stdbool.h>
#endif

/* For the daemon. */
AA_API bool AaStartupCeStartEeMonitoring(void);
AA_API void AaStartupCeStopEeMonitoring(void);
/* Sends SIGTERM to the daemon's process group and to all other applications. After 3 s, kills the
   applications and launched processes that are left. Returns true if none had to be killed. */
AA_API bool AaStartupTerminateEEsInProcessGroup(void);

/* For an application: notify the daemon that it has started, or that it ends. */
AA_API void AaStartupNotifyEeStart(void);
AA_API void AaStartupNotifyEeExit(void);
AA_API void AaStartupDisableEENotification(void);

#endif
