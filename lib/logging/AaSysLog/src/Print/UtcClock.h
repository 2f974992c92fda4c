// The time of a print. It only uses arithmetic on the clock, because prints come before the time service is
// up and from signal handlers.
#pragma once
#include "Storage/Layout.h"
#include <time.h>

inline SAaSysLogTime aaUtcFromSeconds(i64 seconds, u32 microsecond = 0)
{
    i64 days = seconds / 86400;
    u32 rest = u32(seconds % 86400);
    // Days to calendar date, with years that begin in March.
    i64 shifted = days + 719468;
    i64 era = shifted / 146097;
    u32 dayOfEra = u32(shifted - era * 146097);
    u32 yearOfEra = (dayOfEra - dayOfEra / 1460 + dayOfEra / 36524 - dayOfEra / 146096) / 365;
    u32 dayOfYear = dayOfEra - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
    u32 month = (5 * dayOfYear + 2) / 153;
    SAaSysLogTime t;
    t.day = u8(dayOfYear - (153 * month + 2) / 5 + 1);
    t.month = u8(month < 10 ? month + 3 : month - 9);
    t.year = u16(yearOfEra + era * 400 + (t.month <= 2));
    t.hour = u8(rest / 3600);
    t.minute = u8(rest / 60 % 60);
    t.second = u16(rest % 60);
    t.microsecond = microsecond;
    return t;
}

inline SAaSysLogTime aaUtcNow()
{
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return aaUtcFromSeconds(now.tv_sec, u32(now.tv_nsec / 1000));
}
