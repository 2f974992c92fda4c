/* Time: ticks, sleeping, calendar time and its conversions, the base-station clock number. */
#ifndef AA_SYS_TIME_H
#define AA_SYS_TIME_H

#include "AaBase.h"
#include <time.h>

/* Units of a duration. */
typedef u32 EAaSysTimeScale;
enum {
    EAaSysTimeScale_Ticks = 0,
    EAaSysTimeScale_Nanoseconds = 1,
    EAaSysTimeScale_Microseconds = 2,
    EAaSysTimeScale_Milliseconds = 3,
    EAaSysTimeScale_Seconds = 4
};

typedef u32 EAaSysTimeRetVal;
enum {
    EAaSysTimeRetVal_NoError = 0,
    EAaSysTimeRetVal_Error = 1,
    EAaSysTimeRetVal_InvalidParameter = 2,
    EAaSysTimeRetVal_NoBcn = 3 /* only from calls that return a time together with the BCN */
};

typedef struct SAaTime {
    u32 year;
    u32 month; /* 1 to 12 */
    u32 day;
    u32 hour;
    u32 minute;
    u32 second;
    u32 millisecond;
} SAaTime;

typedef struct SAaTimeOptimized {
    u16 year;
    u8 month; /* 1 to 12 */
    u8 day;
    u8 hour;
    u8 minute;
    u16 second;
    u32 microsecond;
} SAaTimeOptimized;

typedef struct SAaUnixTime {
    u32 seconds;
    u32 microseconds;
} SAaUnixTime;

/* Ticks of the raw monotonic clock. AaTicksGet gives the low half, which wraps about every 4.3 s. */
AA_API u64 AaTicks64Get(void);
AA_API u32 AaTicksGet(void);
/* Ticks per second. 0, like all scaled times, until the tag "qox.service.aasystime.resolution" is set. */
AA_API u32 AaTickResolutionGet(void);
AA_API u32 AaSysTimeScaleToLogicalTime(u32 ticks, u32 scale);
AA_API u64 AaSysTime64ScaleToLogicalTime(u64 ticks, u32 scale);
/* Returns the time since *lastTicks and sets *lastTicks to now. */
AA_API u32 AaSysTimeSinceGet(u32* lastTicks, u32 scale);
AA_API u64 AaSysTime64SinceGet(u64* lastTicks, u32 scale);
/* Sleeps for the whole time, even if signals arrive. */
AA_API EAaSysTimeRetVal AaSysTimeSleep(u32 value, u32 scale);

/* The operating system's clock. */
AA_API u64 AaSysTimeGetOsTimeInMicroseconds(void);
AA_API u32 AaSysTimeGetOsTime(SAaTime* out);
AA_API u32 AaSysTimeGetOsTimeOptimized(SAaTimeOptimized* out);
AA_API EAaSysTimeRetVal AaUtcTimeGet(SAaTime* out);
AA_API EAaSysTimeRetVal AaUtcTimeGetFromSw(SAaTime* out);
AA_API EAaSysTimeRetVal AaUtcTimeGetWithMicroseconds(SAaTimeOptimized* out);
AA_API EAaSysTimeRetVal AaUnixTimeGet(SAaUnixTime* out);
AA_API EAaSysTimeRetVal AaLocalTimeGet(SAaTime* out);
AA_API EAaSysTimeRetVal AaLocalTimeGetWithUseconds(SAaTimeOptimized* out);
AA_API u32 AaUtcTimeSet(const SAaTime* utc);
/* Seconds since 1980-01-06 00:00:00 UTC, without leap seconds. */
AA_API u32 AaTimeSinceEpochGet(void);
AA_API EAaSysTimeRetVal AaLocalFromTimeSinceEpochGet(u32 gpsSeconds, SAaTime* out);

/* A faster gmtime_r for many times of the same day. Returns 1, or 0 on failure. Sets only year, month, day,
   hour, minute and second. */
AA_API u32 AaSysTime_gmtime_r_optimized(time_t seconds, struct tm* out);
/* These two functions do not set the fraction of the second. */
AA_API u32 AaSysTimeConvertSecondsToTime(time_t seconds, SAaTime* out);
AA_API u32 AaSysTimeConvertSecondsToTimeOptimized(time_t seconds, SAaTimeOptimized* out);
AA_API u32 AaUtcTimeMicrosecondsToUnixTime(SAaTimeOptimized utc, u64* out); /* microseconds since 1970 */

/* Base-station clock number: bits 0 to 23 are the position in the 10 ms frame, 24 to 35 the frame number, the
   bits above count its wraps. 0 if unknown. */
AA_API u64 AaSysTimeBcnGet(void);
AA_API u64 AaSysTimeBcnGetFromSw(void);
AA_API u32 AaSysTimeCalculateBcnScaleFactor(void);
AA_API u32 AaSysTimeUtcBcnGet(SAaTime* utc, u64* bcn);
AA_API u32 AaSysTimeLocaltimeBcnGet(SAaTime* local, u64* bcn);
/* An application calls this when the station's clock reference values are set. */
AA_API u32 AaSysTimeBTSRtcRefValuesAreSet(void);

/* Not available on this platform: they make a non-fatal report and return 0. */
AA_API u32 AaGpsFromBcnTimeGet(void);
AA_API u32 AaUtcTimeAtPpsGet(void);
AA_API u32 AaSysTimeBcnAtPpsGet(void);

#endif
