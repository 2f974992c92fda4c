#include "AaAllocationTrace.h"

__attribute__((weak)) void AaAllocationTraceAddShellCommands(void) {}
