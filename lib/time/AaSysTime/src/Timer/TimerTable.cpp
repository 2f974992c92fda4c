#include "TimerTable.h"
#include "AaClock.h"
#include <cerrno>

constinit AaTimerTable aaTimerTable;

int SAaTimer::arm()
{
    const u64 latency = aaNanoseconds(times.it_value);
    notBefore = latency == 0 ? ~u64(0) : aaNow() + latency; // 0: switched off
    return timer_settime(posixTimer, 0, &times, nullptr) == 0 ? 0 : errno;
}

TAaSysTimerId AaTimerTable::allocate()
{
    std::lock_guard guard(lock);
    u32 i = 0;
    if (fresh_ <= capacity) {
        i = fresh_++;
    } else if (firstFree_ != 0) {
        i = firstFree_;
        firstFree_ = slots_[i].nextFree;
    } else {
        return 0;
    }
    ++used_;
    return TAaSysTimerId(++slots_[i].generation) << 16 | i;
}

void AaTimerTable::release(TAaSysTimerId id)
{
    const u16 i = u16(index(id));
    slots_[i].timer = nullptr;
    slots_[i].nextFree = 0;
    if (firstFree_ != 0)
        slots_[lastFree_].nextFree = i;
    else
        firstFree_ = i;
    lastFree_ = i;
    --used_;
}

SAaTimer* AaTimerTable::find(TAaSysTimerId id) const
{
    SAaTimer* timer = index(id) <= capacity ? slots_[index(id)].timer : nullptr;
    return timer && timer->id == id ? timer : nullptr;
}

std::unique_ptr<SAaTimer> AaTimerTable::remove(SAaTimer* timer)
{
    release(timer->id);
    return std::unique_ptr<SAaTimer>(timer);
}
