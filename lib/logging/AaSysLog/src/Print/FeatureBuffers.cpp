// Feature ring buffers: each keeps the latest prints of one feature in this process, even those that never
// reach the log.
//
// The elements form a list that only grows and is never destroyed; a removed element is used again for the
// next feature. So printing threads walk through the list without a lock. They lock only their feature's
// element, and then check again that it belongs to the feature. Lock order: element, then log domain. While
// an element is locked, call no callback, format no text, look up no name and write no file.
#include "Files/FileSteps.h"
#include "FeatureBuffers.h"
#include "AaConfigRad.h"
#include "AaFile.h"
#include "Node/Config.h"
#include "AaTrbl.h"
#include "CBipBuffer.h"
#include "NewPrint.h"
#include "Pipeline.h"
#include "PrintText.h"
#include "SelfPrint.h"
#include "Storage/StorageLock.h"
#include <algorithm>
#include <mutex>
#include <string>
#include <unistd.h>
#include <vector>

// Counts the registered features, not the elements of the list, which also holds free ones.
constinit std::atomic<u32> aaFeatureBufferCount{0};

namespace {

constexpr u32 minimumSize = 512;

// The mutex guards all fields but featureId, which walkers read without it, and next, which is set
// before the element joins the list and then never changes. Writing featureId takes both
// registration and the mutex.
struct Element {
    std::atomic<u32> featureId{0}; // 0: free
    std::recursive_mutex mutex;    // recursive: a signal handler may print while its thread holds it
    // Prints with a higher severity number than this are not kept.
    u32 severityLevel = 0;
    // If null, an Err print dumps the buffer to the log; if set, this is called instead.
    TAaSysLogErrorCallback onError = nullptr;
    u32 putCount = 0;
    // Empty while the element is free. The buffer's own head lies in these bytes too, so copying
    // the vector copies the complete buffer.
    std::vector<u8> ring;
    std::string snapshotFile; // its logical name, if snapshots collect it
    Element* next = nullptr;
};

constinit std::atomic<Element*> elements{nullptr};
constinit std::mutex registration; // lock this before an element

// Locks a feature's element, if there is one. A signal handler that interrupts its thread here gets none.
class Locked {
public:
    explicit Locked(u32 featureId)
    {
        // Covers only the search and the locking, because it ends with the constructor. Work on
        // the element's ring needs a mark of its own, as in put.
        StorageBusy busy;
        // Id 0 must be refused here, since it would match any free element.
        if (!busy.first() || featureId == 0)
            return;
        for (Element* e = elements; e; e = e->next)
            if (e->featureId == featureId) {
                e->mutex.lock();
                // Between the first comparison and the lock, the element may have been released
                // and even given to another feature. In that case the search goes on with the next
                // one.
                if (e->featureId == featureId) {
                    element_ = e;
                    return;
                }
                e->mutex.unlock();
            }
    }
    ~Locked()
    {
        // Marks the thread during the unlocking too, so that a signal handler which interrupts it
        // there takes no element.
        StorageBusy busy;
        if (element_)
            element_->mutex.unlock();
    }
    Locked(const Locked&) = delete;
    Locked& operator=(const Locked&) = delete;
    explicit operator bool() const { return element_ != nullptr; }
    Element* operator->() const { return element_; }
    Element& operator*() const { return *element_; }

private:
    Element* element_ = nullptr;
};

// The answer can be outdated at once, unless the caller holds registration, without which no
// featureId changes. Id 0 gives false although free elements match it.
bool isRegistered(u32 featureId)
{
    for (Element* e = elements; e; e = e->next)
        if (e->featureId == featureId)
            return featureId != 0;
    return false;
}

const char* featureName(u32 featureId)
{
    return AaConfigRadGetTagString(featureId);
}

// Reserving only finds the oldest print; the commit is what removes it. Returns false if the
// buffer is empty, which ends the loop in put.
bool dropOldest(void* ring)
{
    u32 size;
    u8* oldest = CBipoBuffer_GetReserve(ring, &size);
    if (oldest)
        CBipoBuffer_GetCommit(ring, oldest);
    return oldest != nullptr;
}

// The caller holds the element's lock.
void put(Element& element, NewPrint& print)
{
    StorageBusy busy;
    void* ring = element.ring.data();
    u8* payload = nullptr;
    // Drops as many old prints as the new one needs. Each round removes one, so the loop ends at
    // the latest when the buffer is empty.
    while (!(payload = CBipoBuffer_PutReserve(ring, print.size())))
        if (!dropOldest(ring))
            return; // too large even for an empty buffer
    // Time and number are set only now, under the lock and with the space reserved, so that both
    // follow the order of the prints in the ring.
    print.head.time = aaUtcNow();
    print.head.domainId = aaSyslogProcess.domain;
    // Stays within 1 to 255 and is never 0: the first print gets 2, the 254th gets 255, the 255th
    // gets 1 and the next one 2 again.
    print.head.printNumber = ++element.putCount % 255 + 1;
    print.write(payload);
    // Crossing one of these marks costs one more old print, in addition to those dropped to make
    // space.
    if (u32 crossed = CBipoBuffer_PutCommit(ring, payload);
        crossed == ringCrossedMiddle || crossed == ringCrossedHigh)
        dropOldest(ring);
}

// Moves the buffer into the process's log.
void dumpToLog(Element& element, const char* name, u32 featureThreshold)
{
    // Callers look up name and featureThreshold before they lock the element, because no name may
    // be looked up here.
    constexpr char function[] = "CSyslogStorage_FeatureBuffer_DumpToRuntime";
    CSyslogFilter* filter = aaSyslogProcess.filter;
    CSyslogStorage* target = aaSyslogCurrentStorage();
    // Once a snapshot has been taken or emptied, the prints go to the snapshot domain's storage,
    // if that exists, and not to the current one.
    u32 status = AaSysLogGetSnapshotStatus();
    if (status == snapshotTaken || status == snapshotEmptied)
        if (SAaSysLogBuffer* snapshot = AaSysLogGetLogDomainBuffer(AASYSLOG_DOMAIN_SNAPSHOT))
            target = &snapshot->storage;
    // Returns before anything is read, so the buffer keeps its prints.
    if (!target || !filter || filter->inputLevel == EAaSysLogSeverityLevel_Off)
        return;

    // Declared before the lock, so that the mark lasts until the storage is unlocked again.
    StorageBusy busy;
    StorageLock lock(*target);
    void* ring = element.ring.data();
    u32 held = CBipBuffer_HowMuchData(&RingHead::of(ring).bytes);
    if (held == 0) {
        target->logInternalUnsafe(Dbg, "QOX/AaSysLog %s: Feature buffer for feature %s(0x%x) is empty",
                                  function, name ? name : "(null)", u32(element.featureId));
        return;
    }
    constexpr char unknown[] = "QOX/AaSysLog, %s dumping feature buffer for unknown feature";
    constexpr char known[] = "QOX/AaSysLog, %s dumping feature buffer for feature: %s!";
    auto tell = [&](const char* what) {
        // name may be null, and then the text without a name is used.
        name ? target->logInternalUnsafe(Inf, known, what, name)
             : target->logInternalUnsafe(Inf, unknown, what);
    };
    tell("Starting");
    // Estimates the free space: a capacity of 100000 that is 70 percent full leaves 30000, so
    // 40000 held bytes bring the warning. The dump goes on regardless. The 64-bit product avoids
    // an overflow, which 32 bits would reach at a capacity of about 43 million.
    if (u64(target->capacity()) * (100 - target->fullnessPercent()) / 100 < held)
        target->logInternalUnsafe(
            Wrn, "%s: some logs will NOT be added to the runtime buffer (too many logs from featured buffer)",
            function);
    u32 size;
    while (u8* object = CBipoBuffer_GetReserve(ring, &size)) {
        // Only prints at or above the threshold number are copied, and only if the filter allows
        // them. A feature value of 0x30000 gives threshold 3, so severities 0 to 2 are left out.
        SyslogObjectView print;
        if (print.parse(object, size) && print.head.severity >= featureThreshold &&
            filter->isAllowedOutput(print.head.severity, print.head.threadId, 0))
            target->putCopy(object, size);
        // Removes the print whether it was copied or not, so the buffer is empty afterwards. It
        // must follow putCopy, which still reads the object in the ring.
        CBipoBuffer_GetCommit(ring, object);
    }
    tell("Ended");
}

// Frees an element. Returns the logical name of its file in snapshots, if it had one.
std::string release(Element& element)
{
    // The caller holds registration and the element's lock. A thread that waits for this lock
    // compares the id again and then leaves the element alone.
    element.featureId = 0;
    // Swapping with an empty vector gives the memory back, whereas clear() would keep it for as
    // long as the element exists, which is forever.
    std::vector<u8>().swap(element.ring);
    --aaFeatureBufferCount;
    // Also empties the field, so that the next feature in this element does not inherit the name.
    return std::exchange(element.snapshotFile, {});
}

// Registered as onError where an Err print shall not dump the buffer, because a null callback
// would mean that it does.
void doNothing() {}

u32 featureOf(const void* userData)
{
    // The pointer is the feature id itself and refers to no memory, so nobody has to keep or free
    // anything for it.
    return u32(reinterpret_cast<uintptr_t>(userData));
}

// The process id distinguishes the instances of an application, which have the same logical names.
std::string snapshotPath(const std::string& logicalName)
{
    // Process 1234 and "a.log" give "/ram/1234_a.log". Registration, storing and deleting all
    // build the path here from the same logical name, so they agree even where the limit of 79
    // characters cuts off its end.
    return ("/ram/" + std::to_string(getpid()) + "_" + logicalName).substr(0, 79);
}

int storeForSnapshot(const char* logicalName, const void* userData)
{
    u32 result = AaSysLogDumpRingBufferToFile(featureOf(userData), snapshotPath(logicalName).c_str());
    if (result == 0)
        return 0;
    AaSysLogPrintE(Err, aaRadKey("AaConfig"), "%s: OUT FAILED in AaSysLogDumpRingBufferToFile dumpRet=%u",
                   __func__, result);
    return 1;
}

int deleteAfterSnapshot(const char* logicalName, const void*)
{
    std::string file = snapshotPath(logicalName);
    EAaFileRet result = AaFileRemove(file.c_str());
    if (result != EAaFileRet_Ok)
        AaSysLogPrintE(Err, aaRadKey("AaConfig"), "%s: FAILED in AaFileRemove file=%s ret=%u", __func__,
                       file.c_str(), result);
    return result;
}

// Returns 0 written, -2 not opened, -3 not closed.
i32 writeLines(std::vector<u8>& ring, const char* fileName)
{
    constexpr char function[] = "CSyslogStorage_FeatureBuffer_DumpToFile";
    SAaFileStream* file = AaFileOpen(fileName, "w");
    if (!file) {
        selfPrint(Wrn, "%s(): Failed in AaFileOpen filename=%s", function, fileName);
        return -2;
    }
    const CSyslogPrint formatter = aaSyslogFormatter();
    // As long as the longest line that the formatter can produce, so one allocation serves all
    // prints.
    std::vector<char> line(formatter.getMaxLength());
    u32 size, sinceRest = 0;
    // Walks through the prints without committing, so none is removed from the ring.
    for (u8* object = CBipoBuffer_GetFirst(ring.data(), &size); object;
         object = CBipoBuffer_GetNext(ring.data(), &size)) {
        SyslogObjectView print;
        if (!print.parse(object, size))
            continue;
        // The last character that the formatter counts does not go into the file.
        u32 length = formatter.formatThePrint(line.data(), print) - 1;
        if (AaFileWrite(line.data(), length, 1, file) == 0) {
            selfPrint(Wrn, "%s(): Failed in AaFileWrite printSize=%u", function, length);
            break;
        }
        // With lines of 100 bytes, the sum reaches 65600 after 656 lines; the thread then sleeps
        // for a millisecond and counts from 0 again.
        if ((sinceRest += length) >= 65536) { // lets others use the disk, too
            usleep(1000);
            sinceRest = 0;
        }
    }
    if (AaFileClose(file) == 0)
        return 0;
    selfPrint(Wrn, "%s(): Failed to close the file", function);
    return -3;
}

} // namespace

void AaSysLogAddPrintToFeatureRingBuffer(u32 severity, u32 featureId, const char* format, va_list arguments)
{
    // Checked without a lock, so that prints of features without a buffer cost no lookup and no
    // formatting.
    if (!isRegistered(featureId))
        return;
    // Name, threshold and text are all prepared before the first lock, as the lock rules at the
    // top demand.
    const char* name = featureName(featureId);
    u32 threshold = AaConfigRadGetValue(featureId) >> 16;
    char buffer[512];
    PrintText text(buffer, sizeof buffer);
    text.feature(featureId).format(format, arguments);
    NewPrint print(severity, text.length(), buffer, 0, featureId);

    // Comes before the print itself is put, so a dump contains what led up to the error, and the
    // Err print then goes into the emptied buffer.
    if (severity == Err) {
        TAaSysLogErrorCallback onError = nullptr;
        // Copies the callback while the element is locked and dumps only if there is none. The
        // lock ends with this statement.
        if (Locked element(featureId); element && !(onError = element->onError))
            dumpToLog(*element, name, threshold);
        if (onError) // without a lock, because it may register, dump or remove any buffer
            onError();
    }
    // Looks for the element again, because the callback may have removed it.
    if (Locked element(featureId); element && severity <= element->severityLevel)
        put(*element, print);
}

// Returns 0 if registered, 1 if the feature already has a buffer and 2 for any other failure.
u32 AaSysLogRegisterRingBuffer(u32 featureId, u32 bufferSize, u32 severityLevel,
                               TAaSysLogErrorCallback onError)
{
    constexpr char name[] = "AaSysLogRegisterRingBuffer";
    selfPrint(Dbg, "%s(): IN: featureId=%u bufferSize=%u severityLevel=%u", name, featureId, bufferSize,
              severityLevel);
    // The parameter only applies once its domain exists; buffers for the start are registered before that.
    if (AaConfigRadGetValue(radFeatureBuffer) == 0 && featureName(radFeatureBuffer)) {
        selfPrint(
            Wrn,
            "%s(): failed EXIT: ERadQox_AaSysLogFeatureLogRingBuffer tag is disabled. Feature buffer is not "
            "registered!",
            name);
        return 2;
    }
    if (bufferSize < minimumSize || featureId == 0) {
        const char* feature = featureName(featureId);
        selfPrint(Err, "%s(): failed EXIT: Buffer size %d for %s (0x%x) is less than %d.", name, bufferSize,
                  feature ? feature : "(null)", featureId, minimumSize);
        return 2;
    }
    // The ring is completed before registration is locked, so a failure up to here leaves the list
    // untouched.
    std::vector<u8> ring;
    try {
        ring.resize(bufferSize);
    } catch (const std::bad_alloc&) {
        selfPrint(Err, "%s() Failed in AaMemAlloc size=%zu", name, size_t(bufferSize));
        return 2;
    }
    if (CBipoBuffer_Construct(ring.data(), u32(ring.size()), 0, 0, 10, 80, 95) != 0) {
        selfPrint(Wrn, "%s() failed EXIT CBipoBuffer_Construct failed", name);
        return 2;
    }
    // Held from the check until the element is filled and linked; otherwise two threads could
    // register the same feature twice or take the same free element.
    std::unique_lock lock(registration);
    if (isRegistered(featureId)) {
        lock.unlock();
        selfPrint(Wrn, "%s(): failed EXIT: featureId=%u bufferSize=%u severityLevel=%u", name, featureId,
                  bufferSize, severityLevel);
        return 1;
    }
    // Takes a released element first, so the list grows only when all its elements are in use.
    Element* free = elements;
    while (free && free->featureId != 0)
        free = free->next;
    Element* element = free ? free : new Element;
    {
        StorageBusy busy;
        // Needed for a reused element, because a thread that looked for its former feature may
        // still hold it.
        std::lock_guard own(element->mutex);
        element->severityLevel = severityLevel;
        element->onError = onError;
        element->putCount = 0;
        element->ring = std::move(ring);
        element->snapshotFile.clear();
        element->featureId = featureId; // last: from now on, prints find it
    }
    if (!free) {
        // Must come before the new head is stored, because from then on other threads walk over
        // this element without a lock.
        element->next = elements;
        elements = element;
    }
    ++aaFeatureBufferCount;
    lock.unlock();
    selfPrint(Dbg, "%s() succeeded EXIT featureId=%u bufferSize=%u severityLevel=%u", name, featureId,
              bufferSize, severityLevel);
    return 0;
}

u32 AaSysLogRegisterRingBufferAndAddToSnapshot(u32 featureId, u32 bufferSize, u32 severityLevel,
                                               u32 registerIfFeatureFlagSet, u32 dumpFeatureBufferOnErr,
                                               const char* fileName)
{
    constexpr char name[] = "AaSysLogRegisterRingBufferAndAddToSnapshot";
    selfPrint(Dbg,
              "%s(): IN featureId=%u, bufferSize=%u, severityLevel=%u, registerIfFeatureFlagSet=%u, "
              "dumpFeatureBufferOnErr=%u",
              name, featureId, bufferSize, severityLevel, registerIfFeatureFlagSet, dumpFeatureBufferOnErr);
    // With registerIfFeatureFlagSet 0, a feature whose value is not 0 gets no buffer, and the
    // caller gets 3. Any other value of the parameter registers the buffer in both cases.
    if (u32 value = AaConfigRadGetValue(featureId); registerIfFeatureFlagSet == 0 && value != 0) {
        selfPrint(Inf,
                  "%s(): Feature buffer registration not needed: featureId=%u, registerIfFeatureFlagSet=%u "
                  "featureIdRadValue=%u",
                  name, featureId, registerIfFeatureFlagSet, value);
        return 3;
    }
    // A nonzero dumpFeatureBufferOnErr passes null, which makes an Err print dump the buffer; 0
    // passes doNothing, which prevents that.
    if (u32 result = AaSysLogRegisterRingBuffer(featureId, bufferSize, severityLevel,
                                                dumpFeatureBufferOnErr ? nullptr : doNothing)) {
        selfPrint(Err,
                  "%s(): OUT FAILED retStatus=%d, featureId=%u, bufferSize=%u, severityLevel=%u, "
                  "registerIfFeatureFlagSet=%u, dumpFeatureBufferOnErr=%u",
                  name, result, featureId, bufferSize, severityLevel, registerIfFeatureFlagSet,
                  dumpFeatureBufferOnErr);
        return result;
    }
    const char* feature = featureName(featureId);
    // A given fileName is used as it is. The default consists of application, severity and
    // feature, with the decimal id if the feature has no name.
    std::string logicalName = fileName ? fileName
                                       : std::string("runtime_") + aaPrinterEeName() + "_" +
                                             getSeverityString(severityLevel) + "_" +
                                             (feature ? feature : std::to_string(featureId)) + ".log";
    // Cut before the path is built, so that the callbacks, which get this shorter name, arrive at
    // the same path.
    logicalName.resize(std::min<size_t>(logicalName.size(), 79));
    std::string file = snapshotPath(logicalName);
    EAaTrblRet result = AaTrblFileRegister(logicalName.c_str(), file.c_str(), EAaTrblPriority_Normal, 0,
                                           aaSysLog::leaveAsItIs, storeForSnapshot, deleteAfterSnapshot,
                                           reinterpret_cast<const void*>(uintptr_t(featureId)));
    if (result != EAaTrblRet_Ok) {
        // Takes the buffer back, so that a failure leaves none behind. snapshotFile is still empty
        // here, so AaTrbl is not asked to unregister anything.
        AaSysLogUnRegisterRingBuffer(featureId);
        selfPrint(Err,
                  "%s(): OUT FAILED in AaTrblFileRegister logicalFileName=%s, trblResult=%d, featureId=%u "
                  "fileNameInSnapshot=%s",
                  name, logicalName.c_str(), result, featureId, file.c_str());
        return 2;
    }
    // Noted only after AaTrbl has accepted the file, because a name here makes the later removal
    // unregister it.
    if (Locked element(featureId); element)
        element->snapshotFile = logicalName;
    selfPrint(
        Inf,
        "%s(): feature buffer registered featureId=%u bufferSize=%u severityLevel=%s fileNameInSnapshot=%s",
        name, featureId, bufferSize, getSeverityString(severityLevel), logicalName.c_str());
    return 0;
}

void AaSysLogUnRegisterRingBuffer(u32 featureId)
{
    std::string snapshotFile;
    {
        // Taken before the element, in the same order as everywhere else, since the opposite order
        // could deadlock.
        std::lock_guard lock(registration);
        Locked element(featureId);
        if (!element) {
            selfPrint(Wrn, "%s() OUT FAILED buffer is not registered featureId=%u",
                      "AaSysLogUnRegisterRingBuffer", featureId);
            return;
        }
        snapshotFile = release(*element);
    }
    // No name means that snapshots do not collect this buffer. Both locks are released by now,
    // which matters because AaTrbl's callback storeForSnapshot locks an element itself.
    if (snapshotFile.empty())
        return;
    if (EAaTrblRet result = AaTrblFileUnregister(snapshotFile.c_str()); result != EAaTrblRet_Ok)
        selfPrint(Dbg, "%s() FAILED in AaTrblFileUnregister ret=%u featureId=%u fileName=%s",
                  "removeRegisteredAaTrblFile", result, featureId, snapshotFile.c_str());
}

bool aaFeatureBufferReplaceByLog(u32 featureId, void (*switchOver)())
{
    const char* name = featureName(featureId);
    const u32 threshold = AaConfigRadGetValue(featureId) >> 16;
    // Both locks are held until the end, so no print enters the buffer between the dump and the
    // release. switchOver therefore must not register or remove a buffer: registration is not
    // recursive, and the thread would block itself.
    std::lock_guard lock(registration);
    Locked element(featureId);
    // Without a buffer, switchOver is not called.
    if (!element)
        return false;
    // The dump has to precede switchOver, so that the buffered prints stand in the log before the
    // later ones.
    dumpToLog(*element, name, threshold);
    switchOver();
    release(*element);
    return true;
}

u32 AaSysLogDumpRingBufferToFile(u32 featureId, const char* fileName)
{
    constexpr char name[] = "AaSysLogDumpRingBufferToFile";
    selfPrint(Dbg, "%s() IN featureId=%u fileName=%s", name, featureId, fileName);
    std::vector<u8> ring; // a copy, because the feature goes on printing while the file is written
    if (Locked element(featureId); element) {
        StorageBusy busy;
        ring = element->ring;
    }
    // Means that there is no element, because a registered ring has at least minimumSize bytes
    // even before its first print.
    if (ring.empty()) {
        selfPrint(Wrn, "%s() OUT FAILED buffer is not registered featureId=%u fileName=%s", name, featureId,
                  fileName);
        return 1;
    }
    if (i32 result = writeLines(ring, fileName)) {
        selfPrint(
            Wrn, "%s() OUT FAILED in CSyslogStorage_FeatureBuffer_DumpToFile ret=%d featureId=%u fileName=%s",
            name, result, featureId, fileName);
        return 2;
    }
    selfPrint(Dbg, "%s() succeeded EXIT featureId=%u fileName=%s", name, featureId, fileName);
    return 0;
}

// Unlike the dump to a file, this empties the buffer. The result 0 only says that the feature has
// one, even if dumpToLog found no log to write to.
u32 AaSysLogDumpRingBufferToLog(u32 featureId)
{
    const char* name = featureName(featureId);
    u32 threshold = AaConfigRadGetValue(featureId) >> 16;
    if (Locked element(featureId); element) {
        dumpToLog(*element, name, threshold);
        return 0;
    }
    // The element's scope has ended, so this print is made without its lock.
    AaSysLogPrintInternal(Wrn, ownFeature, "%s() Failed buffer is not registered featureId=%u",
                          "AaSysLogDumpRingBufferToLog", featureId);
    return 1;
}
