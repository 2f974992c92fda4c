// Waits for another thread that needs only a few more instructions.
#pragma once
#include "AaGuards.h"
#include <sched.h>
#include <unistd.h>

// Returns when isDone() is true. Yields between the first 100 checks and sleeps between later ones: a less
// urgent thread on the same processor runs only while the caller sleeps.
template <class IsDone>
void aaYieldUntil(IsDone isDone)
{
    for (u32 checks = 1; !isDone(); ++checks) {
        if (checks < 100) {
            sched_yield();
        } else {
            AaCancelGuard cancel;
            usleep(1000);
        }
    }
}
