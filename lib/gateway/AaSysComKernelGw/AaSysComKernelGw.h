/* SysCom between nodes through the kernel. */
#ifndef AA_SYS_COM_KERNEL_GW_H
#define AA_SYS_COM_KERNEL_GW_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API u32 AaSysComKernelGwInitCe(void);
AA_API void AaSysComKernelGwExitCe(void);
AA_API void AaSysComKernelGwAddShellCommands(void);

#endif
