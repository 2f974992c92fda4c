/*
 * Keeps a lock in one 64-bit word that processes share: 0 when free, else the holder's identity,
 * with the top bit set once a thread may be waiting. Entering first tries to swap 0 for the own
 * identity and turns to the semaphore only if that fails. Leaving swaps in 0 and posts only if the
 * bit was set. After a wait without a post the waiter tests the holder, takes the lock from a dead
 * one and then returns true.
 */
#include "AaAtFork.h"
#include "AaClock.h"
#include "AaFormerProgram.h"
#include "AaNodeLock.h"
#include "AaProcFile.h"
#include "Report.h"

#include <unistd.h>

static constexpr u64 awaitedBit = 1ull << 63;

static thread_local u64 self;

// A thread's id with part of its start time, to distinguish it from a later thread with the same id.
static u64 identityOf(u32 tid)
{
    return u64(tid) << 32 | u32(aaThreadStartTime(tid));
}

static __attribute__((noinline)) u64 learnIdentity()
{
    // The child of a fork() inherits a copy of self that names the parent's thread, so it is
    // cleared there.
    static const int registered = aaAtFork(nullptr, nullptr, [] { self = 0; });
    (void)registered;
    return self = identityOf(u32(gettid()));
}

static bool alive(u64 holder)
{
    const u32 thread = u32((holder & ~awaitedBit) >> 32);
    return aaSameStart(aaThreadStartTime(thread), holder, 32) && !aaIsCoreWritten(thread);
}

static bool replace(AaNodeLockHolder* holder, u64& found, u64 wanted)
{
    return __atomic_compare_exchange_n(&holder->thread, &found, wanted, false, __ATOMIC_ACQUIRE,
                                       __ATOMIC_RELAXED);
}

static bool waitAWhile(SAaSem* sem)
{
    aaSemEvent(EAaSemEvent_Wait, sem, sem->name);
    const timespec until = aaDeadline(100);
    return sem_clockwait(sem->sem, CLOCK_MONOTONIC, &until) == 0;
}

// Takes the lock after waiting. The awaited bit stays set, because other threads may wait, too.
static __attribute__((noinline)) bool enterAwaited(SAaSem* sem, AaNodeLockHolder* holder, u64 own)
{
    for (bool posted = true;;) {
        u64 found = __atomic_load_n(&holder->thread, __ATOMIC_RELAXED);
        if (found == 0) {
            if (replace(holder, found, own | awaitedBit))
                return false;
            continue;
        }
        // The swap succeeds only if the word still names the dead holder, so only one waiter takes
        // over.
        if (!posted && !alive(found) && replace(holder, found, own | awaitedBit))
            return true;
        // Sleep only once the bit is in the word, or the holder would leave without a post.
        if ((found & awaitedBit) != 0 || replace(holder, found, found | awaitedBit))
            posted = waitAWhile(sem);
    }
}

bool aaNodeLockEnter(SAaSem* sem, AaNodeLockHolder* holder)
{
    const u64 own = self != 0 ? self : learnIdentity();
    u64 found = 0;
    return !replace(holder, found, own) && enterAwaited(sem, holder, own);
}

void aaNodeLockLeave(SAaSem* sem, AaNodeLockHolder* holder)
{
    if (__atomic_exchange_n(&holder->thread, 0, __ATOMIC_RELEASE) & awaitedBit)
        AaSemPost(sem);
}

void aaDisownNodeLock(AaNodeLockHolder& holder)
{
    u64 found = __atomic_load_n(&holder.thread, __ATOMIC_RELAXED);
    while ((found & ~awaitedBit) == identityOf(u32(getpid())))
        if (replace(&holder, found, found ^ 1)) // a wrong start time: the holder counts as ended
            return;
}
