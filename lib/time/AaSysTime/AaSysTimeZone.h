/* The node's time zone: a fixed offset, or a zone of the system's database with its daylight-saving changes.
   Setting it changes /etc/localtime, and TZ in the calling process. The process that set a zone by name
   follows its changes and shows them in its u16 tag "qox.service.aasystime.isdstactive". The daemon follows
   them too, at most 10 s late. */
#ifndef AA_SYS_TIME_ZONE_H
#define AA_SYS_TIME_ZONE_H

#include "AaSysTime.h"

/* Minutes east of UTC, -720 to 840. */
AA_API EAaSysTimeRetVal AaSysTimeTimezoneSetByOffset(i32 offsetMinutes);
/* Such as "Europe/Helsinki": at most 99 letters, digits and _ + - /. */
AA_API EAaSysTimeRetVal AaSysTimeTimezoneSetByName(const char* name);

/* Minutes that local time is ahead of UTC. Never waits for a set call. */
AA_API i32 AaSysTimeTimezoneGetOffset(void);
/* Minutes that local time is ahead of the zone's standard time. */
AA_API i32 AaSysTimeGetDstOffset(void);
/* Shifts a time by that many minutes. */
AA_API void AaSysTimeAddTimeZone(SAaTimeOptimized* time, i32 offsetMinutes);

#endif
