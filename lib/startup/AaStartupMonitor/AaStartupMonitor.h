/* Which applications (EEs) of the node run, and how the daemon ends them. */
#ifndef AA_STARTUP_MONITOR_H
#define AA_STARTUP_MONITOR_H

#include "AaBase.h"
#ifndef __cplusplus
#include <stdbool.h>
#endif

/* In the daemon. */
AA_API bool AaStartupCeStartEeMonitoring(void);
AA_API void AaStartupCeStopEeMonitoring(void);
/* SIGTERM to the daemon's process group, after 3 s SIGKILL to the applications that are left and to what the
   daemon has launched. True when all left by themselves. */
AA_API bool AaStartupTerminateEEsInProcessGroup(void);

/* In an application: tells the daemon that it has started or leaves. */
AA_API void AaStartupNotifyEeStart(void);
AA_API void AaStartupNotifyEeExit(void);
AA_API void AaStartupDisableEENotification(void);

#endif
