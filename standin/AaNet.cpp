#include "AaNet.h"
#include <grp.h>

__attribute__((weak)) u32 AaNetServiceCeInit(void)
{
    return 0;
}
__attribute__((weak)) const struct group* AaNetGetGroupId(void)
{
    return getgrnam("root");
}
