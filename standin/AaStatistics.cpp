#include "AaStatistics.h"

__attribute__((weak)) void AaGpuCountCeInit(void) {}
__attribute__((weak)) void AaGpuCountEeInit(void) {}
__attribute__((weak)) void AaGpuDurCeInit(void) {}
__attribute__((weak)) void AaGpuDurEeInit(void) {}
__attribute__((weak)) void AaGpuHistogramCeInit(void) {}
__attribute__((weak)) void AaGpuHistogramEeInit(void) {}
__attribute__((weak)) void AaStatisticsAddShellCommands(void) {}
