/* Tracing of SysCom messages. Clients ask for it by message (AaTraceMessages.h). The recorder keeps the last
   messages to and from other nodes for snapshots, when the tag "qox.service.aatrace.maxfilesize" gives it 1
   to 100 MiB at the daemon's start. */
#ifndef AA_TRACE_H
#define AA_TRACE_H

#include "AaBase.h"

/* 0: a message is traced once, where it is seen first. Otherwise when it is sent and when it is received.
   Each configuration takes it from the R&D parameter "AaTraceTracingMode" again. */
AA_API void AaTraceTracingModeSet(u32 mode);
AA_API u32 AaTraceTracingModeGet(void);

/* The recorder at run time, for tests: it records in the calling process and in those that start later. 0
   when it runs. */
AA_API u32 AaTraceRecTestabilityStart(u32 sizeMiB);
AA_API void AaTraceRecTestabilityStop(void);

/* Start and stop, called by the start-up service only. 0 when started. */
AA_API u32 AaTraceInit(void);
AA_API u32 AaTraceInitCe(void);
AA_API void AaTraceExitCe(void);
AA_API u32 AaTraceInitEe(void);
AA_API void AaTraceExitEe(void);

#endif
