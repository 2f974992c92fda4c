/* Tracing of SysCom messages. Clients request it by message (AaTraceMessages.h). The recorder keeps the last
   messages to and from other nodes for snapshots. It runs if the tag "qox.service.aatrace.maxfilesize" is 1
   to 100 (MiB) when the daemon starts. */
#ifndef AA_TRACE_H
#define AA_TRACE_H

#include "AaBase.h"

/* Mode 0 traces a message once, where it is seen first. Other modes trace it when it is sent and again when
   it is received. Each configuration resets the mode to the R&D parameter "AaTraceTracingMode". */
AA_API void AaTraceTracingModeSet(u32 mode);
AA_API u32 AaTraceTracingModeGet(void);

/* Starts the recorder at run time, for tests. It records in the calling process and in those that start
   later. Returns 0 when it runs. */
AA_API u32 AaTraceRecTestabilityStart(u32 sizeMiB);
AA_API void AaTraceRecTestabilityStop(void);

/* Start and stop; only the start-up service calls these. Return 0: started. */
AA_API u32 AaTraceInit(void);
AA_API u32 AaTraceInitCe(void);
AA_API void AaTraceExitCe(void);
AA_API u32 AaTraceInitEe(void);
AA_API void AaTraceExitEe(void);

#endif
