// Reading the kernel's small text files.
#pragma once
#include "AaBase.h"
#include <cstring>
#include <dirent.h>

// The file's text, at most size - 1 bytes and a terminator. False when there is none.
bool readProcFile(const char* path, char* buffer, size_t size);

// Calls use(name) for every entry of a folder whose name is a number. False when the folder can't be opened.
template <class Use>
bool forEachNumber(const char* folder, Use&& use)
{
    DIR* directory = opendir(folder);
    if (!directory)
        return false;
    while (const dirent* entry = readdir(directory))
        if (entry->d_name[strspn(entry->d_name, "0123456789")] == 0)
            use(entry->d_name);
    closedir(directory);
    return true;
}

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
