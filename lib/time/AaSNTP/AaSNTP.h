/* Keeps the clock in step with time servers. */
#ifndef AA_SNTP_H
#define AA_SNTP_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API u32 AaSNTPCeInit(void);
AA_API u32 AaSNTPEeInit(void);

#endif
