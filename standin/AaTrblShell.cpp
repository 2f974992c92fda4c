// The troubleshooting commands until they are there.
#include "AaTrbl.h"

__attribute__((weak)) i32 AaTrblAddShellCommands(void)
{
    return 0;
}
