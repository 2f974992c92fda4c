/* SysCom between nodes over IP. */
#ifndef AA_SYS_COM_GW_H
#define AA_SYS_COM_GW_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API void AaSysComGwAddShellCommands(void);

#endif
