// The kernel's processor time counters.
#pragma once
#include "AaBase.h"

// Returns 0 if the counter went back: the kernel's counters may do so a little, and a new thread may have got
// an old thread's id.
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

// Parses the counters after the label at the start of text. Returns their number.
int parseCpuTicks(const char* text, CpuTicks& ticks);

// Returns the time that was not idle, in percent, or 100 if no tick has passed.
u32 busyPercent(const CpuTicks& now, const CpuTicks& before);
