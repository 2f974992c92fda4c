/* Traces the memory use of a process. */
#ifndef AA_MEM_ADAPTER_H
#define AA_MEM_ADAPTER_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API u32 AaMemAdapterCeInit(void);
AA_API u32 AaMemAdapterEeInit(void);
AA_API u32 AaMemAdapterEeUninit(void);
AA_API void AaMemAdapterAddShellCommands(void);

#endif
