#include "AaWcdma.h"

__attribute__((weak)) u32 AaWcdmaTimeCeStartup(void)
{
    return 0;
}
__attribute__((weak)) u32 AaWcdmaTimeEeStartup(void)
{
    return 0;
}
