/*
 * Provides a spin lock that adapts its waiting, and 64-bit atomics built on it. In the lock's
 * state 1 means free and 0 means held, so a zeroed lock counts as held until AaCpuSpinLockInit
 * runs. Each 64-bit value carries its own lock, which must be initialised before the first access,
 * even before a plain set.
 */
#include "AaCpu.h"
#include "AaYieldUntil.h"

#include <algorithm>
#include <unistd.h>

i32 AaCpuAtomicSwap32(i32* p, i32 value)
{
    return __atomic_exchange_n(p, value, __ATOMIC_SEQ_CST);
}

void AaCpuSpinLockInit(SAaCpuSpinLock* lock)
{
    lock->spinLimit = 50;
    lock->yieldLimit = 1000;
    // Unlocking comes last, so the limits are in place when the lock becomes free.
    AaCpuSpinLockUnlock(lock);
}

// Returns 1 if the lock was taken, 0 if it was held. The acquire order pairs with the release
// store in AaCpuSpinLockUnlock, so the new owner sees the previous owner's writes.
u32 AaCpuSpinLockTryLock(SAaCpuSpinLock* lock)
{
    u32 expected = 1;
    return __atomic_compare_exchange_n(&lock->state, &expected, 0, false, __ATOMIC_ACQUIRE, __ATOMIC_RELAXED);
}

u32 AaCpuSpinLockUnlock(SAaCpuSpinLock* lock)
{
    __atomic_store_n(&lock->state, 1, __ATOMIC_RELEASE);
    return 1;
}

// A snapshot only: another thread may change the state before the caller uses it.
u32 AaCpuSpinLockGet(const SAaCpuSpinLock* lock)
{
    return __atomic_load_n(&lock->state, __ATOMIC_RELAXED);
}

// Tries several times, then yields, then sleeps, 1 ms longer each time. Each sleep reduces the number of
// yields before the next one to a quarter. The lock remembers this number, so later callers sleep sooner.
// Otherwise it can grow, up to 10,000.
void AaCpuSpinLockLock(SAaCpuSpinLock* lock)
{
    const u32 spinLimit = __atomic_load_n(&lock->spinLimit, __ATOMIC_RELAXED);
    u32 yieldLimit = __atomic_load_n(&lock->yieldLimit, __ATOMIC_RELAXED);
    u32 spins = 0, yields = 0, sleeps = 0;
    while (!AaCpuSpinLockTryLock(lock)) {
        if (yields >= yieldLimit) {
            ++sleeps;
            // From 1000 the limit goes to 250, 62, 15, 3 and 0. At 0 each further failed try
            // sleeps at once.
            yieldLimit >>= 2;
            usleep(sleeps * 1000);
            yields = 0;
            ++spins;
        } else if (spins > spinLimit) {
            AaCpuYield();
            ++yields;
            spins = 1;
        } else {
            ++spins;
        }
    }
    const u32 stored = __atomic_load_n(&lock->yieldLimit, __ATOMIC_RELAXED);
    // A limit of 0 is not stored, or later callers would sleep after their first failed try.
    if (yieldLimit != 0 && yieldLimit != stored)
        __atomic_store_n(&lock->yieldLimit, sleeps > 0 ? yieldLimit : u32(std::min(yieldLimit * 1.2, 10000.)),
                         __ATOMIC_RELAXED);
}

namespace {
// Holds the value's lock for one scope. It waits by repeating the try-lock, so the lock's own spin
// and yield limits play no part.
class Guard64 {
public:
    explicit Guard64(SAaCpuAtomic64* atomic) : lock_(&atomic->lock)
    {
        aaYieldUntil([this] { return AaCpuSpinLockTryLock(lock_) != 0; });
    }
    ~Guard64() { AaCpuSpinLockUnlock(lock_); }

private:
    SAaCpuSpinLock* lock_;
};
} // namespace

void AaCpuAtomicSet64(SAaCpuAtomic64* atomic, i64 value)
{
    Guard64 guard(atomic);
    atomic->value = value;
}

i64 AaCpuAtomicRead64(SAaCpuAtomic64* atomic)
{
    Guard64 guard(atomic);
    return atomic->value;
}

i64 AaCpuAtomicAdd64(SAaCpuAtomic64* atomic, i64 delta)
{
    Guard64 guard(atomic);
    // Added as unsigned, so that an overflow wraps round instead of being undefined. Returns the
    // new value.
    return atomic->value = i64(u64(atomic->value) + u64(delta));
}

i64 AaCpuAtomicSub64(SAaCpuAtomic64* atomic, i64 delta)
{
    // Negated as unsigned, because the smallest i64 has no positive counterpart.
    return AaCpuAtomicAdd64(atomic, i64(0 - u64(delta)));
}

i64 AaCpuAtomicInc64(SAaCpuAtomic64* atomic)
{
    return AaCpuAtomicAdd64(atomic, 1);
}

i64 AaCpuAtomicDec64(SAaCpuAtomic64* atomic)
{
    return AaCpuAtomicAdd64(atomic, -1);
}

// Returns the value found. The swap took place exactly if this equals expected.
i64 AaCpuAtomicCmpSwap64(SAaCpuAtomic64* atomic, i64 expected, i64 value)
{
    Guard64 guard(atomic);
    const i64 found = atomic->value;
    if (found == expected)
        atomic->value = value;
    return found;
}
