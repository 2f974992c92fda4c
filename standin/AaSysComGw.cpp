// Until the IP gateway comes: no routes over IP.
#include "AaSysComGw.h"

#define WEAK __attribute__((weak))

WEAK i32 AaSysComGwCreate(u32, u32, u16)
{
    return 1;
}
WEAK i32 AaSysComGwStart(void)
{
    return 1;
}
WEAK void AaSysComGwSetIPv6Enabled(u32) {}
WEAK i32 AaSysComGwAddShellCommands(void)
{
    return 0;
}
