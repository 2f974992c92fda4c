/*
 * Reads and sets which CPUs a thread may run on, and gives the time base and the yield call. Both
 * readers of an affinity go through readSet, which logs a failure, so they just return 0 then.
 * Masks are 32 bits wide, while counts cover the whole cpu_set_t.
 */
#include "AaClock.h"
#include "AaCpu.h"
#include "AaFeaturePrint.h"
#include "AaPro.h"

#include <cerrno>
#include <cstring>
#include <sched.h>
#include <sys/sysinfo.h>

static constexpr AaFeaturePrint print{aaRadKey("AaCpu")};

u64 AaCpuTimeBaseGet(void)
{
    return aaNow(CLOCK_MONOTONIC_RAW);
}

i32 AaCpuYield(void)
{
    return sched_yield();
}

// The caller's name is passed in so that the log shows the exported function.
static bool readSet(const char* caller, u32 id, cpu_set_t& set)
{
    CPU_ZERO(&set);
    if (sched_getaffinity(pid_t(id), sizeof set, &set) == 0)
        return true;
    // Saved first, because the print may change errno.
    const int error = errno;
    print.err("%s: sched_getaffinity failed errno: %d (Reason: %s)", caller, error, strerrordesc_np(error));
    return false;
}

// CPUs from 32 up are left out: a thread allowed on CPUs 0 and 33 gives mask 1 but core count 2.
u32 AaCpuAffinityGetCoreMask(u32 id)
{
    cpu_set_t set;
    u32 mask = 0;
    if (readSet(__func__, id, set))
        for (u32 cpu = 0; cpu < 32; ++cpu)
            mask |= u32(CPU_ISSET(cpu, &set) != 0) << cpu;
    return mask;
}

// Mask 0x5 allows CPUs 0 and 2. An empty mask is refused by the kernel and gives -1.
i32 AaCpuAffinitySetCoreMask(u32 id, u32 mask)
{
    cpu_set_t set;
    CPU_ZERO(&set);
    for (u32 cpu = 0; cpu < 32; ++cpu)
        if (mask >> cpu & 1)
            CPU_SET(cpu, &set);
    if (sched_setaffinity(pid_t(id), sizeof set, &set) == 0)
        return 0;
    const int error = errno;
    print.err("%s: sched_setaffinity failed errno: %d (Reason: %s)", __func__, error, strerrordesc_np(error));
    return -1;
}

u32 AaCpuAffinityGetCoreCount(u32 id)
{
    cpu_set_t set;
    return readSet(__func__, id, set) ? u32(CPU_COUNT(&set)) : 0;
}

u32 AaCpuAffinityGetOwnEeCoreCount(void)
{
    return AaCpuAffinityGetCoreCount(AaProEeCurrent());
}

u32 AaCpuAffinityGetAvailableCoreCount(void)
{
    const int count = get_nprocs();
    if (count > 0)
        return u32(count);
    print.err("%s: get_nprocs failed and returned value: %d", __func__, count);
    return 0;
}
