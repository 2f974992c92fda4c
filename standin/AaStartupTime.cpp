#include "AaStartupTime.h"

__attribute__((weak)) void AaStartupTimeCeInit(void) {}
__attribute__((weak)) void AaStartupTimeEeInit(void) {}
__attribute__((weak)) void AaStartupTimeCePrepareToShutdown(void) {}
__attribute__((weak)) void AaStartupTimeCeUninit(void) {}
__attribute__((weak)) void AaStartupTimeEeUninit(void) {}
__attribute__((weak)) void AaStartupTimeAddShellCommands(void) {}
