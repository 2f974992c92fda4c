/*
 * Takes the lock by exchanging the holder word for the caller's identity, after a post or a wait
 * of up to a second. If the wait brought no post and the thread named in the word is gone, the
 * caller takes the word over from it and returns true.
 */
#include "AaNodeLock.h"
#include "AaSemReport.h"

#include <ctime>
#include <pthread.h>
#include <unistd.h>

static thread_local u64 self;

// The calling thread: its id and part of its start time, so that a later thread of the same id is another
// one.
static u64 ownIdentity()
{
    if (self == 0) {
        // A forked child has another thread id, so the remembered identity must be dropped there.
        static const int registered = pthread_atfork(nullptr, nullptr, [] { self = 0; });
        (void)registered;
        const u32 tid = u32(gettid());
        self = u64(tid) << 32 | u32(aaThreadStartTime(tid));
    }
    return self;
}

static bool alive(u64 identity)
{
    const u64 start = aaThreadStartTime(u32(identity >> 32));
    // No start time means no such thread; a different one means that the id was reused.
    return start != 0 && u32(start) == u32(identity);
}

static bool waitForSecond(sem_t* sem)
{
    timespec until;
    clock_gettime(CLOCK_MONOTONIC, &until);
    ++until.tv_sec;
    return sem_clockwait(sem, CLOCK_MONOTONIC, &until) == 0;
}

bool aaNodeLockEnter(SAaSem* sem, AaNodeLockHolder* holder)
{
    aaSemEvent(EAaSemEvent_Wait, sem, sem->name);
    const u64 own = ownIdentity();
    for (;;) {
        const bool posted = sem_trywait(sem->sem) == 0 || waitForSecond(sem->sem);
        u64 found = 0;
        if (__atomic_compare_exchange_n(&holder->thread, &found, own, false, __ATOMIC_ACQUIRE,
                                        __ATOMIC_RELAXED))
            return false;
        // The first exchange left the current holder in found. This one succeeds only if the word
        // still names that dead thread, so just one of several waiters takes over.
        if (!posted && !alive(found) &&
            __atomic_compare_exchange_n(&holder->thread, &found, own, false, __ATOMIC_ACQUIRE,
                                        __ATOMIC_RELAXED))
            return true;
    }
}

void aaNodeLockLeave(SAaSem* sem, AaNodeLockHolder* holder)
{
    // Cleared before the post, so that the woken thread finds the word free.
    __atomic_store_n(&holder->thread, 0, __ATOMIC_RELEASE);
    AaSemPost(sem);
}
