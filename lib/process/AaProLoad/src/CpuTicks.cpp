/*
 * Turns a "cpu" line of /proc/stat into counters and two readings into a busy percentage, in which
 * waiting for I/O counts as busy.
 */
#include "CpuTicks.h"
#include <algorithm>
#include <cstdio>

int parseCpuTicks(const char* text, CpuTicks& t)
{
    return sscanf(text, "%*s %lu %lu %lu %lu %lu %lu %lu %lu %lu", &t.user, &t.nice, &t.system, &t.idle,
                  &t.iowait, &t.irq, &t.softirq, &t.steal, &t.guest);
}

u32 busyPercent(const CpuTicks& now, const CpuTicks& before)
{
    const CpuTicks delta = now - before;
    const float total = float(std::max<u64>(delta.total(), 1));
    return u32((total - float(delta.idle)) * 100 / total + 0.5);
}
