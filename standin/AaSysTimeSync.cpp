#include "AaSysTimeSync.h"

__attribute__((weak)) void AaSysTimeAddShellCommands(u32) {}
