// A domain is locked only while its memory is copied. Lines are made and compressed from the copy, so that
// processes can print meanwhile.
#include "RuntimeLog.h"
#include "AaNativePath.h"
#include "AaPro.h"
#include "AaTagValues.h"
#include "DomainText.h"
#include "History/History.h"
#include "History/OldHistory.h"
#include "SelfPrint.h"
#include "Storage/StorageLock.h"
#include "System/SystemLog.h"
#include <filesystem>
#include <unistd.h>

using namespace aaSysLog;

namespace {

constexpr char snapshotCollectionEndName[] = "/ram/runtime_SnapshotCollectionEnd.log.xz";
// Held from startProcedure to finishProcedure, so that one collection runs at a time, whether it
// was requested by message or by a direct call.
std::atomic<bool> isProcedureOngoing{false};

bool startProcedure()
{
    // The exchange tests and sets in one step, so two threads that start together cannot both go
    // on.
    if (isProcedureOngoing.exchange(true))
        return false;
    selfPrint(Inf, "%s: Procedure started", __func__);
    return true;
}

void finishProcedure()
{
    // Printed before the flag is cleared; otherwise the next procedure's "started" could come
    // before this line.
    selfPrint(Inf, "%s: Procedure finished", __func__);
    isProcedureOngoing = false;
}

// Wakes the consumer once, then polls every 10 ms: 60 seconds are 6000 steps. The status is read
// again at the end, so a change during the last sleep still counts.
bool waitForSnapshotStatus(u32 status, u32 seconds)
{
    constexpr u32 stepUs = 10000, stepsInASecond = 100;
    aaSyslogWakeConsumer();
    for (u32 step = 0; step < seconds * stepsInASecond && AaSysLogGetSnapshotStatus() != status; ++step)
        usleep(stepUs);
    return AaSysLogGetSnapshotStatus() == status;
}

// A domain's formatter, history and storage as they were at one moment. Formatting and compressing
// work on this copy and need no lock.
struct DomainCopy {
    CSyslogPrint formatter;
    std::vector<u8> runtimeFile;
    std::string history;

    // The memory for the runtime file's image is allocated here, before a lock is taken.
    DomainCopy(u32 domain, SAaSysLogBuffer& buffer) : runtimeFile(AaSysLogGetRuntimeBinSize(domain))
    {
        const AaCancelGuard cancel;
        // Held over both copies. Otherwise a print that is moved after the history was copied and
        // before the storage is copied could be missing from both.
        const ServiceLock consumerWaits; // the consumer moves prints from the storage to the history
        formatter = *aaSyslogService().print;
        history = aaSyslogHistoryBytes(domain);
        const StorageBusy busy;
        // Taken last, after the history is copied, so that printing threads wait for little more
        // than the memcpy.
        const StorageLock printersWait(buffer.storage);
        memcpy(runtimeFile.data(), static_cast<void*>(&buffer), runtimeFile.size());
    }
    // The image begins with the domain's SAaSysLogBuffer. It must not be empty, which
    // collectDomainRuntimeLog checks first.
    CSyslogStorage& storage() { return reinterpret_cast<SAaSysLogBuffer*>(runtimeFile.data())->storage; }
};

// The try block spans the whole function, so running out of memory anywhere in it, also while the
// domain is copied, becomes an ordinary failure. The locks and the file are released before the
// handler runs.
bool collectDomainRuntimeLog(u32 domain, SAaSysLogBuffer& buffer, const std::string& path, u32 size)
try {
    const TextFile::Type type = TextFile::typeOf(path);
    // Opened before the domain is copied, so a bad path costs no lock and no large allocation.
    TextFile file(path, type);
    if (!file) {
        selfPrint(Err, "%s: Can not open file %s with filetype=%i", "openFile", path.c_str(), type);
        selfPrint(Err, "%s Error during runtime log collection", __func__);
        return false;
    }
    selfPrint(Dbg, "%s: File %s opened. filetype=%i", "openFile", path.c_str(), type);
    selfPrint(Inf, "Runtime log collection parameters: file: %s, size = %u, compression: %d", path.c_str(),
              size, type);
    DomainCopy copy(domain, buffer);
    if (copy.runtimeFile.empty()) // the node is stopping
        return false;
    logCompression::CompressedDomainReader history(std::move(copy.history));
    // A requested size of 0 means everything, but a limit of 0 would let no line through, hence
    // allLines.
    const DomainTextSummary written =
        writeDomainText(file, copy.formatter, copy.storage(), history, size ? size : allLines);
    selfPrint(Inf, "%s Created runtime log with %d prints from runtime and %d from compressed runtime",
              __func__, written.storage.prints, written.history.prints);
    // The log counts as collected only if the close succeeds, even when all lines were written.
    if (file.close()) {
        selfPrint(Inf, "%s: File %s closed. filetype=%i, %u bytes wrote", "closeFile", path.c_str(), type,
                  file.bytesWritten());
        selfPrint(Dbg, "%s Finished runtime log collection", __func__);
        return true;
    }
    selfPrint(Err, "%s: Can not close file %s. filetype=%i, %u bytes wrote", "closeFile", path.c_str(), type,
              file.bytesWritten());
    selfPrint(Err, "%s Error during runtime log collection", __func__);
    return false;
} catch (const std::bad_alloc&) { // the copy of a log is large
    selfPrint(Err, "%s Error during runtime log collection", __func__);
    return false;
}

std::string defaultFileOf(u32 domain)
{
    return std::string("/ram/runtime_") + AaSysLogGetLogDomainName(domain) + ".log.xz";
}

// Adds a domain's log to the zip. False if that fails; true if the node does not have the domain.
bool handleDomainLog(Zip& zip, u32 domain, const std::string& path, u32 size)
{
    SAaSysLogBuffer* buffer = AaSysLogGetLogDomainBuffer(domain);
    if (!buffer)
        return true;
    bool isAdded = collectDomainRuntimeLog(domain, *buffer, path, size);
    // A log that could not be collected is not added, and the result 0 then keeps this warning
    // silent.
    if (const i32 result = isAdded ? zip.add(path) : 0) {
        selfPrint(Wrn, "%s: Failed to add runtime log file: %s to zip, reason: %d", __func__, path.c_str(),
                  result);
        isAdded = false;
    }
    // The single log file is temporary and goes whether or not it was added. It may not exist, for
    // instance when the node lacks the folder or the open failed.
    if (const i32 result = AaFileExists(path.c_str()) ? AaFileRemove(path.c_str()) : 0)
        selfPrint(Wrn, "%s: Failed to remove runtime log file: %s, reason: %d", __func__, path.c_str(),
                  result);
    return isAdded;
}

// Collects the normal domains, leaves the snapshot, and then adds the snapshot's logs and the
// system logs. A domain that fails is counted and skipped: with 3 failures the result is still Ok
// if the zip closes well.
EAaSysLogConfigureRetVal prepareAllDomains(const char* fileName, u32 size)
{
    constexpr char name[] = "PrepareRuntimeLog";
    selfPrint(Dbg, "%s: IN fileName=%s fileSize=%u", name, fileName, size);
    const std::string path = zipName(fileName, "runtime.zip");
    Zip zip(path);
    u32 failed = 0;
    for (u32 domain = 0; zip && domain < AASYSLOG_DOMAIN_COUNT; ++domain)
        if (domain != AASYSLOG_DOMAIN_SNAPSHOT)
            failed += !handleDomainLog(zip, domain, defaultFileOf(domain), size);
        else
            selfPrint(Dbg, "%s: Skipping SnapshotFreeze domain", name);
    // The normal domains have been copied by now. This stands before the check of the zip, so that
    // the snapshot is also ended when the zip could not be opened.
    CSyslogRuntimeLog_GetBackToNormalBuffer();
    if (!zip) {
        selfPrint(Err, "%s: Failed to open zip file: %s", name, path.c_str());
        return EAaSysLogConfigureRetVal_Failed;
    }
    // After a timeout above, the status is not snapshotNone, and the collection file is left
    // alone. It is removed only once it is in the zip.
    if (aaSyslogHasSnapshotDomain() && AaSysLogGetSnapshotStatus() == snapshotNone &&
        addToContainer("addSnapshotCollectionLogToContainer", zip.get(), snapshotCollectionName))
        removeFile(name, snapshotCollectionName);
    systemPrinting::runtimeHandle(zip.get());
    // The snapshot domain comes last, after the return to the normal buffer. Its failure is not
    // counted in failed.
    if (!handleDomainLog(zip, AASYSLOG_DOMAIN_SNAPSHOT, snapshotCollectionEndName, size))
        selfPrint(Inf, "%s: SnapshotFreeze domain NOT collected", name);
    if (failed)
        selfPrint(Wrn, "%s: Failed to collect runtime from %d domains.", name, failed);
    else
        selfPrint(Inf, "%s: PrepareFullCoverageRuntimeLog succeeded zipFileName=%s", name, path.c_str());
    // The close alone decides the result from here on. A zip that did not close well is removed
    // rather than left incomplete.
    const i32 result = zip.close();
    if (result != 0) {
        selfPrint(Wrn, "%s: Failed to close zip file: %s, reason: %d", name, path.c_str(), result);
        removeFile(name, path);
    }
    return result == 0 ? EAaSysLogConfigureRetVal_Ok : EAaSysLogConfigureRetVal_Failed;
}

EAaSysLogConfigureRetVal prepareOneDomain(const char* fileName, u32 size, u32 domain)
{
    selfPrint(Dbg, "PrepareRuntimeLog fileName=%s fileSize=%u domain=%d", fileName, size, domain);
    // The snapshot domain is read after the snapshot has ended, as in prepareAllDomains. Other
    // domains are read first, and the call further down ends the snapshot; it returns at once if
    // the status is snapshotNone already.
    if (domain == AASYSLOG_DOMAIN_SNAPSHOT)
        CSyslogRuntimeLog_GetBackToNormalBuffer();
    SAaSysLogBuffer* buffer = AaSysLogGetLogDomainBuffer(domain);
    const bool isCollected =
        buffer &&
        collectDomainRuntimeLog(domain, *buffer, fileName[0] ? fileName : defaultFileOf(domain), size);
    CSyslogRuntimeLog_GetBackToNormalBuffer();
    return !buffer       ? EAaSysLogConfigureRetVal_InvalidRequest
           : isCollected ? EAaSysLogConfigureRetVal_Ok
                         : EAaSysLogConfigureRetVal_Failed;
}

// Values of logDomainCoverage. checkParams refuses others, so the code after it may treat whatever
// is not allDomains as oneDomain.
enum Coverage : u32 { oneDomain = 0, allDomains = 1 };

// Handed to the worker thread as an address and a size, so it must stay plain data without
// pointers to memory of its own.
struct Order {
    AaSysLogRuntimeLogReq request;
    u32 requester, service;
};

// Used by the service and by the worker thread; the answer bears the service's address in both
// cases.
void sendResponse(const Order& order, u32 status)
{
    selfPrint(Dbg, "%s: Sending AASYSLOG_RUNTIME_LOG_RESP_MSG (0x%x) with status = %d from 0x%x to 0x%x",
              __func__, AASYSLOG_RUNTIME_LOG_RESP_MSG, status, order.service, order.requester);
    AaMessage::with(AASYSLOG_RUNTIME_LOG_RESP_MSG, status, order.requester).send(order.service);
}

// True for a file that holds a log of this run. Opening it for writing would truncate it, while all processes
// have it mapped.
bool isRuntimeFile(const std::string& path)
{
    std::error_code error;
    // Resolves links and ".." so that a detour to a runtime file is recognized too. The file
    // itself need not exist yet.
    const std::filesystem::path native = std::filesystem::weakly_canonical(aaNativePath(path), error);
    const std::string name = native.filename();
    return name.starts_with("runtime_") && (name.ends_with(".bin") || logCompression::isHistoryFile(name)) &&
           equivalent(native.parent_path(), aaNativePath(aaSyslogShared()->logFolder), error);
}

// Needs a terminated fileName, which the caller ensures. An empty path passes, because a default
// name is used then. logSwDomain is checked just for a single domain, since it has no meaning for
// all of them.
bool checkParams(const AaSysLogRuntimeLogReq& request)
{
    const std::string path =
        request.logDomainCoverage == allDomains ? zipName(request.fileName, "") : request.fileName;
    if (request.logDomainCoverage != oneDomain && request.logDomainCoverage != allDomains)
        selfPrint(Err, "Runtime log request failed, invalid logDomainCoverage = %u",
                  request.logDomainCoverage);
    else if (request.logDomainCoverage == oneDomain && request.logSwDomain >= AASYSLOG_DOMAIN_COUNT)
        selfPrint(Err, "Runtime log request failed, invalid logSwDomain = %u", request.logSwDomain);
    else if (!path.empty() && isRuntimeFile(path))
        selfPrint(Err, "Runtime log request failed, %s is in use", path.c_str());
    else
        return true;
    return false;
}

// The worker thread of one request. It took over the running procedure from
// handleRuntimeLogReqMsg, so it must both finish it and send the answer.
u32 AaSysLogRtReq(void* argument)
{
    const auto order = aaLoad<Order>(argument);
    const AaSysLogRuntimeLogReq& request = order.request;
    // If this times out, the collection goes on with the domains as they are.
    CSyslogRuntimeLog_SwitchToSnapshotBuffer();
    const u32 status = request.logDomainCoverage == allDomains
                           ? prepareAllDomains(request.fileName, request.fileSize)
                           : prepareOneDomain(request.fileName, request.fileSize, request.logSwDomain);
    // Finished before the answer goes out, so a requester that reacts with a new request at once
    // is not told that this one is ongoing.
    finishProcedure();
    sendResponse(order, status);
    return 0;
}

} // namespace

u32 aaSyslogLowPriority()
{
    // A missing tag and the value 0 both lead to the calling thread's own priority.
    const u32 configured = aaTagU32(SYSLOG_TAG("prioritylow")).value_or(0);
    return configured ? configured : AaProEuGetPri(AaProEuCurrent());
}

// Checks the request and leaves the work to a thread of its own, because waiting for the snapshot
// alone can take over a minute. Each path sends one answer: here on refusal or failure, otherwise
// from the worker.
void handleRuntimeLogReqMsg(CSyslogService& service, AaMessage& message)
{
    constexpr u32 stackSize = 1024;
    Order order{message.as<AaSysLogRuntimeLogReq>(), message.sender(), service.ownAddress};
    AaSysLogRuntimeLogReq& request = order.request;
    request.fileName[sizeof request.fileName - 1] = '\0';
    // Comes before the checks, so during a collection even an invalid request is answered with
    // Ongoing. From here on, each failing path must call finishProcedure, or later requests would
    // be rejected.
    if (!startProcedure()) {
        selfPrint(Wrn, "Runtime log request procedure ongoing, rejecting with status %d",
                  EAaSysLogConfigureRetVal_Ongoing);
        return sendResponse(order, EAaSysLogConfigureRetVal_Ongoing);
    }
    if (message.size() != sizeof request || !checkParams(request)) {
        finishProcedure();
        return sendResponse(order, EAaSysLogConfigureRetVal_InvalidRequest);
    }
    selfPrint(Inf,
              "%s: Runtime log parameters: rec: 0x%x, snd: 0x%x, size: %u, name: %s, cov: %d, domain: %d",
              __func__, order.requester, order.service, request.fileSize, request.fileName,
              request.logDomainCoverage, request.logSwDomain);
    TAaProEuId eu;
    // A result other than 0 means that no worker runs, so finishing and answering fall back to
    // this function.
    if (u32 result = AaProEuCreateAndStart(&eu, "AaSysLogRtReq", AaSysLogRtReq, stackSize,
                                           aaSyslogLowPriority(), &order, sizeof order)) {
        selfPrint(Err, "Runtime log request failed, reason = %d", result);
        finishProcedure();
        sendResponse(order, EAaSysLogConfigureRetVal_Failed);
    }
}

// Collects in the caller's thread and does not switch to the snapshot buffer itself, though
// prepareAllDomains ends a snapshot that is under way.
EAaSysLogConfigureRetVal CSyslogRuntimeLog_PrepareFullCoverageRuntimeLog(const char* zipName, u32 size)
{
    constexpr u32 patience = 30;
    // Tries once a second: after 30 sleeps, the 31st failed try gives up with Ongoing.
    // finishProcedure must not be called then, as the flag belongs to the other procedure.
    for (u32 seconds = 1; !startProcedure(); ++seconds) {
        if (seconds > patience) {
            selfPrint(Err, "%s: OUT FAILED, procedure is ongoing timeout=%u", __func__, patience);
            return EAaSysLogConfigureRetVal_Ongoing;
        }
        sleep(1);
        selfPrint(Inf, "%s: waiting for runtime generation procedure to finish for %u/%u seconds", __func__,
                  seconds, patience);
    }
    const EAaSysLogConfigureRetVal result = prepareAllDomains(zipName, size);
    finishProcedure();
    return result;
}

// A snapshot and a request may overlap, so each continues from the status that the other has set.
void CSyslogRuntimeLog_SwitchToSnapshotBuffer()
{
    // The status runs from none through taken, emptied, produced and over back to none. The code
    // here sets taken, produced and none, and waits for emptied and over.
    constexpr u32 patience = 60;
    if (!aaSyslogHasSnapshotDomain())
        return selfPrint(Inf, "%s: Snapshot backup buffer not active", __func__);
    // A snapshot left in this state, for instance by a timeout, is brought to its end before a new
    // one begins.
    if (AaSysLogGetSnapshotStatus() == snapshotProduced)
        CSyslogRuntimeLog_GetBackToNormalBuffer();
    // In the states taken and emptied, another caller's snapshot is under way and is shared. If it
    // is emptied already, the wait below ends at its first look.
    if (const u32 status = AaSysLogGetSnapshotStatus(); status == snapshotNone || status == snapshotOver)
        AaSysLogSetSnapshotStatus(snapshotTaken);
    if (waitForSnapshotStatus(snapshotEmptied, patience))
        selfPrint(Inf, "%s: Normal domains emptied, starting runtime generation", __func__);
    else
        selfPrint(Err, "%s: Timeout while waiting for normal domains to be emptied", __func__);
}

void CSyslogRuntimeLog_GetBackToNormalBuffer()
{
    constexpr u32 patience = 10;
    const u32 status = AaSysLogGetSnapshotStatus();
    if (status == snapshotNone)
        return;
    // If the status is over already, setting produced would undo that step, and the wait could run
    // out.
    if (status != snapshotOver)
        AaSysLogSetSnapshotStatus(snapshotProduced);
    // On a timeout the status stays as it is, and the next call tries again.
    if (waitForSnapshotStatus(snapshotOver, patience))
        AaSysLogSetSnapshotStatus(snapshotNone);
}
