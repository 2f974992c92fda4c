/* Named counters, durations and histograms of a process. */
#ifndef AA_STATISTICS_H
#define AA_STATISTICS_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API void AaGpuCountCeInit(void);
AA_API void AaGpuCountEeInit(void);
AA_API void AaGpuDurCeInit(void);
AA_API void AaGpuDurEeInit(void);
AA_API void AaGpuHistogramCeInit(void);
AA_API void AaGpuHistogramEeInit(void);
AA_API void AaStatisticsAddShellCommands(void);

#endif
