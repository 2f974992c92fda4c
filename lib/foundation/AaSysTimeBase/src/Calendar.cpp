// Reads the operating system's clock as calendar time, and converts calendar times.
#include "AaSysTime.h"
#include "AaSysTimePrint.h"
#include "AaSysTimeShared.h"
#include "AaSysTimeZone.h"
#include <cerrno>
#include <chrono>
#include <syslog.h>

namespace {

using namespace std::chrono;

constexpr i64 secondsPerDay = 86400;

// Days since 1970-01-01, negative for earlier dates.
constexpr i64 dayNumber(year_month_day date)
{
    return sys_days(date).time_since_epoch().count();
}
// The limits of what std::chrono::year can represent; a day outside them has no valid date.
constexpr i64 firstDay = dayNumber(year::min() / 1 / 1);
constexpr i64 lastDay = dayNumber(year::max() / 12 / 31);

// Reads the current time. On failure writes to the system log and returns false.
bool now(timespec& time, const char* function)
{
    if (clock_gettime(CLOCK_REALTIME, &time) == 0)
        return true;
    syslog(LOG_WARNING, "%s: clock_gettime() failed.", function);
    return false;
}

// The UTC day that this thread converted last.
struct CachedDay {
    // An empty range, so the first conversion in each thread misses the cache and fills it.
    i64 first = 1, last = 0;
    // Stored as tm wants them: years since 1900 and months from 0.
    int year, month, day;
};
// One for each thread, so it needs no lock.
thread_local CachedDay cachedDay;

template <class Time>
u32 convert(time_t seconds, Time* out, const char* function)
{
    if (!out) {
        syslog(LOG_WARNING, "%s(): pointer to calendarTimePtr is NULL!", function);
        return EAaSysTimeRetVal_InvalidParameter;
    }
    tm t;
    if (!AaSysTime_gmtime_r_optimized(seconds, &t))
        return EAaSysTimeRetVal_Error;
    // The casts fit the values to either output type, whose fields differ in width. tm counts
    // years from 1900 and months from 0.
    out->year = decltype(out->year)(t.tm_year + 1900);
    out->month = decltype(out->month)(t.tm_mon + 1);
    out->day = decltype(out->day)(t.tm_mday);
    out->hour = decltype(out->hour)(t.tm_hour);
    out->minute = decltype(out->minute)(t.tm_min);
    out->second = decltype(out->second)(t.tm_sec);
    return EAaSysTimeRetVal_NoError;
}

void warnInvalidTime(const char* text)
{
    print.wrn(text, "AaTimeSetTimeImp");
}

} // namespace

u32 AaSysTime_gmtime_r_optimized(time_t seconds, tm* out)
{
    if (!out)
        return 0;
    CachedDay& cached = cachedDay;
    // For another time on the cached day the calendar calculation is skipped.
    if (seconds < cached.first || seconds > cached.last) {
        // Division rounds towards zero, so a negative remainder takes one more day off: -1 / 86400
        // is 0 and becomes day -1, of which it is second 86399.
        const i64 number = seconds / secondsPerDay - (seconds % secondsPerDay < 0);
        // Checked before the cache is touched, so a failure leaves the last good day in place.
        if (number < firstDay || number > lastDay) {
            syslog(LOG_WARNING, "%s(): gmtime_r() failed. errno=%d", __func__, EOVERFLOW);
            return 0;
        }
        const year_month_day date{sys_days{days(number)}};
        // Both ends belong to the day: day 1 covers 86400 to 172799.
        cached = {number * secondsPerDay, number * secondsPerDay + secondsPerDay - 1, int(date.year()) - 1900,
                  int(unsigned(date.month())) - 1, int(unsigned(date.day()))};
    }
    // Lies between 0 and 86399; 3725, for example, becomes 01:02:05.
    const int second = int(seconds - cached.first);
    out->tm_year = cached.year;
    out->tm_mon = cached.month;
    out->tm_mday = cached.day;
    out->tm_hour = second / 3600;
    out->tm_min = second % 3600 / 60;
    out->tm_sec = second % 60;
    return 1;
}

u32 AaSysTimeConvertSecondsToTime(time_t seconds, SAaTime* out)
{
    return convert(seconds, out, __func__);
}
u32 AaSysTimeConvertSecondsToTimeOptimized(time_t seconds, SAaTimeOptimized* out)
{
    return convert(seconds, out, __func__);
}

u32 AaUtcTimeMicrosecondsToUnixTime(SAaTimeOptimized utc, u64* out)
{
    // The month must be valid to form a date. The time fields are simply added up, so hour 24
    // gives midnight of the next day.
    if (!out || utc.month < 1 || utc.month > 12)
        return EAaSysTimeRetVal_InvalidParameter;
    // A day beyond the month's end carries over into the next month.
    const i64 days = dayNumber(year(utc.year) / utc.month / 1) + utc.day - 1;
    *out = u64(days * secondsPerDay + utc.hour * 3600 + utc.minute * 60 + utc.second) * 1000000 +
           utc.microsecond;
    return EAaSysTimeRetVal_NoError;
}

i64 aaUnixSeconds(const SAaTime& utc)
{
    tm t = {};
    t.tm_year = int(utc.year - 1900);
    // For month 0 the unsigned difference wraps and the cast makes it -1, which timegm() takes as
    // December of the year before.
    t.tm_mon = int(utc.month - 1);
    t.tm_mday = int(utc.day);
    t.tm_hour = int(utc.hour);
    t.tm_min = int(utc.minute);
    t.tm_sec = int(utc.second);
    // Reads the fields as UTC whatever the local time zone, and carries excess over: 23:59:60
    // becomes 00:00:00 of the next day.
    return timegm(&t);
}

u64 AaSysTimeGetOsTimeInMicroseconds(void)
{
    timespec t;
    // Returns 0 if the clock cannot be read.
    return now(t, __func__) ? u64(t.tv_sec) * 1000000 + u64(t.tv_nsec) / 1000 : 0;
}

u32 AaSysTimeGetOsTime(SAaTime* out)
{
    timespec t;
    if (!now(t, __func__))
        return EAaSysTimeRetVal_Error;
    // Set here, from the same reading as the seconds, because the conversion leaves the fraction
    // alone.
    out->millisecond = u32(t.tv_nsec / 1000000);
    return AaSysTimeConvertSecondsToTime(t.tv_sec, out);
}

u32 AaSysTimeGetOsTimeOptimized(SAaTimeOptimized* out)
{
    timespec t;
    if (!now(t, __func__))
        return EAaSysTimeRetVal_Error;
    out->microsecond = u32(t.tv_nsec / 1000);
    return AaSysTimeConvertSecondsToTimeOptimized(t.tv_sec, out);
}

EAaSysTimeRetVal AaUtcTimeGet(SAaTime* out)
{
    return AaUtcTimeGetFromSw(out);
}

EAaSysTimeRetVal AaUtcTimeGetFromSw(SAaTime* out)
{
    // Has to be checked here, since AaSysTimeGetOsTime() writes the milliseconds before the
    // conversion looks at the pointer.
    if (!out)
        return EAaSysTimeRetVal_InvalidParameter;
    AaSysTimeGetOsTime(out);
    return EAaSysTimeRetVal_NoError;
}

EAaSysTimeRetVal AaUtcTimeGetWithMicroseconds(SAaTimeOptimized* out)
{
    if (!out)
        return EAaSysTimeRetVal_InvalidParameter;
    AaSysTimeGetOsTimeOptimized(out);
    return EAaSysTimeRetVal_NoError;
}

EAaSysTimeRetVal AaUnixTimeGet(SAaUnixTime* out)
{
    if (!out)
        return EAaSysTimeRetVal_InvalidParameter;
    timespec t;
    if (!now(t, __func__))
        return EAaSysTimeRetVal_Error;
    *out = {u32(t.tv_sec), u32(t.tv_nsec / 1000)};
    return EAaSysTimeRetVal_NoError;
}

EAaSysTimeRetVal AaLocalTimeGet(SAaTime* out)
{
    if (!out)
        return EAaSysTimeRetVal_InvalidParameter;
    SAaTimeOptimized t;
    const EAaSysTimeRetVal result = AaLocalTimeGetWithUseconds(&t);
    // Copied only on success, so a failure leaves *out as it was. Milliseconds are cut off, not
    // rounded: 1999 microseconds give 1.
    if (result == EAaSysTimeRetVal_NoError)
        *out = {t.year, t.month, t.day, t.hour, t.minute, t.second, t.microsecond / 1000};
    return result;
}

EAaSysTimeRetVal AaLocalTimeGetWithUseconds(SAaTimeOptimized* out)
{
    if (!out)
        return EAaSysTimeRetVal_InvalidParameter;
    if (AaUtcTimeGetWithMicroseconds(out) != EAaSysTimeRetVal_NoError)
        return EAaSysTimeRetVal_Error;
    // Works in place on the UTC time just read, so the order of the two calls matters.
    AaSysTimeAddTimeZone(out, AaSysTimeTimezoneGetOffset());
    return EAaSysTimeRetVal_NoError;
}

u32 AaTimeSinceEpochGet(void)
{
    const i64 seconds = time(nullptr) - aaGpsEpoch;
    // A time before 1980 would turn into a huge number in the u32 result, so it gives 0 and a
    // warning instead.
    if (seconds >= 0)
        return u32(seconds);
    print.wrn("%s: time() returned time before GPS epoch - check if the time is set correctly on the BTS!",
              __func__);
    return 0;
}

EAaSysTimeRetVal AaLocalFromTimeSinceEpochGet(u32 gpsSeconds, SAaTime* out)
{
    if (!out) {
        print.wrn("%s: pointer to loc_time is NULL!", __func__);
        return EAaSysTimeRetVal_InvalidParameter;
    }
    *out = {};
    // The offset is in minutes. 64 bits are needed because large GPS seconds plus the epoch exceed
    // 32 bits. With gpsSeconds 0 and an offset of 60 the result is 1980-01-06 01:00:00, and the
    // milliseconds keep the 0 set above.
    const i64 seconds = i64(gpsSeconds) + aaGpsEpoch + i64(AaSysTimeTimezoneGetOffset()) * 60;
    return AaSysTimeConvertSecondsToTime(seconds, out) == 0 ? EAaSysTimeRetVal_NoError
                                                            : EAaSysTimeRetVal_Error;
}

u32 AaUtcTimeSet(const SAaTime* utc)
{
    if (!utc) {
        print.wrn("%s(): Null pointer passed as argument", __func__);
        return EAaSysTimeRetVal_InvalidParameter;
    }
    print.inf("%s(%d.%d.%d %02d:%02d:%02d.%03d)", __func__, utc->day, utc->month, utc->year, utc->hour,
              utc->minute, utc->second, utc->millisecond);
    if (utc->year >= 2038) {
        warnInvalidTime(
            "%s(): Invalid parameter value, year 2038 problem: Linux can't handle year values greater than "
            "2037");
        return EAaSysTimeRetVal_Error;
    }
    tm asked = {};
    asked.tm_year = int(utc->year) - 1900;
    asked.tm_mon = int(utc->month) - 1;
    asked.tm_mday = int(utc->day);
    asked.tm_hour = int(utc->hour);
    asked.tm_min = int(utc->minute);
    // A leap second is set as second 59; as 60 it would fail the comparison below.
    asked.tm_sec = utc->second == 60 ? 59 : int(utc->second);
    asked.tm_isdst = -1;
    // timegm() changes its argument, so the request is kept for the comparison.
    tm t = asked;
    const time_t seconds = timegm(&t); // normalises values beyond their range
    // A field that comes back changed was out of range: 31 April returns as 1 May and is refused.
    // tm has no milliseconds, so they are checked separately.
    if (t.tm_sec != asked.tm_sec || t.tm_min != asked.tm_min || t.tm_hour != asked.tm_hour ||
        t.tm_mday != asked.tm_mday || t.tm_mon != asked.tm_mon || t.tm_year != asked.tm_year ||
        utc->millisecond >= 1000) {
        warnInvalidTime("%s(): Invalid parameter value");
        return EAaSysTimeRetVal_Error;
    }
    // Milliseconds below 1000 keep the nanoseconds under one second, as clock_settime() requires.
    const timespec time = {seconds, long(utc->millisecond) * 1000000};
    // Also fails if the process lacks the privilege to set the clock.
    if (clock_settime(CLOCK_REALTIME, &time) != 0) {
        warnInvalidTime("%s(): clock_settime failed!");
        return EAaSysTimeRetVal_Error;
    }
    return EAaSysTimeRetVal_NoError;
}
