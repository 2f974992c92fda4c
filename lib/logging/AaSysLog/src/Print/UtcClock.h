// The time of a print. It only uses arithmetic on the clock, because prints come before the time service is
// up and from signal handlers.
#pragma once
#include "Storage/Layout.h"
#include <chrono>
#include <time.h>

inline SAaSysLogTime aaUtcFromSeconds(i64 seconds, u32 microsecond = 0)
{
    using namespace std::chrono;
    const year_month_day date(sys_days(days(seconds / 86400)));
    const u32 rest = u32(seconds % 86400);
    return {u16(int(date.year())), u8(u32(date.month())), u8(u32(date.day())), u8(rest / 3600),
            u8(rest / 60 % 60),    u16(rest % 60),        microsecond};
}

inline SAaSysLogTime aaUtcNow()
{
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return aaUtcFromSeconds(now.tv_sec, u32(now.tv_nsec / 1000));
}
