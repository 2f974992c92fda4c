/*
 * Locks the mutexes that a node's processes share, and deals with holders that died. The NodeLock
 * constructor takes the mutex and remembers a dead holder in deadOwner_; the derived constructors
 * then repair the data that their mutex guards, before their caller can see it. The destructor
 * unlocks first and reports the dead holder afterwards, so other threads don't wait for the
 * logging. AnalyserLock stands apart: it gives up after a timeout and repairs nothing.
 */
#include "AaAssert.h"
#include "AaReport.h"
#include "Pool.h"
#include "Print.h"
#include <cstring>

namespace AaRtos {

namespace {

constexpr i32 analyserTimeout = 5; // seconds
// Assertion texts, picked by index: 0 when locking fails, 1 when unlocking fails. Keep this order
// in the three arrays.
constexpr const char* slotCalls[] = {
    "rtos_check_and_lock_mutex(&(eus->message_queue_mutex), &(eus->message_queue_mutex_owner)) == 0",
    "pthread_mutex_unlock(&(eus->message_queue_mutex)) == 0"};
constexpr const char* poolCalls[] = {
    "rtos_check_and_lock_mutex(&(rtos_core->shmIpcMutex), &(rtos_core->shmIpcMutexOwner)) == 0",
    "pthread_mutex_unlock(&(rtos_core->shmIpcMutex)) == 0"};
constexpr const char* shelfCalls[] = {
    "rtos_check_and_lock_mutex(&(shelf->mutex), &(shelf->mutex_owner)) == 0",
    "pthread_mutex_unlock(&(shelf->mutex)) == 0"};

void reportLockError(const char* function, int error, u32 owner, i32 seconds = 0)
{
    const u32 id = rtos_get_rtos_id(owner);
    const Slot& slot = rtos_core->eus[id];
    // Slot 0 belongs to no thread, so its name fields are not printed.
    const char *eu = id == 0 ? "Unknown" : slot.euName, *ee = id == 0 ? "Unknown" : slot.eeName;
    if (seconds == 0)
        print.err("%s: unable to lock the mutex (errno %d, %s). Last owner EU 0x%x (%s) from EE 0x%x (%s)",
                  function, error, strerrordesc_np(error), owner, eu, u32(slot.eeId), ee);
    else
        print.err(
            "%s: unable to lock the mutex in %d seconds (errno %d, %s). Last owner EU 0x%x (%s) from EE "
            "0x%x (%s)",
            function, seconds, error, strerrordesc_np(error), owner, eu, u32(slot.eeId), ee);
    if (error == EOWNERDEAD || error == ENOTRECOVERABLE)
        print.err("%s: The EU 0x%x (%s) from EE 0x%x (%s) terminated before unlocking the mutex", function,
                  owner, eu, u32(slot.eeId), ee);
}

// `owner` may be noOffset, which means that no holder had stored its id. If the stored thread is
// still alive, it can't be the one that died, so the report gets 0 instead of blaming it.
void reportDeadOwner(u32 owner)
{
    AaCancelGuard cancel;
    // If the holder died before it stored its id, this is the id of an earlier holder.
    const bool known = owner != noOffset && !aaThreadAlive(owner);
    reportLockError("rtos_check_and_lock_mutex", EOWNERDEAD, known ? owner : 0);
}

} // namespace

NodeLock::NodeLock(pthread_mutex_t& mutex, u32& lastOwner, const char* const* calls)
    : mutex_(mutex), calls_(calls)
{
    switch (aaSharedMutexLock(&mutex)) {
    case AaLockResult::Failed:
        reportLockError("rtos_check_and_lock_mutex", errno, lastOwner);
        AaErrorAssertion(calls[0], __FILE_NAME__, __LINE__);
        break;
    case AaLockResult::OwnerDied:
        // deadOwner_ must not be 0 here, because the derived classes take 0 to mean that no repair
        // is needed. A mutex whose holder never stored an id therefore yields noOffset.
        deadOwner_ = lastOwner != 0 ? lastOwner : noOffset;
        break;
    case AaLockResult::Locked:
        break;
    }
    // This overwrites the previous holder's id, so it has to come after the switch, which still
    // reads it.
    lastOwner = thisThread.euId;
}

// held_ makes a second call harmless: a lock can be released early, and the destructor's call then
// does nothing.
void NodeLock::unlock()
{
    if (!held_)
        return;
    held_ = false;
    if (pthread_mutex_unlock(&mutex_) != 0)
        AaErrorAssertion(calls_[1], __FILE_NAME__, __LINE__);
    working_.end();
}

NodeLock::~NodeLock()
{
    unlock();
    if (deadOwner_ != 0) [[unlikely]]
        reportDeadOwner(deadOwner_);
}

SlotLock::SlotLock(u32 rtosId)
    : NodeLock(rtos_core->eus[rtosId].mutex, rtos_core->eus[rtosId].mutexOwner, slotCalls)
{
    if (deadOwner_ != 0)
        repairLists(rtosId);
}

PoolLock::PoolLock() : NodeLock(rtos_core->shmIpcMutex, rtos_core->shmIpcMutexOwner, poolCalls)
{
    // If the pool can't be repaired, the mutex is released and the dead holder reported before
    // aaFail, so that neither depends on a destructor running afterwards.
    if (deadOwner_ == 0 || repairPool())
        return;
    unlock();
    reportDeadOwner(deadOwner_);
    aaFail(aaCodeMessagePoolCorrupted, "SIC message pool corruption detected");
}

ShelfLock::ShelfLock(Shelf& shelf) : NodeLock(shelf.mutex, shelf.mutexOwner, shelfCalls)
{
    if (deadOwner_ != 0)
        repairShelf(shelf);
}

AnalyserLock::AnalyserLock()
{
    // A dead holder counts as success here. After a timeout the object exists without the mutex;
    // the stored owner then stays unchanged, so the report names the last holder, and the
    // destructor unlocks nothing.
    held_ = aaSharedMutexLock(&rtos_core->analyserMutex, analyserTimeout * 1000) != AaLockResult::Failed;
    if (held_)
        rtos_core->analyserMutexOwner = thisThread.euId;
    else
        reportLockError("rtos_check_and_timedlock_mutex", errno, rtos_core->analyserMutexOwner,
                        analyserTimeout);
}

AnalyserLock::~AnalyserLock()
{
    if (held_ && pthread_mutex_unlock(&rtos_core->analyserMutex) != 0)
        AaErrorAssertion("pthread_mutex_unlock(&(rtos_core->analyserMutex)) == 0", __FILE_NAME__, __LINE__);
}

} // namespace AaRtos
