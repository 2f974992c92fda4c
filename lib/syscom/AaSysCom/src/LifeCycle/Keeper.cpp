#include "AaClock.h"
#include "AaSysComInternal.h"
#include "AaSysComPoolRoom.h"
#include "AaSysComStart.h"
#include "Identity.h"
#include "Print.h"
#include <algorithm>
#include <cerrno>
#include <semaphore.h>

namespace {

constexpr u32 stackSize = 4096;
constexpr u32 priority = 12;
constexpr u64 retryPause = aaSecond / 10;

sem_t wake;
std::atomic<bool> isRunning{false};

void waitUntil(u64 time)
{
    const timespec end = aaTimespec(time);
    while (sem_clockwait(&wake, CLOCK_MONOTONIC, &end) && errno == EINTR)
        ;
}

u32 AaSysComKeeper(void*)
{
    u64 nextCleaning = aaNow() + aaSecond;
    for (u64 pause = aaSecond;;) {
        waitUntil(std::min(nextCleaning, aaNow() + pause));
        pause = std::min(aaSysComSendWaiting(), aaSysComFollowIdentity() ? aaSecond : retryPause);
        if (aaNow() < nextCleaning)
            continue;
        aaSysComFreeDeadCpids();
        aaSysComForgetOwnerlessSubscribers();
        nextCleaning = aaNow() + aaSecond;
    }
}

} // namespace

void aaSysComStartKeeper()
{
    if (isRunning)
        return;
    sem_init(&wake, 0, 1); // a value may have arrived just before
    isRunning = true;
    TAaProEuId euId;
    if (AaSysComEuCreateAndStart(&euId, "AaSysComKeeper", AaSysComKeeper, stackSize, priority, nullptr, 0))
        print.err("%s: AaSysComKeeper creation failed!", __func__);
}

void aaSysComWakeKeeper()
{
    if (isRunning)
        sem_post(&wake);
}
