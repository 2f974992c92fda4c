/* The node's time zone. */
#ifndef AA_SYS_TIME_ZONE_H
#define AA_SYS_TIME_ZONE_H

#include "AaSysTime.h"

/* Minutes that local time is ahead of UTC. */
AA_API i32 AaSysTimeTimezoneGetOffset(void);
/* Shifts a time by that many minutes. */
AA_API void AaSysTimeAddTimeZone(SAaTimeOptimized* time, i32 offsetMinutes);

#endif
