/*
 * Checks that a carry runs through the calendar fields when 10 ms or a zone offset in minutes is
 * added.
 */
#include "AaSysTimeSync.h"
#include "AaSysTimeZone.h"
#include <cstring>

TEST(CalendarCarry, TenMillisecondsIntoTheNextYear)
{
    SAaTime time = {2026, 12, 31, 23, 59, 59, 995};
    const SAaTime next = {2027, 1, 1, 0, 0, 0, 5};
    btsRtcAdd10ms(&time);
    EXPECT_EQ(0, memcmp(&time, &next, sizeof time));
}

TEST(CalendarCarry, AZoneIntoTheNextAndTheFormerDay)
{
    // 2028 is a leap year, so an hour after 23:30 on 28 February leads to the 29th, but in 2027 to
    // 1 March.
    struct {
        SAaTimeOptimized time;
        i32 offset;
        SAaTimeOptimized local;
    } cases[] = {{{2028, 2, 28, 23, 30, 7, 9}, 60, {2028, 2, 29, 0, 30, 7, 9}},
                 {{2027, 2, 28, 23, 30}, 60, {2027, 3, 1, 0, 30}},
                 {{2027, 1, 1, 0, 10}, -30, {2026, 12, 31, 23, 40}}};
    for (auto& c : cases) {
        AaSysTimeAddTimeZone(&c.time, c.offset);
        EXPECT_EQ(0, memcmp(&c.time, &c.local, sizeof c.time)) << c.local.year;
    }
}
