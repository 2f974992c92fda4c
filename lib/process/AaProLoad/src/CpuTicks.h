// The kernel's count of what the processors did.
#pragma once
#include "AaBase.h"

// From before to now. The kernel's counters may step back a little, and another thread may have got a number.
inline u64 ticksSince(u64 now, u64 before)
{
    return now > before ? now - before : 0;
}

// The "cpu" counters of /proc/stat, clock ticks since boot.
struct CpuTicks {
    u64 user, nice, system, idle, iowait, irq, softirq, steal, guest;

    u64 total() const { return user + nice + system + idle + iowait + irq + softirq + steal + guest; }
    CpuTicks operator-(const CpuTicks& o) const
    {
        return {ticksSince(user, o.user),       ticksSince(nice, o.nice),     ticksSince(system, o.system),
                ticksSince(idle, o.idle),       ticksSince(iowait, o.iowait), ticksSince(irq, o.irq),
                ticksSince(softirq, o.softirq), ticksSince(steal, o.steal),   ticksSince(guest, o.guest)};
    }
};

// The counters behind the label that text begins with; how many there were.
int parseCpuTicks(const char* text, CpuTicks& ticks);

// Busy time in percent, everything but idle; 100 when no tick has passed.
u32 busyPercent(const CpuTicks& now, const CpuTicks& before);
