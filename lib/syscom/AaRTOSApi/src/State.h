// The transport's state in a process and in a thread, and the node's locks.
//
// Take the locks in this order, and don't print, sleep or call cleanup functions while you hold one:
//   a slot's mutex   its receive queue and owned list; never two at once
//   shmIpcMutex      the pool and the counters of messages without an owner
//   analyserMutex    one report about the pool at a time, which may print; take it without any other lock
// Take the lock of the free slot ids (AaGpuEuIdFifo) and a shelf's mutex (see Pool.h) without any of these.
// While you hold a shelf's mutex, you may only take shmIpcMutex.
#pragma once
#include "AaGuards.h"
#include "Layout.h"
#include <algorithm>
#include <utility>

namespace AaRtos {

extern ManagementBlock* rtos_core;
extern SharedTables* rtos_tables;
extern u8* ipcMsgPool;
extern u32* rtosPidMapPtr;
extern HistoryRecord* rtos_msg_history;
extern i32 msgPoolSize;
extern char rtos_eeName[15];
extern std::atomic<u32> eeShutdownFlag; // 1: the process ends its threads, 2: it stops
extern std::atomic<u32> forceCleanMsgPayload;
extern std::atomic<bool> online; // from the start of the transport in this process to its stop

extern bool severalProcessors;
extern bool isDaemon; // this process has created the shared objects

struct Process {
    u32 id;
    u32 word; // see processWord
};
extern Process thisProcess;

// The last messages that a thread sent to one slot.
struct Sent {
    u32 to;
    u32 count;
    u32 offsets[8];

    // Adds a message. Returns the one that was sent eight messages earlier, or this one.
    u32 add(u32 slot, u32 offset)
    {
        if (slot != to) {
            to = slot;
            std::ranges::fill(offsets, offset);
        }
        return std::exchange(offsets[count++ % std::size(offsets)], offset);
    }
};

struct ThreadState {
    u32 rtosId; // 0: no queue
    u32 euId;
    Message* cached; // on the thread's owned list
    u32 cacheLimit;  // 0: no caching
    i32 cacheUse;
    u32 blockedCalls;
    u32 stays; // see ThreadStays
    bool exitAnnounced;
    bool isEnding; // see endThread
    bool reportingPool;
    u32 patience;    // how long to wait for a message without sleeping, in ns
    u32 shortSleeps; // in a row
    u32 sleepsToTry;
    u32 working;
    Sent sent;
};
extern thread_local constinit ThreadState thisThread;

// Exists while its thread changes the pool or a queue. A signal handler that interrupts the thread meanwhile
// cannot use messages.
class Working {
public:
    Working()
    {
        ++thisThread.working;
        std::atomic_signal_fence(std::memory_order_seq_cst);
    }
    ~Working() { end(); }
    Working(const Working&) = delete;
    Working& operator=(const Working&) = delete;
    void end() // early
    {
        std::atomic_signal_fence(std::memory_order_seq_cst);
        thisThread.working -= std::exchange(one_, 0);
    }

private:
    u32 one_ = 1;
};

bool refusedToHandler(const char* function); // prints and returns true in such a signal handler

inline bool attached()
{
    return online.load(std::memory_order_acquire); // then the mappings are complete
}
inline bool isOpen(u32 rtosId)
{
    return rtos_core->usage[rtosId] != -1;
}

inline Inbox& inboxOf(const Slot& slot)
{
    return rtos_tables->inboxes[&slot - rtos_core->eus];
}

inline Message* messageOf(const void* payload)
{
    return reinterpret_cast<Message*>(const_cast<u8*>(static_cast<const u8*>(payload)) - sizeof(Message));
}
inline void* payloadOf(Message* message)
{
    return message + 1;
}
inline u32 offsetOf(const Message* message)
{
    return u32(reinterpret_cast<const u8*>(message) - ipcMsgPool);
}
inline Message* messageAt(u32 offset)
{
    return reinterpret_cast<Message*>(ipcMsgPool + offset);
}

// Holds a mutex of the node for a scope. If its last owner died, the constructor repairs the data, and the
// destructor prints this. So unlock an outer lock before the inner one is destroyed.
class NodeLock {
public:
    ~NodeLock();
    NodeLock(const NodeLock&) = delete;
    NodeLock& operator=(const NodeLock&) = delete;
    void unlock(); // early

protected:
    // calls: the assertion texts for lock and unlock
    NodeLock(pthread_mutex_t& mutex, u32& lastOwner, const char* const* calls);
    u32 deadOwner_ = 0;

private:
    Working working_;
    pthread_mutex_t& mutex_;
    const char* const* calls_;
    bool held_ = true;
};

// Protects a slot's lists. Then check whether the slot is still open and belongs to the same thread.
class SlotLock : public NodeLock {
public:
    explicit SlotLock(u32 rtosId);
};

class PoolLock : public NodeLock { // shmIpcMutex
public:
    PoolLock();
};

class ShelfLock : public NodeLock {
public:
    explicit ShelfLock(Shelf& shelf);
};

// Holds analyserMutex, so that reports don't mix: when the pool is exhausted, many threads report it at once.
// After 5 seconds, it continues without the mutex, because the holder may have been stopped.
class AnalyserLock {
public:
    AnalyserLock();
    ~AnalyserLock();
    AnalyserLock(const AnalyserLock&) = delete;
    AnalyserLock& operator=(const AnalyserLock&) = delete;

private:
    bool held_;
};

// Returns 1 if the transport has stopped. Ends the calling thread at its first call after the stop, unless it
// is the process's first thread or has announced its end.
u32 rtos_check_shutdown();
bool refused(const char* function);
// Call this at the beginning of calls that may end their thread. Returns true if the call must fail: the
// transport does not run, or the caller is a signal handler that interrupts another call.
inline bool blocked(const char* function)
{
    if (refusedToHandler(function)) [[unlikely]]
        return true;
    pthread_testcancel();
    const bool runs = attached() && eeShutdownFlag.load(std::memory_order_relaxed) != 2;
    return __builtin_expect(!runs, 0) && refused(function);
}

u32 rtos_get_rtos_id(u32 euId);
void rtos_set_rtos_id(u32 euId, u32 rtosId);

} // namespace AaRtos
