// The table of threads that have a queue, and of those that ended without destroying it.
#pragma once
#include "AaGpuIdFifo.h"
#include "AaRTOSApi.h"
#include "State.h"

namespace AaRtos {

inline AaGpuEuIdFifo* freeIds()
{
    return reinterpret_cast<AaGpuEuIdFifo*>(rtos_core->freeIds);
}

// Protects the free slot ids. A free id is in the ring; the slot of a used one has an EU id. Both change
// together. An id in neither place was lost when a process died in between.
class FreeIdsLock {
public:
    FreeIdsLock() { AaGpuEuIdFifo_LockMutex(); }
    ~FreeIdsLock() { AaGpuEuIdFifo_UnlockMutex(); }
    FreeIdsLock(const FreeIdsLock&) = delete;
    FreeIdsLock& operator=(const FreeIdsLock&) = delete;
};

// Held while a thread of this process creates or destroys its queue, and while the stop ends the threads that
// have one, so that none of them disappears meanwhile.
extern std::mutex msgQueueCleanupLock;

constexpr u64 cancelled = 1; // stored instead of a slot's pthread_t

// Cancels the slot's thread, which belongs to this process, unless it was cancelled before or is about to
// end, or it is joinable and alsoJoinable is false. Returns 0 or an errno.
int cancelThread(u32 rtosId, bool alsoJoinable);
bool isCancelled(u32 rtosId);           // by cancelThread
extern std::atomic<u32> beingCancelled; // the slot whose pthread_t it is using

// Frees a slot and its messages. The slot must belong to this process, or have been taken over by it.
void closeSlot(u32 rtosId, bool runCallbacks);

// Makes the queues and messages that this process had before an exec count as those of a dead process,
// because exec keeps its id and start time. Another process then cleans them up with their payloads: this one
// has no cleanup functions yet.
void disownFormerProgram();

void rtos_print_all_processes(u32 mode); // 0 log, 1 shell

// Logs which threads use the pool.
void RTOS_poolAnalyser(u32 entries, u32 severity);

} // namespace AaRtos
