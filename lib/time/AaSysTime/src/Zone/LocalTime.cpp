// Reads the zone. Printing and allocating may ask for local time, so don't take our locks here.
#include "AaStartupMode.h"
#include "AaSysTimePrint.h"
#include "AaSysTimeShared.h"
#include "AaSysTimeZone.h"
#include "ZoneFiles.h"
#include <chrono>
#include <utility>

namespace {

i32 systemOffset()
{
    const time_t now = time(nullptr);
    tm local = {};
    localtime_r(&now, &local);
    return i32(local.tm_gmtoff / 60);
}

} // namespace

i32 AaSysTimeTimezoneGetOffset(void)
{
    const SAaSysTimeZoneBlock* block = aaSysTimeShared.zone;
    static thread_local bool isInside; // the functions called below may call this function again
    if (std::exchange(isInside, true))
        return block ? block->offsetMinutes.load() : 0;

    // In RAT mode, another program sets the zone.
    const bool isForeign = block && AaStartupRatModeEnabled();
    if (isForeign)
        tzset();
    const bool fromSystem = isForeign || !block;
    const i32 offset = fromSystem ? systemOffset() : block->offsetMinutes.load();
    print.dbg(fromSystem ? "%s: Returned timezone offset:%d from localtime"
                         : "%s: Returned timezone offset:%d from shm",
              __func__, offset);
    isInside = false;
    return offset;
}

i32 AaSysTimeGetDstOffset(void)
{
    const i32 offset = AaSysTimeTimezoneGetOffset();
    const SAaSysTimeZoneBlock* block = aaSysTimeShared.zone;
    // After the node's zone was set, this process's TZ may name another zone.
    if (block && block->setCounter && !AaStartupRatModeEnabled()) {
        if (block->isDetached)
            return 0;
        if (const std::optional<i32> standard = zone::standardOffset())
            return offset - *standard;
    }
    tzset();
    return offset + i32(timezone / 60);
}

void AaSysTimeAddTimeZone(SAaTimeOptimized* time, i32 offsetMinutes)
{
    using namespace std::chrono;
    if (!time)
        return;
    const minutes shifted = hours(time->hour) + minutes(time->minute) + minutes(offsetMinutes);
    const days carry = floor<days>(shifted);
    time->hour = u8((shifted - carry) / 1h);
    time->minute = u8((shifted - carry) % 1h / 1min);
    if (carry == days(0))
        return;
    const year_month_day date = sys_days(year(time->year) / time->month / time->day) + carry;
    time->year = u16(int(date.year()));
    time->month = u8(unsigned(date.month()));
    time->day = u8(unsigned(date.day()));
}
