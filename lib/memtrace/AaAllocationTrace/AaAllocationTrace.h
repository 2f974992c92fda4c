/* Traces single allocations. */
#ifndef AA_ALLOCATION_TRACE_H
#define AA_ALLOCATION_TRACE_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API void AaAllocationTraceAddShellCommands(void);

#endif
