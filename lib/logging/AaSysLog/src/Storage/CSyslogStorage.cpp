/*
 * Sets up the header of a storage, guards it with a mutex shared between processes, and takes
 * objects out of its ring. A SyslogTaker keeps the domain locked for its whole life: peek finds
 * the oldest object, remove releases it and adjusts the fullness, and the destructor prints the
 * collected reports. Whoever gets the lock after its owner died repairs the ring before using it.
 */
#include "AaWire.h"
#include "CSyslogStorage.h"
#include "AaAssert.h"
#include "CBipBuffer.h"
#include "Node/ProcessState.h"
#include "StorageLock.h"
#include <cstring>

void CSyslogStorage::construct(u32 size, u32 lowPercent, u32 middlePercent, u32 highPercent)
{
    // Also wipes the mutex, domain id and name, so initialize() has to come afterwards.
    memset(static_cast<void*>(this), 0, headerSize);
    magic = currentMagic;
    objectSize = currentObjectSize;
    hundred = 100;
    loadLevel = loadTakesAll;
    ringMarker = markerValue;
    CBipoBuffer_Construct(ring, size - ringOffset, 0, 0, lowPercent, middlePercent, highPercent);
}

void CSyslogStorage::initialize(u32 id, const char* name)
{
    AA_ASSERT(aaSharedMutexInit(&domainMutex, PTHREAD_MUTEX_RECURSIVE) == 0);
    domainId = id;
    memset(domainName, 0, sizeof domainName);
    // At most size - 1 bytes are copied into the zeroed field, so a long name is cut but still
    // ends in NUL.
    memcpy(domainName, name, strnlen(name, sizeof domainName - 1));
}

// Called when the last owner of the lock died: finishes what it had begun, and empties the ring if it is
// damaged.
void CSyslogStorage::repair()
{
    CBipoBuffer_Recover(ring);
    u32 total = capacity() + u32(sizeof ring);
    if (CBipoBuffer_Validate(ring, total) == 0)
        return;
    // A copy, not a reference: the ring is rebuilt with percentages of 0, and the old watermarks
    // are then written back.
    const auto watermarks = RingHead::of(ring).watermarks;
    CBipoBuffer_Construct(ring, total, 0, 0, 0, 0, 0);
    aaStore(reinterpret_cast<u8*>(ring) + offsetof(RingHead, watermarks), watermarks);
}

u32 CSyslogStorage::count()
{
    StorageLock lock(*this);
    return RingHead::of(ring).records;
}

void CSyslogStorage::lock()
{
    // Comes before the mutex, because no thread may be waited for while it is held.
    PrintersInside::waitUntilNone();
    AaLockResult result = aaSharedMutexLock(&domainMutex);
    AA_ASSERT(result != AaLockResult::Failed);
    if (result == AaLockResult::OwnerDied)
        repair();
}

void CSyslogStorage::unlock()
{
    pthread_mutex_unlock(&domainMutex);
}

SyslogTaker::SyslogTaker(CSyslogStorage* storage)
    : storage_(storage), lock_(&storage->domainMutex, [&] { storage->repair(); })
{
}

SyslogTaker::~SyslogTaker()
{
    // Unlocks explicitly, since lock_ would be destroyed only after this body and printing is
    // forbidden under the lock.
    lock_.unlock();
    if (reports_)
        aaPrintStorageReports(reports_, "CSyslogStorage_RemoveNext");
}

const void* SyslogTaker::peek(u32* size)
{
    *size = 0;
    if (storage_->domainId >= AASYSLOG_DOMAIN_COUNT || !lock_.held())
        return nullptr;
    StorageBusy busy;
    return object_ = CBipoBuffer_GetReserve(storage_->ring, size);
}

bool SyslogTaker::peek(SyslogObjectView& view)
{
    u32 size;
    while (const void* object = peek(&size)) {
        if (view.parse(object, size))
            return true;
        remove();
    }
    return false;
}

void SyslogTaker::remove()
{
    // One peek allows one removal; a repeated call does nothing.
    if (!object_)
        return;
    StorageBusy busy;
    CSyslogStorage& s = *storage_;
    u32 before = s.fullness;
    reports_ |= s.levelAfterRemove(CBipoBuffer_GetCommit(s.ring, const_cast<void*>(object_)));
    object_ = nullptr;
    bool empty = s.held() == 0;
    // Going from high (3) to middle (2), or running empty, ends the reduced input level and
    // reports skipped prints. Staying in one zone does not.
    if ((s.fullness != before && s.fullness != fullnessHigh) || empty) {
        if (s.inputLevelReduced) {
            s.inputLevelReduced = 0;
            reports_ |= s.restoreInput();
        }
        s.reportSkipped();
    }
    // Asks held() again instead of reusing empty, so the result includes the effect of the calls
    // above.
    if (s.held() == 0)
        s.fullness = fullnessEmpty;
}
