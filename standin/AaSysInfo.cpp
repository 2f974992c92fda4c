#include "AaSysInfo.h"

__attribute__((weak)) void AaSysInfoInitCe(void) {}
__attribute__((weak)) void AaSysInfoInitEe(void) {}
__attribute__((weak)) void AaSysInfoUnInitMemoryEe(void) {}
__attribute__((weak)) void AaSysInfoAddShellCommands(void) {}
