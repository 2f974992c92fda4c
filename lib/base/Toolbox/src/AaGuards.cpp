#include "AaGuards.h"
#include "AaClock.h"
#include "AaProcFile.h"

#include <csignal>
#include <ctime>
#include <linux/futex.h>
#include <sched.h>

int aaSharedMutexInit(pthread_mutex_t* mutex, int type)
{
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_setpshared(&attributes, PTHREAD_PROCESS_SHARED);
    pthread_mutexattr_setrobust(&attributes, PTHREAD_MUTEX_ROBUST);
    pthread_mutexattr_settype(&attributes, type);
    // While a real-time thread waits for the mutex, the holder runs with that thread's priority. Otherwise
    // threads of medium priority could keep the holder from running.
    pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_INHERIT);
    int result = pthread_mutex_init(mutex, &attributes);
    if (result == ENOTSUP) { // a kernel without priority inheritance
        pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_NONE);
        result = pthread_mutex_init(mutex, &attributes);
    }
    pthread_mutexattr_destroy(&attributes);
    return result;
}

// Polls a busy mutex for a moment. The library's locks are usually held for less time than a system call
// takes.
static int lockSoon(pthread_mutex_t* mutex)
{
    int result = pthread_mutex_trylock(mutex);
    for (int pauses = 4; result == EBUSY && pauses <= 128; pauses *= 2) {
        for (int i = 0; i < pauses; ++i)
            aaPause();
        result = pthread_mutex_trylock(mutex);
    }
    return result;
}

// Sleeps and tries again a few times before the thread waits in the kernel. The kernel gives an unlocked
// mutex to its first waiter, and it stays unused until that thread runs: one waiter would force all later
// threads to wait in the kernel too, for milliseconds each on a loaded machine. Real-time threads sleep only
// briefly, because the holder inherits their priority only while they wait in the kernel.
static int lockAfterNaps(pthread_mutex_t* mutex, i32 timeoutMs)
{
    constexpr int shortNaps = 5, mostNaps = 100;
    constexpr timespec shortNap{0, 20000}, longNap{0, 1000000};
    int result = EBUSY;
    AaCancelGuard cancel;
    sched_param scheduling{};
    sched_getparam(0, &scheduling);
    const int naps = timeoutMs < 0 && scheduling.sched_priority == 0 ? mostNaps : shortNaps;
    for (int nap = 0; result == EBUSY && nap < naps; ++nap) {
        nanosleep(nap < shortNaps ? &shortNap : &longNap, nullptr);
        result = lockSoon(mutex);
    }
    return result;
}

static int lockWithin(pthread_mutex_t* mutex, i32 timeoutMs, clockid_t clock = CLOCK_MONOTONIC)
{
#ifdef __SANITIZE_THREAD__ // the sanitizer does not know pthread_mutex_clocklock
    const timespec until = aaDeadline(u32(timeoutMs), CLOCK_REALTIME);
    return pthread_mutex_timedlock(mutex, &until);
#else
    const timespec until = aaDeadline(u32(timeoutMs), clock);
    const int result = pthread_mutex_clocklock(mutex, clock, &until);
    // Kernels before 5.14 support only CLOCK_REALTIME for these mutexes.
    return result == EINVAL && clock == CLOCK_MONOTONIC ? lockWithin(mutex, timeoutMs, CLOCK_REALTIME)
                                                        : result;
#endif
}

// Whether the holder's process is being dumped: the kernel frees its mutexes only when the core is complete.
// Waits 10 ms first, because one thread may still be running. False if threads wait in the kernel already,
// because then only the kernel can pass the mutex on.
static bool isHeldForACore(u32 held)
{
    if ((held & FUTEX_WAITERS) != 0 || !aaIsCoreWritten(held & FUTEX_TID_MASK))
        return false;
    AaCancelGuard cancel;
    for (timespec left{0, 10000000}; nanosleep(&left, &left) != 0 && errno == EINTR;) {
    }
    return true;
}

// Marks the mutex as left by a dead owner if its holder no longer exists. The kernel misses this when a
// signal handler took other locks and ended the process while the thread was taking this one (see
// AaInterruptedLock.h). glibc would end the process of a thread that waits for such a mutex.
static void freeFromTheDead(pthread_mutex_t* mutex)
{
    int* word = &mutex->__data.__lock;
    int held = __atomic_load_n(word, __ATOMIC_RELAXED);
    const u32 holder = u32(held) & FUTEX_TID_MASK;
    if (holder != 0 && (aaThreadStartTime(holder) == 0 || isHeldForACore(u32(held))))
        __atomic_compare_exchange_n(word, &held, int((u32(held) & FUTEX_WAITERS) | FUTEX_OWNER_DIED), false,
                                    __ATOMIC_RELAXED, __ATOMIC_RELAXED);
}

static AaLockResult outcome(pthread_mutex_t* mutex, int result)
{
    if (result == 0)
        return AaLockResult::Locked;
    if (result == EOWNERDEAD && pthread_mutex_consistent(mutex) == 0)
        return AaLockResult::OwnerDied;
    errno = result;
    return AaLockResult::Failed;
}

AaLockResult aaSharedMutexLock(pthread_mutex_t* mutex, i32 timeoutMs)
{
    int result = lockSoon(mutex);
    if (result == EBUSY) {
        const int errnoBefore = errno; // callers print errno after a failed call
        result = lockAfterNaps(mutex, timeoutMs);
        if (result == EBUSY) {
            freeFromTheDead(mutex);
            result = timeoutMs < 0 ? pthread_mutex_lock(mutex) : lockWithin(mutex, timeoutMs);
        }
        errno = errnoBefore;
    }
    return outcome(mutex, result);
}

AaLockResult aaSharedMutexTry(pthread_mutex_t* mutex)
{
    const int result = pthread_mutex_trylock(mutex);
    return result == EBUSY ? AaLockResult::Failed : outcome(mutex, result);
}

u64 aaThreadStartTime(u32 pid, u32 tid)
{
    AaTaskStat stat;
    if (!aaReadTaskStat(pid, tid != 0 ? tid : pid, stat)) {
        // kill() finds out whether it exists, even if /proc is missing or hides other users' processes.
        if (i32(pid) <= 0) // kill() would take it as a process group
            return 0;
        const int result = tid != 0 ? tgkill(pid_t(pid), pid_t(tid), 0) : kill(pid_t(pid), 0);
        return result == 0 || errno == EPERM ? AaStartUnknown : 0;
    }
    // A process can live on after its main thread has ended.
    const bool ended = stat.state == 'X' || (stat.state == 'Z' && (tid != 0 || stat.threads <= 1));
    return ended ? 0 : stat.start;
}

bool aaThreadAlive(u32 pid, u32 tid, u64 startTime)
{
    u64 now = aaThreadStartTime(pid, tid);
    return now != 0 && (startTime == 0 || aaSameStart(now, startTime, 63));
}
