#include "AaSysComGw.h"

__attribute__((weak)) void AaSysComGwAddShellCommands(void) {}
