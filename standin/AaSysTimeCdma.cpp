// The CDMA mode file until its part is there: nothing is kept.
#include "AaSysTimeCdma.h"

__attribute__((weak)) u32 AaCdmaTimeFileCreate(void)
{
    return 0;
}
__attribute__((weak)) u32 AaCdmaTimeFileUnmap(void)
{
    return 0;
}
