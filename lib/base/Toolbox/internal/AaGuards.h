// Guards for code that runs while its thread may be cancelled and its process may be killed.
#pragma once
#include "AaBase.h"
#include <cerrno>
#include <mutex>
#include <pthread.h>
#include <utility>

// Switches cancellation off for a scope: around node-wide locks, prints and allocations. In a signal handler
// that interrupted a blocking call, its end may be the thread's.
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
    AaCancelGuard cancel_; // first: cancellation returns only after the unlock
    std::lock_guard<std::mutex> held_;
};

// Between two looks at a word that another processor is about to change.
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

// What became of a lock call on a shared mutex.
enum class AaLockResult {
    Locked,    // held
    OwnerDied, // held and consistent again; the data it protects may be half changed: repair them
    Failed     // not held (deadlock, time-out, not recoverable); errno tells
};

// Locks a shared mutex; every process-shared mutex of the library is locked here. A dead owner's mutex is
// made consistent and kept. timeoutMs < 0 waits without limit. A busy mutex is awaited awake for a few
// microseconds.
AaLockResult aaSharedMutexLock(pthread_mutex_t* mutex, i32 timeoutMs = -1);
// The same without any waiting: a busy mutex gives Failed and leaves errno as it is.
AaLockResult aaSharedMutexTry(pthread_mutex_t* mutex);

// Holds a shared mutex for a scope, with cancellation off. repair runs first when the last owner died.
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
    AaCancelGuard cancel_; // first: cancellation returns only after the unlock
    pthread_mutex_t* mutex_;
    AaLockResult result_;
};

// True while the thread (or, with tid 0, the process) exists. startTime 0 asks for any; otherwise a thread
// that only inherited the number does not count.
bool aaThreadAlive(u32 pid, u32 tid = 0, u64 startTime = 0);
// Start time of a thread or process in clock ticks since boot, 0 when there is none. A caller without a free
// descriptor cannot find it out, and must not take the living for dead: then it is AaStartUnknown.
u64 aaThreadStartTime(u32 pid, u32 tid = 0);
constexpr u64 AaStartUnknown = ~u64(0);
// Whether a thread that was noted with the low bits of its start time is the one that exists now.
constexpr bool aaSameStart(u64 now, u64 noted, u32 bits)
{
    const u64 mask = (u64(1) << bits) - 1;
    return now != 0 && (now == AaStartUnknown || (noted & mask) == mask || ((now ^ noted) & mask) == 0);
}
