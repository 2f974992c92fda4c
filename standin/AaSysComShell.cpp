#include "AaSysCom.h"

__attribute__((weak)) u32 AaSysComAddShellCommands(u32)
{
    return 0;
}
