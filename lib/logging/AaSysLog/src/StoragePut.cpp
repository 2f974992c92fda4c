// Putting prints into a storage.
#include "AaLinuxSysLog.h"
#include "CBipBuffer.h"
#include "Pipeline.h"
#include "Printer.h"
#include "ProcessState.h"
#include "StorageLock.h"
#include "UtcClock.h"
#include <algorithm>
#include <cstdio>
#include <cstring>

// Turns a print into a record and appends it to a storage's ring. put gathers time, severity,
// thread and line ends in a NewObject before it takes domainMutex, so that only the reservation,
// the copy and the commit happen under the lock. putLocked does these steps and returns a code
// from which its caller derives the fill level. putLimited builds a smaller record itself, and
// notice serves a caller that already holds the lock. The flag belongs to the calling thread.
constinit thread_local bool StorageBusy::busy = false;

// A print before it has its place: all that can be found out without the lock.
struct CSyslogStorage::NewObject {
    // domainId and printNumber stay open until putLocked sets them, because they depend on the
    // storage that takes the print.
    SSyslogStorageObject head;
    const char* text;
    u32 lineEnds[2]; // offsets of the last carriage return and line feed, which are not kept; length: none
    bool withThreadName = false;
    char threadName[20];

    NewObject(u32 severity, u32 length, const char* printText, u32 euId, u32 featureId) : text(printText)
    {
        head.time = aaUtcNow();
        head.severity = u16(severity);
        // The stored length has 16 bits, so a longer text is cut to 65535 bytes. This must come
        // before lastOf, which searches head.length bytes.
        head.length = u16(std::min(length, 0xFFFFu));
        lineEnds[0] = lastOf('\r');
        lineEnds[1] = lastOf('\n');
        head.featureId = featureId;
        head.threadId = euId ? euId : aaPrinterThreadId();
        memcpy(head.eeName, aaPrinterEeName(), sizeof head.eeName);
        if (SAaSysLogShared* shared = aaSyslogShared(); shared && shared->euNamePrintingEnabled)
            [[unlikely]] {
            withThreadName = true;
            readThreadName(euId);
        }
    }
    // Must agree with write(), which fills exactly this many bytes. A text of 5 bytes with the
    // thread name "main" takes the header plus 5 + 1 + 4 + 1 = 11 bytes.
    u32 size() const
    {
        return u32(sizeof head) + head.length + 1 + (withThreadName ? u32(strlen(threadName)) + 1 : 0);
    }
    void write(u8* to) const
    {
        memcpy(to, &head, sizeof head);
        char* copy = reinterpret_cast<char*>(to) + sizeof head;
        memcpy(copy, text, head.length);
        // For "abc\r\n" the length is 5 and the offsets are 3 and 4, so zeros land at 3, 4 and 5,
        // while head.length stays 5. Without a line end the offset equals the length and only the
        // terminator is written again.
        copy[head.length] = copy[lineEnds[0]] = copy[lineEnds[1]] = '\0';
        if (withThreadName)
            memcpy(copy + head.length + 1, threadName, strlen(threadName) + 1);
    }

private:
    u32 lastOf(char c) const
    {
        auto last = static_cast<const char*>(memrchr(text, c, head.length));
        return last ? u32(last - text) : head.length;
    }
    void readThreadName(u32 euId)
    {
        // The name stays empty if the file cannot be opened or read, for example because the
        // thread has ended. size() then counts one byte for it.
        threadName[0] = '\0';
        if (euId == 0) {
            memcpy(threadName, aaPrinterThreadName(), sizeof threadName);
            return;
        }
        char path[32];
        snprintf(path, sizeof path, "/proc/%u/comm", euId);
        if (FILE* file = fopen(path, "re")) {
            if (fgets(threadName, sizeof threadName, file))
                threadName[strcspn(threadName, "\n")] = '\0';
            fclose(file);
        }
    }
};

namespace {

bool snapshotTakesPrints()
{
    SAaSysLogShared* shared = aaSyslogShared();
    u32 status = shared ? shared->snapshotStatus : SYSLOG_SNAPSHOT_NONE;
    return status == SYSLOG_SNAPSHOT_TAKEN || status == SYSLOG_SNAPSHOT_EMPTIED;
}

void pause()
{
#ifdef __x86_64__
    __builtin_ia32_pause();
#endif
}

// A storage is held for a fraction of a microsecond, so it is worth asking again before sleeping. After the first
// try the pauses are long: handing the storage from core to core costs more than a print, and so the holder makes
// several prints before the next thread has its turn.
AaLockResult lockPatiently(pthread_mutex_t* mutex)
{
    // At worst 40 + 19 * 800 = 15240 pauses pass before the thread turns to aaSharedMutexLock.
    for (int tries = 0; tries < 20; ++tries) {
        switch (pthread_mutex_trylock(mutex)) {
        case 0:
            return AaLockResult::Locked;
        case EBUSY:
            break;
        case EOWNERDEAD:
            // The lock is held now, although its last owner died. A robust mutex that is unlocked
            // without being marked consistent becomes unusable. The result tells put to repair the
            // storage.
            pthread_mutex_consistent(mutex);
            return AaLockResult::OwnerDied;
        default:
            return aaSharedMutexLock(mutex);
        }
        for (int i = tries == 0 ? 40 : 800; i > 0; --i)
            pause();
    }
    return aaSharedMutexLock(mutex);
}

// Waits in steps, because input may be switched off meanwhile.
AaLockResult lockWithin(pthread_mutex_t* mutex, u32 timeoutMs)
{
    // The time is checked after each step, so the wait is rounded up: a timeout of 25 gives
    // attempts at 0, 10, 20 and 30, and 0 still gives one attempt.
    for (u32 waited = 0;; waited += 10) {
        CSyslogFilter* filter = aaSyslogProcess.filter.load(std::memory_order_acquire);
        if (filter && filter->inputLevel == EAaSysLogSeverityLevel_Off)
            return AaLockResult::Failed;
        AaLockResult result = aaSharedMutexLock(mutex, 10);
        if (result != AaLockResult::Failed || waited >= timeoutMs)
            return result;
    }
}

} // namespace

void CSyslogStorage::put(u32 severity, u32 length, const char* text, u32 euId, u32 featureId, u32 timeoutMs)
{
    constexpr char name[] = "CSyslogStorage_PutTimeout";
    StorageBusy busy;
    if (!busy.first())
        return;
    NewObject object(severity, length, text, euId, featureId);
    // A snapshot may begin or end while the thread waits for the lock. The status is therefore
    // read again under the lock; if it has changed, nothing is stored and the loop picks the other
    // target, with the full timeout again.
    for (;;) {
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
        bool patient = timeoutMs >= AA_PRINT_NO_TIMEOUT;
        AaLockResult locked =
            patient ? lockPatiently(&target->domainMutex) : lockWithin(&target->domainMutex, timeoutMs);
        if (locked == AaLockResult::Failed) {
            if (patient)
                aaLinuxSysLog(LOG_ERR, "%s: pthread_mutex_lock failed ret=%d mutex=%p", name, errno,
                              static_cast<void*>(&target->domainMutex));
            else
                aaLinuxSysLog(LOG_ERR, "%s: failed to lock mutex timeout=%u", name, timeoutMs);
            return;
        }
        // The dead owner may have stopped in the middle of a change, so the repair comes before
        // the put.
        if (locked == AaLockResult::OwnerDied)
            target->repair();
        bool done = snapshotTakesPrints() == redirected;
        u32 reports = done ? target->levelAfterPut(target->putLocked(object)) : 0;
        pthread_mutex_unlock(&target->domainMutex);
        if (reports) [[unlikely]]
            aaTellStorageReports(reports, name);
        if (done)
            return;
    }
}

// The caller must hold domainMutex. Returns the code of the commit, or 5 if no place could be
// reserved.
u32 CSyslogStorage::putLocked(NewObject& object)
{
    u8* payload = CBipoBuffer_PutReserve(ring, object.size());
    if (!payload) {
        // Later prints are refused until the consumer makes room. A print that no empty ring could take must
        // not do that.
        if (held() != 0)
            isFull_ = 1;
        return 5;
    }
    object.head.domainId = domainId;
    // Gives 1 to 255 and never 0: a counter of 254 gives 255, and 255 gives 1. It advances only
    // after a reservation, so a refused print leaves no gap.
    object.head.printNumber = ++putCounter % 255 + 1;
    object.write(payload);
    return CBipoBuffer_PutCommit(ring, payload);
}

// Looks up no clock, thread id or thread name and keeps line ends in the text. It writes to this
// storage even while a snapshot takes the prints of put.
void CSyslogStorage::putLimited(u32 severity, u32 length, const char* text)
{
    constexpr char name[] = "CSyslogStorage_PutUnsafe";
    StorageBusy busy;
    if (!busy.first())
        return;
    u32 reports = 0;
    {
        StorageLock lock(*this, 100); // never long: this mode is for a node that is in trouble
        if (!lock.held())
            return;
        SSyslogStorageObject head{};
        head.time.month = head.time.day = 1;
        head.severity = u16(severity);
        head.length = u16(std::min(length, 0xFFFFu));
        head.domainId = domainId;
        u8* payload = CBipoBuffer_PutReserve(ring, u32(sizeof head) + head.length + 1);
        if (!payload) {
            isFull_ = 1;
            return;
        }
        head.printNumber = ++putCounter % 255 + 1;
        memcpy(payload, &head, sizeof head);
        memcpy(payload + sizeof head, text, head.length);
        payload[sizeof head + head.length] = '\0';
        switch (CBipoBuffer_PutCommit(ring, payload)) {
        case 1:
            fullness = SYSLOG_FULLNESS_HIGH;
            break;
        case 2:
            fullness = SYSLOG_FULLNESS_MIDDLE;
            break;
        case 3:
            reports = STORAGE_REPORT_PUT_CORRUPTED;
            break;
        case 4:
            // The result is remembered, so input is not reduced twice, but an attempt that
            // returned false is repeated after a later commit with this code.
            if (!inputLevelReduced)
                inputLevelReduced = reduceInput();
            break;
        }
    }
    aaTellStorageReports(reports, name);
}

// Takes no lock, so the caller must hold domainMutex.
void CSyslogStorage::notice(u32 severity, const char* format, ...)
{
    CSyslogFilter* filter = aaSyslogProcess.filter.load(std::memory_order_acquire);
    if (filter && !filter->isAllowedOutput(severity, 0, 0))
        return;
    char text[128];
    va_list arguments;
    va_start(arguments, format);
    int n = vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    // vsnprintf returns the length of the uncut text, or a negative value on an error. 200 becomes
    // 127, the bytes that are in the buffer, and -1 becomes an empty text.
    NewObject object(severity, u32(std::clamp(n, 0, int(sizeof text) - 1)), text, 0, SYSLOG_OWN_FEATURE);
    switch (putLocked(object)) {
    case 1:
        fullness = SYSLOG_FULLNESS_HIGH;
        break;
    case 2:
        fullness = SYSLOG_FULLNESS_MIDDLE;
        break;
    }
}
