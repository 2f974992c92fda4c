/* The broker server on the master node. It carries publications and subscriptions between the nodes. */
#ifndef AA_SYS_MB_SERVER_H
#define AA_SYS_MB_SERVER_H

#include "AaBase.h"

/* Start and stop. Only the start-up service calls them. The server starts when this node is known to be the
   master. */
AA_API void AaSysMbServerInit(void);
AA_API void AaSysMbServerExit(void);
AA_API void AaSysMbAddShellCommands(void);

#endif
