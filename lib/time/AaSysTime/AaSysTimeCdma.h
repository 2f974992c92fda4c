/* CDMA system time: frames of 10 ms since 1980-01-06. The values belong to the node; frame synchronisation
   copies them to other nodes. Unless stated otherwise, functions return 0: done, 1: failed, 2: a NULL
   pointer. */
#ifndef AA_SYS_TIME_CDMA_H
#define AA_SYS_TIME_CDMA_H

#include "AaSysTime.h"

/* Connects CDMA time to the frame clock and makes it valid. */
AA_API u32 AaCdmaTimeOffset(const SAaTime* utc, u64 utcValidAtBcn);
AA_API u32 AaCdmaTimeInvalid(void);
AA_API u32 AaCdmaTimePpsTimingOffset(u32 offset);

/* The synchronisation mode, 0 or 1. Processes in RAT mode read it from a file. */
AA_API u32 AaCdmaSyncModeSet(u32 mode);
AA_API u32 AaCdmaSyncModeGet(void);

/* Manage that file; only the start and stop of the time service call these. */
AA_API u32 AaCdmaTimeFileCreate(void);
AA_API u32 AaCdmaTimeFileMap_paramReadOnly(u32 readOnly);
AA_API u32 AaCdmaTimeFileUnmap(void);

#endif
