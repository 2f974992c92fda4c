/* The broker server on the master node. */
#ifndef AA_SYS_MB_SERVER_H
#define AA_SYS_MB_SERVER_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API void AaSysMbServerInit(void);
AA_API void AaSysMbAddShellCommands(void);

#endif
