/* Samples where a process spends its time. */
#ifndef AA_CPU_PROFILER_H
#define AA_CPU_PROFILER_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API void AaCpuProfilerAddShellCommands(void);

#endif
