#include "Common.h"
#include "AaSysTime.h"
#include <climits>
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace aaSysInfo {

std::string TimeFormat::getTime(bool withMicroseconds)
{
    SAaTimeOptimized now{};
    if (const int result = AaUtcTimeGetWithMicroseconds(&now)) {
        print.err("%s: OUT FAILED in AaUtcTimeGet ret=%d", __func__, result);
        return {};
    }
    return aaFormat("%04u-%02u-%02uT%02u:%02u:%02u", now.year, now.month, now.day, now.hour, now.minute,
                    now.second) +
           (withMicroseconds ? aaFormat(".%06uZ", now.microsecond) : "Z");
}

std::string TimeFormat::getCompactTime()
{
    SAaTime now{};
    if (const int result = AaUtcTimeGet(&now)) {
        print.wrn("%s: Failed in AaUtcTimeGet ret=%d", __func__, result);
        now = {};
    }
    return aaFormat("%04u%02u%02uT%02u%02u%02uZ", now.year, now.month, now.day, now.hour, now.minute,
                    now.second);
}

bool awaitChange(const std::atomic<u32>& word, u32 value, u64 deadline)
{
    const timespec end = aaTimespec(deadline);
    while (word == value) {
        if (aaNow() >= deadline)
            return false;
        syscall(SYS_futex, &word, FUTEX_WAIT_BITSET, value, deadline == never ? nullptr : &end, nullptr,
                FUTEX_BITSET_MATCH_ANY);
    }
    return true;
}

void wakeWaiters(std::atomic<u32>& word)
{
    syscall(SYS_futex, &word, FUTEX_WAKE, INT_MAX, nullptr, nullptr, 0);
}

} // namespace aaSysInfo
