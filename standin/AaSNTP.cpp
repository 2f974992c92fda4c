#include "AaSNTP.h"

__attribute__((weak)) u32 AaSNTPCeInit(void)
{
    return 0;
}
__attribute__((weak)) u32 AaSNTPEeInit(void)
{
    return 0;
}
