/* The file that keeps the CDMA synchronisation mode. */
#ifndef AA_SYS_TIME_CDMA_H
#define AA_SYS_TIME_CDMA_H

#include "AaSysTime.h"

/* 0 done, 1 failed. */
AA_API u32 AaCdmaTimeFileCreate(void);
AA_API u32 AaCdmaTimeFileUnmap(void);

#endif
