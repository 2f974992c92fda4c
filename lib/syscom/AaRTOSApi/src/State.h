// What a process and a thread keep of the transport, and the locks of the node.
//
// Locks, in this order; none is held while something prints, sleeps or calls back:
//   a slot's mutex   its receive queue and owned list; never two at once
//   shmIpcMutex      the pool and the counters of messages without an owner
//   analyserMutex    one report of the pool at a time; taken with none of the others held, and may print
// The guard of the free slot ids (AaGpuEuIdFifo) and a shelf's mutex (see Pool.h) are taken with none of them
// held; under the latter only shmIpcMutex may follow.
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
extern std::atomic<u32> eeShutdownFlag; // 2: the process stops
extern std::atomic<u32> forceCleanMsgPayload;
extern std::atomic<bool> online; // from the start of the transport in this process to its stop

extern bool severalProcessors;
extern bool isDaemon; // this process made what the node shares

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

    // The one that lies eight back, or this one.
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
    u32 patience;    // how long to wait awake for a message, in ns
    u32 shortSleeps; // in a row
    u32 sleepsToTry;
    u32 working;
    Sent sent;
};
extern thread_local constinit ThreadState thisThread;

// Lives while its thread works on the pool or on a queue. A signal handler that interrupts it there has to do
// without messages.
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

bool refusedToHandler(const char* function); // true, with a print, in such a signal handler

inline bool attached()
{
    return online.load(std::memory_order_acquire); // with the mappings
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

// Holds a mutex of the node for a scope. If the last owner died, the data is repaired, and the destructor
// reports that. So a second lock must be destroyed before the first one.
class NodeLock {
public:
    ~NodeLock();
    NodeLock(const NodeLock&) = delete;
    NodeLock& operator=(const NodeLock&) = delete;
    void unlock(); // early

protected:
    // calls: how assertions name lock and unlock
    NodeLock(pthread_mutex_t& mutex, u32& lastOwner, const char* const* calls);
    u32 deadOwner_ = 0;

private:
    Working working_;
    pthread_mutex_t& mutex_;
    const char* const* calls_;
    bool held_ = true;
};

// For a slot's lists. The slot may have been closed, or given to another thread, before it was locked.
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

// Holds analyserMutex; waits for it at most 5 seconds, and then reports beside the other one: when something
// runs out, many report at once, and one of them may be halted.
class AnalyserLock {
public:
    AnalyserLock();
    ~AnalyserLock();
    AnalyserLock(const AnalyserLock&) = delete;
    AnalyserLock& operator=(const AnalyserLock&) = delete;

private:
    bool held_;
};

// 1 from the stop of the transport on. Any thread but the first then ends itself on its first call, unless it
// has announced its end.
u32 rtos_check_shutdown();
bool refused(const char* function);
// Begins a call that may end its thread. True if the call has to fail: the transport stops or does not run, or
// the caller is a signal handler that interrupts another call.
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
