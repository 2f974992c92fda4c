#include "AaSysLog.h"

__attribute__((weak)) void AaSysLogAddShellCommands(void) {}
