// Until the IP gateway comes: no routes over IP.
#include "AaSysComGw.h"

#define WEAK __attribute__((weak))

WEAK u32 AaSysComGwCreate(u32, u32, u16)
{
    return 1;
}
WEAK u32 AaSysComGwStart(void)
{
    return 1;
}
WEAK void AaSysComGwSetIPv6Enabled(u32) {}
WEAK void AaSysComGwAddShellCommands(void) {}
