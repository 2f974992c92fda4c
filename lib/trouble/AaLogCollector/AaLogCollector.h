/* Streams the logs of a node to a collector. */
#ifndef AA_LOG_COLLECTOR_H
#define AA_LOG_COLLECTOR_H

#include "AaBase.h"

/* length bytes of log lines, each ended by a NUL. The length when they were streamed, else 0. */
AA_API u32 AaLogCollectorSyslogWrite(const char* lines, u32 length);

/* Start and stop, called by the start-up service only. */
AA_API void AaLogCollectorInitCe(void);
AA_API void AaLogCollectorInitEe(void);
AA_API void AaLogCollectorExitEe(void);

#endif
