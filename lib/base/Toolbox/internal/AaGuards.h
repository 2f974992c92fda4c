// Guards for code that runs while its thread may be cancelled and its process may be killed.
#pragma once
#include "AaBase.h"
#include <cerrno>
#include <mutex>
#include <pthread.h>
#include <utility>

// Switches cancellation off for a scope: around node-wide locks, prints and allocations. A thread may be
// cancelled at the end of the scope if a signal handler uses this guard during a blocking call.
class AaCancelGuard {
public:
    AaCancelGuard() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before_); }
    ~AaCancelGuard() noexcept(false) { pthread_setcancelstate(before_, nullptr); }
    AaCancelGuard(const AaCancelGuard&) = delete;
    AaCancelGuard& operator=(const AaCancelGuard&) = delete;

private:
    int before_;
};

// Holds a mutex of this process for a scope, with cancellation off.
class AaMutexLock {
public:
    explicit AaMutexLock(std::mutex& mutex) : held_(mutex) {}

private:
    AaCancelGuard cancel_; // first, so that the mutex is unlocked before cancellation is on again
    std::lock_guard<std::mutex> held_;
};

// Call between two reads of a word that another processor is about to change.
inline void aaPause()
{
#if defined(__x86_64__) || defined(__i386__)
    __builtin_ia32_pause();
#elif defined(__aarch64__)
    asm volatile("yield");
#endif
}

// Initialises a mutex that lies in shared memory: robust, process-shared, with priority inheritance. type is
// PTHREAD_MUTEX_...
int aaSharedMutexInit(pthread_mutex_t* mutex, int type);

// The result of locking a shared mutex.
enum class AaLockResult {
    Locked,    // held
    OwnerDied, // held and consistent again, but the data it protects may be half changed: repair it
    Failed     // not held (deadlock, time-out, not recoverable); errno has the reason
};

// Locks a shared mutex. All process-shared mutexes of the library are locked here. If the owner died, the
// mutex is made consistent and stays locked. timeoutMs < 0 waits without limit. A busy mutex is polled for a
// few microseconds before the thread sleeps.
AaLockResult aaSharedMutexLock(pthread_mutex_t* mutex, i32 timeoutMs = -1);
// Like aaSharedMutexLock, but does not wait: returns Failed if the mutex is busy, and keeps errno.
AaLockResult aaSharedMutexTry(pthread_mutex_t* mutex);

// Holds a shared mutex for a scope, with cancellation off. Calls repair first if the last owner died.
class AaSharedLock {
public:
    explicit AaSharedLock(pthread_mutex_t* mutex) : AaSharedLock(mutex, [] {}) {}
    template <class Repair>
    AaSharedLock(pthread_mutex_t* mutex, Repair&& repair, i32 timeoutMs = -1)
        : mutex_(mutex), result_(aaSharedMutexLock(mutex, timeoutMs))
    {
        if (result_ == AaLockResult::OwnerDied)
            std::forward<Repair>(repair)();
    }
    ~AaSharedLock() { unlock(); }
    AaSharedLock(const AaSharedLock&) = delete;
    AaSharedLock& operator=(const AaSharedLock&) = delete;

    bool held() const { return result_ != AaLockResult::Failed; }
    void unlock()
    {
        if (held())
            pthread_mutex_unlock(mutex_);
        result_ = AaLockResult::Failed;
    }

private:
    AaCancelGuard cancel_; // first, so that the mutex is unlocked before cancellation is on again
    pthread_mutex_t* mutex_;
    AaLockResult result_;
};

// True while the thread (with tid 0: the process) exists. If startTime is not 0, a newer thread with the same
// id does not count.
bool aaThreadAlive(u32 pid, u32 tid = 0, u64 startTime = 0);
// The start time of a thread or process in clock ticks since boot, or 0 if it does not exist. AaStartUnknown
// means that it may exist, but that its start time could not be read, for example because the caller has no
// free descriptor.
u64 aaThreadStartTime(u32 pid, u32 tid = 0);
constexpr u64 AaStartUnknown = ~u64(0);
// Whether the thread that exists now is the one whose start time was noted. Only the lowest bits were noted.
constexpr bool aaSameStart(u64 now, u64 noted, u32 bits)
{
    const u64 mask = (u64(1) << bits) - 1;
    return now != 0 && (now == AaStartUnknown || (noted & mask) == mask || ((now ^ noted) & mask) == 0);
}
