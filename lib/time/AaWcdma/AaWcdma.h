/* WCDMA frame time. */
#ifndef AA_WCDMA_H
#define AA_WCDMA_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API u32 AaWcdmaTimeCeStartup(void);
AA_API u32 AaWcdmaTimeEeStartup(void);

#endif
