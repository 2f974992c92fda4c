#include "AaFile.h"

__attribute__((weak)) void AaFileAddShellCommands(void) {}
