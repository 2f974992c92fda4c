/* What kind of process this is: the node's daemon (CE) or an application (EE). */
#ifndef AA_STARTUP_MODE_H
#define AA_STARTUP_MODE_H

#include "AaBase.h"

typedef enum EAaStartupMode {
    EAaStartupMode_Ce = 0,
    EAaStartupMode_Ee = 1,
    EAaStartupMode_NotSet = 2
} EAaStartupMode;

/* The mode is set once, by the early configuration step: 1 set, 0 refused. */
AA_API u32 AaStartupSetStartupMode(u32 mode);
AA_API i32 AaStartupGetStartupMode(void);
AA_API u32 AaStartupIsCeStartupMode(void); /* ends the process when the mode is not set */

/* 1 when the node runs beside others in a container: no watchdog, reboot, TFTP or process dumps. */
AA_API u32 AaStartupRatModeEnabled(void);

#endif
