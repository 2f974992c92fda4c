// The thread table: threads that have a queue, and what is left of those that ended without giving it up.
#pragma once
#include "AaGpuIdFifo.h"
#include "AaRTOSApi.h"
#include "State.h"

namespace AaRtos {

inline AaGpuEuIdFifo* freeIds()
{
    return reinterpret_cast<AaGpuEuIdFifo*>(rtos_core->freeIds);
}

// A free id lies in the ring, a used one's slot has an EU id; both change together. An id in neither place
// was lost by a process that died in between.
class FreeIdsLock {
public:
    FreeIdsLock() { AaGpuEuIdFifo_LockMutex(); }
    ~FreeIdsLock() { AaGpuEuIdFifo_UnlockMutex(); }
    FreeIdsLock(const FreeIdsLock&) = delete;
    FreeIdsLock& operator=(const FreeIdsLock&) = delete;
};

// Held while a thread of this process gets a queue or gives it up, and while the stop ends those that have
// one: none of them can be gone before its turn.
extern std::mutex msgQueueCleanupLock;

// Cancels the slot's thread, one of this process, unless that was done or it is about to end anyhow. Returns
// 0 or an errno.
int cancelThread(u32 rtosId);
bool isCancelled(u32 rtosId);           // by cancelThread
extern std::atomic<u32> beingCancelled; // the slot whose pthread_t that uses just now

// Empties a slot that belongs to this process or to nobody any more, and hands it back.
void closeSlot(u32 rtosId, bool runCallbacks);

// Exec keeps a process's number and start time. What the former program left, queues and messages, counts as a
// dead process's from now on. Who cleans up after those also frees what the messages refer to; this process does
// not know yet how.
void disownFormerProgram();

void rtos_print_all_processes(u32 mode); // 0 log, 1 shell

// Writes who holds the pool to the log.
void RTOS_poolAnalyser(u32 entries, u32 severity);

} // namespace AaRtos
