/*
 * Reads a small file in one call and computes the processor load from two sets of counters.
 */
#include "ProcFile.h"
#include <algorithm>
#include <cstdio>
#include <fcntl.h>
#include <unistd.h>

bool readProcFile(const char* path, char* buffer, size_t size)
{
    const int fd = open(path, O_RDONLY | O_CLOEXEC);
    // A failed open or read counts as length 0, so the buffer always ends up terminated. The size
    // must be at least 1.
    const ssize_t length = fd < 0 ? 0 : read(fd, buffer, size - 1);
    if (fd >= 0)
        close(fd);
    buffer[std::max<ssize_t>(length, 0)] = 0;
    return length > 0;
}

int parseCpuTicks(const char* text, CpuTicks& t)
{
    return sscanf(text, "%*s %lu %lu %lu %lu %lu %lu %lu %lu %lu", &t.user, &t.nice, &t.system, &t.idle,
                  &t.iowait, &t.irq, &t.softirq, &t.steal, &t.guest);
}

u32 busyPercent(const CpuTicks& now, const CpuTicks& before)
{
    const CpuTicks delta = now - before;
    // With no tick passed this gives (1 - 0) * 100 / 1 = 100 and avoids a division by zero.
    const float total = float(std::max<u64>(delta.total(), 1));
    return u32((total - float(delta.idle)) * 100 / total + 0.5);
}
