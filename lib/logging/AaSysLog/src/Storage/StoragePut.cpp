// Putting prints into a storage.
#include "AaLinuxSysLog.h"
#include "AaSysLog.h"
#include "AaWire.h"
#include "CBipBuffer.h"
#include "Print/NewPrint.h"
#include "Print/Pipeline.h"
#include "Node/ProcessState.h"
#include "StorageLock.h"
#include "Turns.h"
#include "Print/UtcClock.h"
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

// Writes prints into a storage's ring: room is reserved, filled in and committed, and the result
// of the commit updates the fullness and, for most paths, the load level. A normal print is built
// before the lock is taken, goes to this storage or to the snapshot domain's, and wakes the
// consumer after the unlock. The limited path does without redirection, clock and wake-up, and
// lowers the input instead of the load level. The storage's own notices and copied objects take no
// lock, so their callers must hold it. The flag below is per thread, and a print that starts while
// it is set is dropped.
constinit thread_local bool StorageBusy::busy = false;

namespace {

// Without shared memory there is no snapshot, and prints stay in their own storage.
bool snapshotTakesPrints()
{
    SAaSysLogShared* shared = aaSyslogShared();
    u32 status = shared ? shared->snapshotStatus : snapshotNone;
    return status == snapshotTaken || status == snapshotEmptied;
}

// Waits in steps, because input may be switched off meanwhile.
AaLockResult lockWithin(CSyslogStorage& storage, u32 timeoutMs)
{
    const int errnoBefore = errno; // callers may print an error and read errno afterwards
    // The time is counted in steps, not measured, and there is at least one try. A timeout of 25
    // gives tries at 0, 10, 20 and 30, so it can wait for about 40 ms.
    for (u32 waited = 0;; waited += 10) {
        CSyslogFilter* filter = aaSyslogProcess.filter.load(std::memory_order_acquire);
        if (filter && filter->inputLevel == EAaSysLogSeverityLevel_Off)
            return AaLockResult::Failed;
        AaLockResult result = aaSyslogLockInTurn(storage, 10);
        errno = errnoBefore;
        if (result != AaLockResult::Failed || waited >= timeoutMs)
            return result;
    }
}

// Most prints of a thread fall into the same second as its last one, whose date is cached. Use it inside
// StorageBusy, so that a signal handler's print never sees a half-changed date.
void storeTimeNow(u8* to)
{
    // No current time matches -1, so a thread's first print fills the cache.
    static constinit thread_local i64 second = -1;
    static constinit thread_local SAaSysLogTime time{};
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    if (now.tv_sec != second) {
        time = aaUtcFromSeconds(now.tv_sec);
        second = now.tv_sec;
    }
    aaStore(to, time);
    // Must follow the store of the whole time, which would overwrite it with the cached
    // microsecond. 123,456,789 ns become 123,456.
    aaStore(to + offsetof(SAaSysLogTime, microsecond), u32(now.tv_nsec / 1000));
}

} // namespace

void CSyslogStorage::put(u32 severity, u32 length, const char* text, u32 euId, u32 featureId, u32 timeoutMs)
{
    constexpr char name[] = "CSyslogStorage_PutTimeout";
    StorageBusy busy;
    if (!busy.first())
        return;
    // Built once and before locking, so the lock is held only for the copy, and a second round of
    // the loop can use it again.
    NewPrint object(severity, length, text, euId, featureId);
    for (;;) {
        // Read without the lock, so the snapshot may begin or end before the lock is taken. The
        // state is therefore compared again under the lock; if it differs, nothing is put and the
        // loop chooses the storage anew.
        bool redirected = snapshotTakesPrints();
        CSyslogStorage* target = this;
        if (redirected) [[unlikely]] {
            SAaSysLogBuffer* snapshot = AaSysLogGetLogDomainBuffer(AASYSLOG_DOMAIN_SNAPSHOT);
            if (!snapshot) {
                aaLinuxSysLog(LOG_ERR, "%s: failed to get snapshot domain", name);
                return;
            }
            target = &snapshot->storage;
        }
        bool patient = timeoutMs >= printNoTimeout;
        AaLockResult locked = patient ? aaSyslogLockInTurn(*target) : lockWithin(*target, timeoutMs);
        if (locked == AaLockResult::Failed) {
            if (patient)
                aaLinuxSysLog(LOG_ERR, "%s: pthread_mutex_lock failed ret=%d mutex=%p", name, errno,
                              static_cast<void*>(&target->domainMutex));
            else
                aaLinuxSysLog(LOG_ERR, "%s: failed to lock mutex timeout=%u", name, timeoutMs);
            return;
        }
        // The mutex is locked in this case too, but its last owner may have left the ring
        // half-changed, so repair comes before the put.
        if (locked == AaLockResult::OwnerDied)
            target->repair();
        bool done = snapshotTakesPrints() == redirected;
        u32 reports = done ? target->levelAfterPut(target->putLocked(object)) : 0;
        pthread_mutex_unlock(&target->domainMutex);
        if (reports) [[unlikely]]
            aaPrintStorageReports(reports, name);
        if (done) {
            // Done after the unlock, so that the consumer does not wake up only to wait for this
            // thread's lock. It is also woken if the print found no room.
            aaSyslogWakeConsumer();
            return;
        }
    }
}

// Gives 1 to 255 and never 0: a counter of 254 gives 255, and 255 gives 1. Reading and writing the
// counter are separate steps, so the caller must hold the lock. Waiting threads read the counter
// without it, to see how fast others print.
u32 CSyslogStorage::nextPrintNumber()
{
    return (putCounter = putCounter + 1) % 255 + 1;
}

u32 CSyslogStorage::putLocked(const NewPrint& print)
{
    u8* payload = CBipoBuffer_PutReserve(ring, print.size());
    if (!payload) {
        // From now on, prints are refused until the consumer makes room. A print that is too large for an
        // empty ring must not cause this.
        if (held() != 0)
            isFull_ = 1;
        return ringHasNoRoom;
    }
    print.write(payload);
    // Written directly into the ring: changing these fields in the head first would delay copying it.
    storeTimeNow(payload + offsetof(SSyslogStorageObject_5, time));
    aaStore(payload + offsetof(SSyslogStorageObject_5, domainId), domainId);
    // Drawn only after room was found, so a refused print leaves no gap in the numbers.
    aaStore(payload + offsetof(SSyslogStorageObject_5, printNumber), nextPrintNumber());
    return commitPut(payload);
}

// Keeps the fullness in step with rising data. Crossing the high watermark changes nothing here,
// as the fullness became high at the middle one.
u32 CSyslogStorage::commitPut(void* payload)
{
    const u32 result = CBipoBuffer_PutCommit(ring, payload);
    if (result == ringCrossedMiddle)
        fullness = fullnessHigh;
    else if (result == ringCrossedLow)
        fullness = fullnessMiddle;
    return result;
}

// The object keeps its own time and domain, and only the print number is replaced. Returns false
// if there is no room, without marking the storage as full.
bool CSyslogStorage::putCopy(const void* object, u32 size)
{
    u8* payload = CBipoBuffer_PutReserve(ring, size);
    if (!payload)
        return false;
    memcpy(payload, object, size);
    aaStore(payload + offsetof(SSyslogStorageObject_5, printNumber), nextPrintNumber());
    levelAfterPut(commitPut(payload));
    return true;
}

void CSyslogStorage::putLimited(u32 severity, u32 length, const char* text)
{
    constexpr char name[] = "CSyslogStorage_PutUnsafe";
    StorageBusy busy;
    if (!busy.first())
        return;
    u32 reports = 0;
    {
        StorageLock lock(*this, 100); // never long, because this mode is for a node in trouble
        if (!lock.held())
            return;
        SSyslogStorageObject_5 head{};
        // The clock is not read in this mode; 1 keeps month and day valid while the rest of the
        // time stays 0.
        head.time.month = head.time.day = 1;
        head.severity = u16(severity);
        // The field has 16 bits, so a text of 70000 bytes is cut to 65535 instead of wrapping to
        // 4464.
        head.length = u16(std::min(length, 0xFFFFu));
        head.domainId = domainId;
        u8* payload = CBipoBuffer_PutReserve(ring, u32(sizeof head) + head.length + 1);
        if (!payload) {
            isFull_ = 1;
            return;
        }
        head.printNumber = nextPrintNumber();
        memcpy(payload, &head, sizeof head);
        memcpy(payload + sizeof head, text, head.length);
        payload[sizeof head + head.length] = '\0';
        const u32 result = commitPut(payload);
        if (result == ringDamaged)
            reports = storageReportPutCorrupted;
        else if (result == ringCrossedHigh && !inputLevelReduced)
            inputLevelReduced = reduceInput();
    }
    aaPrintStorageReports(reports, name);
}

void CSyslogStorage::logInternalUnsafe(u32 severity, const char* format, ...)
{
    CSyslogFilter* filter = aaSyslogProcess.filter.load(std::memory_order_acquire);
    if (filter && !filter->isAllowedOutput(severity, 0, 0))
        return;
    char text[128];
    va_list arguments;
    va_start(arguments, format);
    int n = vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    // vsnprintf returns the length the whole text would need, or a negative value on failure. 200
    // becomes 127, the most that fits before the final zero, and -1 becomes 0.
    putLocked(NewPrint(severity, u32(std::clamp(n, 0, int(sizeof text) - 1)), text, 0, ownFeature));
}
