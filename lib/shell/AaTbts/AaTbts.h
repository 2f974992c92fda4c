/* Runs test cases in a process. */
#ifndef AA_TBTS_H
#define AA_TBTS_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API void AaTbtsInitCe(void);
AA_API void AaTbtsInitEe(void);
AA_API void AaTbtsExitEe(void);
AA_API void AaTbtsAddShellCommands(void);

#endif
