/* What a cold reset must not lose. */
#ifndef AA_POSTMORTEM_H
#define AA_POSTMORTEM_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API u32 AaPostmortemInitCe(void);
AA_API u32 AaPostmortemInitEeEarly(void);
AA_API u32 AaPostmortemInitEe(void);
AA_API u32 AaPostmortemUninitEe(void);

#endif
