/* The start mode: whether this process is the node's daemon (CE) or an application (EE). */
#ifndef AA_STARTUP_MODE_H
#define AA_STARTUP_MODE_H

#include "AaBase.h"

typedef enum EAaStartupMode {
    EAaStartupMode_Ce = 0,
    EAaStartupMode_Ee = 1,
    EAaStartupMode_NotSet = 2
} EAaStartupMode;

/* The early configuration step sets the mode once. Returns 1, or 0 if refused. */
AA_API u32 AaStartupSetStartupMode(u32 mode);
AA_API i32 AaStartupGetStartupMode(void);
AA_API u32 AaStartupIsCeStartupMode(void); /* ends the process if the mode is not set */

/* Returns 1 if the node runs in a container and shares its board with other nodes. Such a node uses no
   watchdog, reboot, TFTP or process dumps. */
AA_API u32 AaStartupRatModeEnabled(void);

#endif
