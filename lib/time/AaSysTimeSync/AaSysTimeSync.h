/* Frame time in step between the nodes of a base station. */
#ifndef AA_SYS_TIME_SYNC_H
#define AA_SYS_TIME_SYNC_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API void AaSysTimeAddShellCommands(u32 isCe);

#endif
