/* Boot checkpoints. */
#ifndef AA_STARTUP_TIME_H
#define AA_STARTUP_TIME_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API void AaStartupTimeCeInit(void);
AA_API void AaStartupTimeEeInit(void);
AA_API void AaStartupTimeCePrepareToShutdown(void);
AA_API void AaStartupTimeCeUninit(void);
AA_API void AaStartupTimeEeUninit(void);
AA_API void AaStartupTimeAddShellCommands(void);

#endif
