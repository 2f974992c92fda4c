#include "AaTestPort.h"

__attribute__((weak)) u64 AaTestPortInitCe(void)
{
    return 0;
}
__attribute__((weak)) void AaTestPortClientAddShellCommands(void) {}
__attribute__((weak)) void AaTestPortServerAddShellCommands(void) {}
