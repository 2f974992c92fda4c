#include "AaAssert.h"
#include "AaReport.h"
#include "Pool.h"
#include "Print.h"
#include <cstring>

namespace AaRtos {

namespace {

constexpr i32 analyserTimeout = 5; // seconds

struct Holder {
    char eu[15] = "Unknown";
    char ee[15] = "Unknown";
    u32 eeId = 0;

    explicit Holder(u32 euId)
    {
        u32 id = rtos_get_rtos_id(euId);
        if (id == 0)
            return;
        const Slot& slot = rtos_core->eus[id];
        eeId = slot.eeId;
        std::memcpy(eu, slot.euName, sizeof eu);
        std::memcpy(ee, slot.eeName, sizeof ee);
        eu[14] = ee[14] = '\0';
    }
};

void reportLockError(const char* function, int error, u32 owner, i32 seconds = 0)
{
    Holder holder(owner);
    if (seconds == 0)
        print.err("%s: unable to lock the mutex (errno %d, %s). Last owner EU 0x%x (%s) from EE 0x%x (%s)",
                  function, error, strerrordesc_np(error), owner, holder.eu, holder.eeId, holder.ee);
    else
        print.err(
            "%s: unable to lock the mutex in %d seconds (errno %d, %s). Last owner EU 0x%x (%s) from EE "
            "0x%x (%s)",
            function, seconds, error, strerrordesc_np(error), owner, holder.eu, holder.eeId, holder.ee);
    if (error == EOWNERDEAD || error == ENOTRECOVERABLE)
        print.err("%s: The EU 0x%x (%s) from EE 0x%x (%s) terminated before unlocking the mutex", function,
                  owner, holder.eu, holder.eeId, holder.ee);
}

// Locks and notes the holder. deadOwner gets the previous one when it died; what it guarded needs a repair,
// and the report waits until the lock is gone.
int lock(pthread_mutex_t* mutex, u32& ownerWord, u32& deadOwner)
{
    switch (aaSharedMutexLock(mutex)) {
    case AaLockResult::Failed:
        return errno;
    case AaLockResult::OwnerDied:
        deadOwner = ownerWord != 0 ? ownerWord : noOffset;
        break;
    case AaLockResult::Locked:
        break;
    }
    ownerWord = thisThread.euId;
    return 0;
}

void reportDeadOwner(u32 owner)
{
    AaCancelGuard cancel;
    // Who dies before it has noted itself leaves the name of an earlier holder.
    const bool known = owner != noOffset && !aaThreadAlive(owner);
    reportLockError("rtos_check_and_lock_mutex", EOWNERDEAD, known ? owner : 0);
}

} // namespace

SlotLock::SlotLock(u32 rtosId) : rtosId_(rtosId)
{
    Slot& slot = rtos_core->eus[rtosId];
    if (int error = lock(&slot.mutex, slot.mutexOwner, deadOwner_); error != 0) {
        reportLockError("rtos_check_and_lock_mutex", error, slot.mutexOwner);
        AaErrorAssertion(
            "rtos_check_and_lock_mutex(&(eus->message_queue_mutex), &(eus->message_queue_mutex_owner)) == 0",
            __FILE_NAME__, __LINE__);
    }
    if (deadOwner_ != 0)
        repairLists(rtosId);
}

void SlotLock::unlock()
{
    if (!held_)
        return;
    held_ = false;
    if (pthread_mutex_unlock(&rtos_core->eus[rtosId_].mutex) != 0)
        AaErrorAssertion("pthread_mutex_unlock(&(eus->message_queue_mutex)) == 0", __FILE_NAME__, __LINE__);
    working_.end();
    if (deadOwner_ != 0)
        reportDeadOwner(deadOwner_);
}

PoolLock::PoolLock()
{
    if (int error = lock(&rtos_core->shmIpcMutex, rtos_core->shmIpcMutexOwner, deadOwner_); error != 0) {
        reportLockError("rtos_check_and_lock_mutex", error, rtos_core->shmIpcMutexOwner);
        AaErrorAssertion(
            "rtos_check_and_lock_mutex(&(rtos_core->shmIpcMutex), &(rtos_core->shmIpcMutexOwner)) == 0",
            __FILE_NAME__, __LINE__);
    }
    if (deadOwner_ != 0 && !repairPool()) {
        pthread_mutex_unlock(&rtos_core->shmIpcMutex);
        reportDeadOwner(deadOwner_);
        aaFail(aaCodeMessagePoolCorrupted, "SIC message pool corruption detected");
    }
}

void PoolLock::unlock()
{
    if (!held_)
        return;
    held_ = false;
    if (pthread_mutex_unlock(&rtos_core->shmIpcMutex) != 0)
        AaErrorAssertion("pthread_mutex_unlock(&(rtos_core->shmIpcMutex)) == 0", __FILE_NAME__, __LINE__);
    working_.end();
    if (deadOwner_ != 0)
        reportDeadOwner(deadOwner_);
}

ShelfLock::ShelfLock(Shelf& shelf) : shelf_(shelf)
{
    if (int error = lock(&shelf.mutex, shelf.mutexOwner, deadOwner_); error != 0) {
        reportLockError("rtos_check_and_lock_mutex", error, shelf.mutexOwner);
        AaErrorAssertion("rtos_check_and_lock_mutex(&(shelf->mutex), &(shelf->mutex_owner)) == 0",
                         __FILE_NAME__, __LINE__);
    }
    if (deadOwner_ != 0)
        repairShelf(shelf);
}

void ShelfLock::unlock()
{
    if (!held_)
        return;
    held_ = false;
    if (pthread_mutex_unlock(&shelf_.mutex) != 0)
        AaErrorAssertion("pthread_mutex_unlock(&(shelf->mutex)) == 0", __FILE_NAME__, __LINE__);
    working_.end();
}

ShelfLock::~ShelfLock()
{
    unlock();
    if (deadOwner_ != 0)
        reportDeadOwner(deadOwner_);
}

AnalyserLock::AnalyserLock()
{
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
