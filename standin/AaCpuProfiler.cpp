#include "AaCpuProfiler.h"

__attribute__((weak)) void AaCpuProfilerAddShellCommands(void) {}
