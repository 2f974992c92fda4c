// The drop history: a ring of records in shared memory, written by every process of the node.
//
//      0  u32 capacity, u32 records written (up to the capacity), i32 newest record (-1 none), u32 reserved
//     16  robust mutex, held only while the next index is taken
//     56  (on 64-bit ARM: 64) capacity records of 44 bytes
//
// Records are written without the lock, so a reader may see an incomplete record, and a killed writer may
// leave one.
#include "AaAssert.h"
#include "AaClock.h"
#include "AaConfigRad.h"
#include "AaGuards.h"
#include "AaMem.h"
#include "AaRTOSAccounts.h"
#include "AaRTOSApi.h"
#include "AaRarely.h"
#include "AaSharedObject.h"
#include "AaSysComInternal.h"
#include "AaSysComStart.h"
#include "AaSysTime.h"
#include "IPC.h"
#include "Print.h"
#include <algorithm>
#include <cstdio>
#include <map>

namespace {

// Once the ring is full, written stays at capacity and only newest moves on, so the two together
// tell a reader where the oldest record is.
struct Ring {
    u32 capacity;
    u32 written;
    i32 newest;
    u32 reserved;
    pthread_mutex_t mutex;
    SAaSysComMsgDropHistoryElement records[];
};
// The mutex is the only part whose size depends on the platform: with 40 bytes the records start
// at 16 + 40 = 56, with 48 bytes at 64.
static_assert(sizeof(SAaSysComMsgDropHistoryElement) == 44 &&
                  offsetof(SAaSysComMsgDropHistoryElement, cpid) == 28 &&
                  offsetof(Ring, records) == 16 + sizeof(pthread_mutex_t),
              "every process of the node reads it");

constexpr const char* ringObject = "AASYSCOM_SHMEM_DROP_HISTORY_POOL";
constexpr u32 overhead = sizeof(Ring) + 4;
// With a 40-byte mutex, overhead is 60, which gives 97612891 records and a size of 4294967264
// bytes, just below 2^32.
constexpr u32 maxCapacity =
    (0xFFFFFFFFu - overhead) / sizeof(SAaSysComMsgDropHistoryElement); // the size fits 32 bits

// Null until an init function has mapped the object, and again after
// AaSysComMsgDropHistoryExitEe(). Readers load it once per call and treat null as an empty
// history.
constinit std::atomic<Ring*> ring{nullptr};

// The acquire pairs with the release in AaSysComMsgDropHistoryAddMsg(), so a reader that sees a
// count also sees what that writer stored before it. The minimum keeps walks within the records
// whatever count is read.
u32 recordCount(const Ring* r)
{
    return r ? std::min(__atomic_load_n(&r->written, __ATOMIC_ACQUIRE), r->capacity) : 0;
}

// Creator and attaching processes must get the same size, so both derive it here from the shared
// settings. A configured size of 0 still yields room for one record (44 + 60 = 104 bytes with a
// 40-byte mutex), but the ring's capacity is then 0 and nothing is recorded.
u32 poolSize(const SAaSysComInfo* info)
{
    const u32 capacity = std::min(info->dropHistorySize, maxCapacity);
    return std::max(capacity, 1u) * u32(sizeof(SAaSysComMsgDropHistoryElement)) + overhead;
}

// The lock repairs itself after its owner's death, and the index is one word, so it is always valid.
u32 takeIndex(Ring* r)
{
    AaSharedLock lock(&r->mutex);
    AA_ASSERT(lock.held() && "pthread_mutex_lock failed");
    // The initial -1 becomes 0, so the first record goes to the start. With capacity 3 the indexes
    // run 0, 1, 2, 0, and so on.
    u32 next = u32(r->newest + 1);
    if (next >= r->capacity)
        next = 0;
    r->newest = i32(next);
    return next;
}

bool initMutex(pthread_mutex_t* mutex)
{
    // With the error-checking type, a second lock by the same thread returns an error instead of
    // blocking forever.
    const int error = aaSharedMutexInit(mutex, PTHREAD_MUTEX_ERRORCHECK);
    if (error)
        print.err("%s: pthread_mutex_init failed (errno=%d, %s)", "AaSysComMsgDropHistoryInitMutex", error,
                  strerror(error));
    return error == 0;
}

// Visits the records, the oldest first, until the visitor returns false.
template <class Visit>
void walk(const Ring* r, Visit&& visit)
{
    // The ring must not be null here: recordCount() accepts null, but the next line reads the
    // capacity.
    const u32 count = recordCount(r);
    // Until the ring is full, the oldest record is at 0. After that it is the one behind the
    // newest: with capacity 4 and newest 1, the order is 2, 3, 0, 1.
    u32 index = count == r->capacity ? u32(__atomic_load_n(&r->newest, __ATOMIC_RELAXED) + 1) : 0;
    for (u32 i = 0; i < count; ++i, ++index) {
        // Also catches the start index: if the newest record is the last one, the line above
        // yields capacity itself.
        if (index >= r->capacity)
            index = 0;
        if (!visit(r->records[index]))
            return;
    }
}

// The kind is the index, so the order must follow the enum values, and the undefined kind must
// stay the last one because larger values are mapped to it.
constexpr const char* kindNames[] = {"System", "Gateway", "Large Gw", "Udpcp", "Appl", "Undefined"};
constexpr u32 undefinedKind = EAaSysComMsgDropHistoryError_Undefined;

} // namespace

void AaSysComMsgDropHistoryAddMsg(const void* message, TAaSysComCpid cpid, u32 kind, u32 major, i32 minor)
{
    AaRtos::giveUp(message);
    Ring* r = ring.load(std::memory_order_acquire);
    // A capacity of 0 means that the history is switched off; takeIndex() would otherwise return
    // index 0 in a ring without records.
    if (!message || !r || !r->capacity)
        return;
    // The time is read before the index is taken, so neighbouring records of two concurrent
    // writers can have their timestamps in reverse order.
    SAaTimeOptimized now{};
    AaUtcTimeGetWithMicroseconds(&now);
    SAaSysComMsgDropHistoryElement record{};
    // Only the header is kept, so the message must have at least that many readable bytes.
    std::memcpy(record.header, message, sizeof record.header);
    record.year = now.year;
    record.month = now.month;
    record.day = now.day;
    record.hour = now.hour;
    record.minute = now.minute;
    record.second = now.second;
    record.microsecond = now.microsecond;
    record.cpid = cpid;
    record.kind = std::min(kind, undefinedKind);
    record.major = major;
    record.minor = minor;
    // takeIndex() has released the mutex by the time the record is copied, so writers don't wait
    // for each other's copying.
    r->records[takeIndex(r)] = record;
    // Counts up to the capacity and stops there. With capacity 3 and 2 written, two writers may
    // both read 2: one sets 3, the other's exchange fails, reloads 3 and ends the loop.
    u32 written = __atomic_load_n(&r->written, __ATOMIC_RELAXED);
    while (written < r->capacity && !__atomic_compare_exchange_n(&r->written, &written, written + 1, true,
                                                                 __ATOMIC_RELEASE, __ATOMIC_RELAXED)) {
    }
}

u32 AaSysComMsgDropHistoryGetSize()
{
    return recordCount(ring.load(std::memory_order_acquire));
}

// Calculated from the settings, not from the mapped ring, so it also works before the ring is
// mapped.
u32 AaSysComMsgDropHistoryGetPoolSize()
{
    const SAaSysComInfo* info = aaSysComInfo();
    return info ? poolSize(info) : 0;
}

u32 AaSysComMsgDropHistoryGetListCopy(SAaSysComMsgDropHistoryElement** copy)
{
    if (!copy) {
        print.wrn("%s: dropHistoryCopy is null!", __func__);
        return 0;
    }
    // The caller must pass a pointer set to null; overwriting another value could lose a buffer
    // that is still in use.
    if (*copy) {
        print.wrn("%s: *dropHistoryCopy is not null, was initialized pointer passed?", __func__);
        return 0;
    }
    const Ring* r = ring.load(std::memory_order_acquire);
    const u32 count = recordCount(r);
    // An empty history is not an error: the result is 0 and the caller's pointer stays null.
    if (!count)
        return 0;
    const u32 size = count * u32(sizeof(SAaSysComMsgDropHistoryElement));
    auto* records = static_cast<SAaSysComMsgDropHistoryElement*>(AaMemMalloc(size));
    if (!records) {
        print.wrn("%s: AaMemMalloc (size=%d) returned NULL", __func__, int(size));
        return 0;
    }
    // Other processes may add records after the count was read. If 5 were counted and the walk
    // finds 6, it stops after 5, which is all the buffer holds.
    u32 copied = 0;
    walk(r, [&](const SAaSysComMsgDropHistoryElement& record) {
        if (copied < count)
            records[copied++] = record;
        return copied < count;
    });
    *copy = records;
    return copied;
}

void AaSysComMsgDropHistoryFreeListCopy(SAaSysComMsgDropHistoryElement** copy)
{
    if (copy && *copy)
        AaMemUnRef(copy);
}

// Returns 0 only if there is a ring and the visitor returned 0 for every record. A failure does
// not end the walk. The visitor gets the record in shared memory, which a writer may change
// meanwhile.
u32 AaSysComMsgDropHistoryPrintAll(TAaSysComMsgDropHistoryVisitor visitor, void* context)
{
    const Ring* r = ring.load(std::memory_order_acquire);
    if (!r || !visitor)
        return 1;
    bool failed = false;
    walk(r, [&](const SAaSysComMsgDropHistoryElement& record) {
        failed |= visitor(&record, context) != 0;
        return true;
    });
    return failed;
}

const char* AaSysComMsgDropHistoryGetErrorTypeAsString(u32 kind)
{
    return kindNames[std::min(kind, undefinedKind)];
}

u32 AaSysComMsgDropHistoryHistoryElementAsString(char* buffer, u32 size,
                                                 const SAaSysComMsgDropHistoryElement* record, u32 verbose)
{
    if (!buffer || !size || !record)
        return 0;
    // Both formats take the same arguments in the same order, so a field must be added to both.
    // Any verbose value other than 1 gives the table row without labels.
    const char* format =
        verbose == 1
            ? "Timestamp:%04u-%02u-%02uT%02u:%02u:%02u.%06uZ MsgId:0x%04x Sender:0x%08x Target:0x%08x "
              "Size:%u "
              "Drop CpId:0x%04x ErrorType:%s MajorErrorCode:%u MinorErrorCode:%i"
            : "%04u-%02u-%02uT%02u:%02u:%02u.%06uZ  0x%04x  0x%08x  0x%08x  %5u  0x%04x  %9s %14u %14i";
    const void* header = record->header;
    const int n =
        std::snprintf(buffer, size, format, record->year, record->month, record->day, record->hour,
                      record->minute, record->second, record->microsecond, aaMsg::id(header),
                      aaMsg::sender(header), aaMsg::receiver(header), aaMsg::length(header), record->cpid,
                      AaSysComMsgDropHistoryGetErrorTypeAsString(record->kind), record->major, record->minor);
    // snprintf returns the length of the untruncated text. With a buffer of 10 bytes and a text of
    // 120, the result is 9, the characters really stored without the terminator.
    return n < 0 ? 0 : std::min(u32(n), size - 1);
}

void AaSysComMsgDropHistoryInitCe()
{
    const SAaSysComInfo* info = aaSysComInfo();
    if (!info)
        return;
    const u32 size = poolSize(info);
    // This process records nothing until the new ring is complete.
    ring = nullptr;
    if (!aaCreateSharedObject(ringObject, size)) {
        print.err("%s: failed, shared memory not created (dropHistoryPoolSize=%u).", __func__, size);
        return;
    }
    // Mapped into a local pointer first, so that no thread of this process can use the ring before
    // its mutex and fields are set.
    std::atomic<Ring*> created{nullptr};
    if (!aaMapSharedObject(created, ringObject, size)) {
        print.err("%s: failed, shared memory attach (dropHistoryPoolSize=%u).", __func__, size);
        return;
    }
    Ring* r = created;
    if (!initMutex(&r->mutex)) {
        print.err("%s: AaSysComMsgDropHistoryInitMutex failed.", __func__);
        UnmapShmObj(r, size);
        CleanUpShm(ringObject);
        return;
    }
    r->newest = -1;
    // Must be limited in the same way as in poolSize(), or the indexes would run past the object's
    // end.
    r->capacity = std::min(info->dropHistorySize, maxCapacity);
    ring = r;
}

// Needs the object that AaSysComMsgDropHistoryInitCe() creates, and maps it with the same
// calculated size.
void AaSysComMsgDropHistoryInitEe()
{
    const SAaSysComInfo* info = aaSysComInfo();
    if (info && !aaMapSharedObject(ring, ringObject, poolSize(info)))
        print.err("%s: failed, shared memory attach (dropHistoryPoolSize=%u).", __func__, poolSize(info));
}

void AaSysComMsgDropHistoryExitCe()
{
    CleanUpShm(ringObject);
}
void AaSysComMsgDropHistoryExitEe()
{
    // The memory is not unmapped here, so a thread that has already loaded the pointer can finish
    // its access.
    ring = nullptr;
}

namespace {

// A log line: file, line number and node. For a sender that never stops sending, only its CPID.
using Line = std::tuple<const char*, u32, u32>;

// The count includes the line that is about to be logged: 4 means that 3 were left out.
void logOmitted(u32 count)
{
    if (count > 1)
        print.wrn("%u more lines like the next one were left out", count - 1);
}

// Returns true if the caller may log now. A count of 0 means that the pause for this line is still
// running.
bool shouldLog(const Line& about, u64 pause = 5 * aaSecond)
{
    constexpr size_t mostLines = 1000;
    static constinit std::mutex mutex;
    // Never deleted, so threads that still log while the process exits find a valid map.
    static auto& lines = *new std::map<Line, AaRarely>;
    static constinit AaRarely full;
    u32 count;
    {
        const AaMutexLock lock(mutex);
        // At 1000 lines the map is emptied, but at most once a minute. In between, lines without
        // an entry share the one of the empty Line(), so the map stops growing.
        if (lines.size() >= mostLines && full.count(60 * aaSecond))
            lines.clear();
        const bool hasPlace = lines.size() < mostLines || lines.contains(about);
        count = lines[hasPlace ? about : Line()].count(pause); // a peer may invent any number of nodes
    }
    // Printing happens after the mutex is released, so a slow print does not hold up other
    // threads.
    logOmitted(count);
    return count;
}

} // namespace

bool aaSysComShouldLogLoss(const void* header, std::source_location line)
{
    constexpr TAaSysComCpid tireless[] = {0x0601, 0x0603}; // the logging service, the local broker
    const TAaSysComCpid sender = aaSysComCpid(aaMsg::sender(header));
    // For these senders, neither the code line nor the node counts: each has one limit of a minute
    // for all its losses.
    if (std::ranges::count(tireless, sender))
        return shouldLog({nullptr, 0, sender}, 60 * aaSecond);
    return shouldLog({line.file_name(), line.line(), aaSysComNid(aaMsg::receiver(header))});
}

bool aaSysComShouldLogRefusal(std::source_location line)
{
    return shouldLog({line.file_name(), line.line(), 0});
}

// A peer can write any sender into its message, but the daemon queues it.
bool aaSysComShouldLogRefusal(const void* message, std::source_location line)
{
    const u32 process = AaRtos::processOfEu(IPC_sender(message));
    // For messages queued by the daemon, the limit is per code line only, since their contents
    // could otherwise open a new limit with every message.
    if (process == AaRtos::processOfEu(aaSysComCpidOwner(AASYSCOM_CONTROL_CPID)))
        return aaSysComShouldLogRefusal(line);
    static constinit AaRarelyEach limits;
    // The shifted parts overlap, so this is a mixed key and not a unique one. Two subjects with
    // the same key merely share a limit.
    const u64 subject = u64(line.line()) << 48 ^ u64(process) << 32 ^ u64(aaMsg::receiver(message)) << 16 ^
                        aaMsg::id(message);
    const u32 count = limits.count(subject);
    logOmitted(count);
    return count;
}
