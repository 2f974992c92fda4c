#include "AaSysComKernelGw.h"

__attribute__((weak)) u32 AaSysComKernelGwInitCe(void)
{
    return 0;
}
__attribute__((weak)) void AaSysComKernelGwExitCe(void) {}
__attribute__((weak)) void AaSysComKernelGwAddShellCommands(void) {}
