/* Watches memory, CPU and message pool of the node. */
#ifndef AA_SYS_INFO_H
#define AA_SYS_INFO_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API void AaSysInfoInitCe(void);
AA_API void AaSysInfoInitEe(void);
AA_API void AaSysInfoUnInitMemoryEe(void);
AA_API void AaSysInfoAddShellCommands(void);

#endif
