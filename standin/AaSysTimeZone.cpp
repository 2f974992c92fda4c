// The time zone until its part is there: the offset that the start of the service found.
#include "AaSysTimeZone.h"
#include "AaSysTimeShared.h"

#define WEAK __attribute__((weak))

WEAK i32 AaSysTimeTimezoneGetOffset(void)
{
    return aaSysTimeShared.zone ? aaSysTimeShared.zone->offsetMinutes.load() : 0;
}

WEAK void AaSysTimeAddTimeZone(SAaTimeOptimized* time, i32 offsetMinutes)
{
    SAaTimeOptimized utc = *time;
    u64 microseconds = 0;
    AaUtcTimeMicrosecondsToUnixTime(utc, &microseconds);
    AaSysTimeConvertSecondsToTimeOptimized(time_t(microseconds / 1000000) + offsetMinutes * 60, time);
}
