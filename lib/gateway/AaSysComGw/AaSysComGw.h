/* SysCom between nodes over IP. */
#ifndef AA_SYS_COM_GW_H
#define AA_SYS_COM_GW_H

#include "AaBase.h"

/* Called by SysCom: the gateway's EU is created at the start of the CE and goes to work once the own node id
   is known. 1 done, 0 failed. */
AA_API u32 AaSysComGwCreate(u32 stackSize, u32 priority, u16 gwCpid);
AA_API u32 AaSysComGwStart(void);
AA_API void AaSysComGwSetIPv6Enabled(u32 enabled);

/* Start and stop, called by the start-up service only. */
AA_API void AaSysComGwAddShellCommands(void);

#endif
