#include "AaMemAdapter.h"

__attribute__((weak)) u32 AaMemAdapterCeInit(void)
{
    return 0;
}
__attribute__((weak)) u32 AaMemAdapterEeInit(void)
{
    return 0;
}
__attribute__((weak)) u32 AaMemAdapterEeUninit(void)
{
    return 0;
}
__attribute__((weak)) void AaMemAdapterAddShellCommands(void) {}
