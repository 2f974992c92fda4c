/* The node's time zone: a fixed offset, or a zone of the system's database with its daylight-saving changes.
   Setting it changes /etc/localtime, and TZ in the calling process. The process that set a zone by name
   follows its changes and shows them in its u16 tag "qox.service.aasystime.isdstactive". The daemon also
   follows them, within 10 s. */
#ifndef AA_SYS_TIME_ZONE_H
#define AA_SYS_TIME_ZONE_H

#include "AaSysTime.h"

/* Sets an offset in minutes east of UTC, -720 to 840. */
AA_API EAaSysTimeRetVal AaSysTimeTimezoneSetByOffset(i32 offsetMinutes);
/* Sets a zone such as "Europe/Helsinki": at most 99 letters, digits and _ + - /. */
AA_API EAaSysTimeRetVal AaSysTimeTimezoneSetByName(const char* name);

/* Returns by how many minutes local time is ahead of UTC. Never waits for a set call. */
AA_API i32 AaSysTimeTimezoneGetOffset(void);
/* Returns by how many minutes local time is ahead of the zone's standard time. */
AA_API i32 AaSysTimeGetDstOffset(void);
/* Adds the offset to the time. */
AA_API void AaSysTimeAddTimeZone(SAaTimeOptimized* time, i32 offsetMinutes);

#endif
