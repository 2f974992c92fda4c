#include "AaSysMbServer.h"

__attribute__((weak)) void AaSysMbServerInit(void) {}
__attribute__((weak)) void AaSysMbAddShellCommands(void) {}
