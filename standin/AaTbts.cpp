#include "AaTbts.h"

__attribute__((weak)) void AaTbtsInitCe(void) {}
__attribute__((weak)) void AaTbtsInitEe(void) {}
__attribute__((weak)) void AaTbtsExitEe(void) {}
__attribute__((weak)) void AaTbtsAddShellCommands(void) {}
