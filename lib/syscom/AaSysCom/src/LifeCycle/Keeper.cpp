#include "AaSysComInternal.h"
#include "Identity.h"
#include "SysComLog.h"
#include <algorithm>
#include <cerrno>
#include <ctime>
#include <semaphore.h>

namespace {

constexpr u32 stackSize = 4096;
constexpr u32 priority = 12;
constexpr u64 second = 1'000'000'000;
constexpr u64 retryPause = second / 10;

sem_t wake;
std::atomic<bool> isRunning{false};

u64 now()
{
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    return u64(time.tv_sec) * second + u64(time.tv_nsec);
}

void waitUntil(u64 time)
{
    const timespec end{time_t(time / second), long(time % second)};
    while (sem_clockwait(&wake, CLOCK_MONOTONIC, &end) && errno == EINTR)
        ;
}

u32 AaSysComKeeper(void*)
{
    u64 nextCleaning = now() + second;
    for (bool isDone = true;;) {
        waitUntil(isDone ? nextCleaning : std::min(nextCleaning, now() + retryPause));
        isDone = aaSysComFollowIdentity();
        if (now() < nextCleaning)
            continue;
        aaSysComFreeDeadCpids();
        nextCleaning = now() + second;
    }
}

} // namespace

void aaSysComStartKeeper()
{
    if (isRunning)
        return;
    sem_init(&wake, 0, 1); // something may have arrived just before
    isRunning = true;
    TAaProEuId euId;
    if (AaSysComEuCreateAndStart(&euId, "AaSysComKeeper", AaSysComKeeper, stackSize, priority, nullptr, 0))
        AaSysLogPrintE(Err, sysComFeature, "%s: AaSysComKeeper creation failed!", __func__);
}

void aaSysComWakeKeeper()
{
    if (isRunning)
        sem_post(&wake);
}
