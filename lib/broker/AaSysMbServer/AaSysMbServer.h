/* The broker server: it carries publications and subscriptions between the nodes. It runs on the master node.
 */
#ifndef AA_SYS_MB_SERVER_H
#define AA_SYS_MB_SERVER_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. The server starts once this node is known to be the
 * master. */
AA_API void AaSysMbServerInit(void);
AA_API void AaSysMbServerExit(void);
AA_API void AaSysMbAddShellCommands(void);

#endif
