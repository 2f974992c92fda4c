/* Tracing of messages. */
#ifndef AA_TRACE_H
#define AA_TRACE_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API u32 AaTraceInitCe(void);
AA_API u32 AaTraceInitEe(void);
AA_API void AaTraceExitEe(void);

#endif
