// A startup log ends when it has its full size or when a snapshot needs it. Then it is compressed.
#include "AaFileXz.h"
#include "AaPro.h"
#include "AaSysLogFiles.h"
#include "AaTrbl.h"
#include "Files/FileSteps.h"
#include "Postmortem/Postmortem.h"
#include "RuntimeLog.h"
#include "SelfPrint.h"
#include "Service/Notify.h"
#include "SnapshotFiles.h"
#include <array>
#include <mutex>
#include <optional>
#include <unistd.h>
#include <utility>

using namespace aaSysLog;

// One flag per domain, set by the compression EU and polled by the thread that fills the zip;
// hence the atomic access through isReady().
u32 AaSysLogStartupLogReady[AASYSLOG_DOMAIN_COUNT] = {};

namespace {

constexpr char logicalName[] = "startup.zip";

// The order for one compression. The paths are arrays inside the struct, so the whole order can be
// handed to the EU as plain bytes and kept in failures after the caller's strings are gone.
struct Compression {
    char source[240];
    char destination[240];
    u32 domain;
};

std::atomic_ref<u32> isReady(u32 domain)
{
    return std::atomic_ref(AaSysLogStartupLogReady[domain]);
}

// Compressions that failed, for example on a full volume. The next snapshot tries them again.
constinit std::array<std::optional<Compression>, AASYSLOG_DOMAIN_COUNT> failures;
// Guards failures. It may be taken while the service lock is held, as endStartupLog() does, so
// never take the service lock while holding this one.
constinit std::mutex failuresLock;

void keepFailure(const Compression& order)
{
    const std::lock_guard lock(failuresLock);
    failures[order.domain] = order;
}

bool hasFailed(u32 domain)
{
    const std::lock_guard lock(failuresLock);
    return failures[domain].has_value();
}

// Emptying the slot gives the order to one caller only. It also makes hasFailed() false during the
// retry, so that addStartupLog() waits for the new attempt instead of giving up at once.
std::optional<Compression> takeFailure(u32 domain)
{
    const std::lock_guard lock(failuresLock);
    return std::exchange(failures[domain], std::nullopt);
}

// Body of the compression EU. On failure it keeps both the source and the order, which the next
// snapshot needs for its retry.
u32 AaSysLogXzStartup(void* argument)
{
    const auto order = aaLoad<Compression>(argument);
    const auto& [source, destination, domain] = order;
    selfPrint(Inf, "startup log compression (%s -> %s) thread start", source, destination);
    if (const i32 result = AaFileXzCompressExt(source, destination, smallXzBuffer, fastXz)) {
        selfPrint(Wrn, "startup log compression (%s -> %s) failed, reason %d", source, destination, result);
        keepFailure(order);
        return 1; // the source is the only copy
    }
    selfPrint(Inf, "startup log compression finished");
    if (AaFileRemove(source) != EAaFileRet_Ok)
        selfPrint(Dbg, "startup log remove failed");
    moveStartupToRom(destination);
    // This must come last: addStartupLog() looks for the file as soon as it sees the flag, so the
    // file must already be in its final place.
    isReady(domain) = 1;
    return 0;
}

// A domain that still has a device gets its log ended through the notification. Without a device,
// a failed compression is started again. If there is neither, nothing happens here and
// addStartupLog() just waits for the flag. The lock is released on return, before that wait
// begins.
void endStartupLog(u32 domain)
{
    const ServiceLock lock;
    CSyslogService& service = aaSyslogService();
    if (const SAaSysLogDevice* device = service.output.domainDevice(domain))
        aaSyslogDeviceNotify(&service, device->name, domain, 1);
    else if (const auto order = takeFailure(domain))
        CSyslogCompress_CompressFile(order->destination, order->source, domain);
}

// Waits for the compressed log of one domain and adds it to the zip. A log that is already ready
// costs no wait, and a known failure ends the wait early.
bool addStartupLog(Zip& zip, u32 domain)
{
    constexpr u32 seconds = 10, stepUs = 10000;
    const std::string name = std::string("startup_") + AaSysLogGetLogDomainName(domain) + ".log.xz";
    // waited counts only the sleeps: after 1000 sleeps of 10000 us it reaches 10'000'000, and the
    // wait is given up. The limit holds per domain, so several slow domains add up.
    for (u32 waited = 0; !isReady(domain); waited += stepUs, usleep(stepUs))
        if (hasFailed(domain) || waited >= seconds * 1'000'000) {
            selfPrint(Wrn,
                      "AaSysLogPrepareStartupLogFile startupFileName = %s haven't been compressed in given "
                      "timeout = %d[sec]",
                      name.c_str(), seconds);
            return false;
        }
    std::string path = inRam(name.c_str());
    // The copy in ROM is preferred. The RAM path stays in use if there is no ROM path or the file
    // is not there.
    if (const char* rom = getStartupRomPath(); rom && AaFileExists((rom + ('/' + name)).c_str()))
        path = rom + ('/' + name);
    const i32 result = AaFileExists(path.c_str()) ? zip.add(path) : EAaFileRet_NotFound;
    if (result != 0)
        selfPrint(Wrn, "%s: Failed to add startup log file: %s to zip, reason: %d",
                  "AaSysLogStoreStartupLogFile", path.c_str(), result);
    return result == 0;
}

// Handles the domains one after the other: end the log, wait for it, add it. A missing log only
// causes a warning; the result depends on opening and closing the zip. With 2 of 3 logs collected
// and a good close, the snapshot still gets the zip with those 2.
int AaSysLogStoreStartupLogFile(const char* name, const void*)
{
    selfPrint(Dbg, "%s: IN fileName=%s", __func__, name);
    const std::string path = inRam(zipName(name, logicalName).c_str());
    Zip zip(path);
    if (!zip) {
        selfPrint(Err, "%s: Failed to open zip file: %s", __func__, path.c_str());
        return AATRBL_CB_NOT_READY;
    }
    u32 collected = 0, expected = 0;
    for (u32 domain = 0; domain < AASYSLOG_DOMAIN_COUNT; ++domain)
        if (AaSysLogGetLogDomainBuffer(domain) && AaSysLogGetStartupLogSize(domain) != 0) {
            ++expected;
            endStartupLog(domain);
            collected += addStartupLog(zip, domain);
        }
    // With no startup logs at all, 0 equals 0, but this still takes the warning branch.
    if (collected == expected && collected != 0)
        selfPrint(Dbg, "%s: PrepareFullCoverageRuntimeLog succeeded zipFileName=%s", __func__, path.c_str());
    else
        selfPrint(Wrn, "Failed to collect all startup log files. Collected %d files and %d buffers.",
                  collected, expected);
    const i32 result = zip.close();
    if (result != 0) {
        selfPrint(Err, "%s: Failed to close zip file: %s, reason: %d", __func__, path.c_str(), result);
        // A zip that could not be closed is not left behind.
        removeFile(__func__, path);
    }
    return result == 0 ? AATRBL_CB_OK : AATRBL_CB_NOT_READY;
}

int AaSysLogDeleteStartupLogFile(const char* name, const void*)
{
    return deleteCollected(__func__, inRam(name));
}

} // namespace

// Returns as soon as the EU is started; the outcome shows later in the ready flag or in failures.
// If the EU cannot be started, the order is kept as well, so both kinds of failure are retried in
// the same way.
i32 CSyslogCompress_CompressFile(const char* destination, const char* source, u32 domain)
{
    constexpr u32 stackSize = 1024;
    Compression order{.domain = domain};
    aaCopyText(order.source, source);
    aaCopyText(order.destination, destination);
    TAaProEuId eu;
    const u32 result = AaProEuCreateAndStart(&eu, "AaSysLogXzStartup", AaSysLogXzStartup, stackSize,
                                             aaSyslogLowPriority(), &order, sizeof order);
    if (result == EAaProEuRetVal_NoError)
        return 0;
    selfPrint(Err, "startup log compression failed, reason = %d", result);
    keepFailure(order);
    return -1;
}

void AaSysLogTroubleRegisterStartupLog()
{
    static bool isRegistered = false;
    if (isRegistered)
        return;
    const std::string path = inRam(logicalName);
    // The work of ending, waiting and zipping is all in the store step, so that callback can take
    // many seconds.
    const u32 result = AaTrblFileRegister(logicalName, path.c_str(), EAaTrblPriority_High, 1, leaveAsItIs,
                                          AaSysLogStoreStartupLogFile, AaSysLogDeleteStartupLogFile, nullptr);
    // After a failure the flag stays false, and the next call registers again.
    isRegistered = result == EAaTrblRet_Ok;
    if (!isRegistered)
        selfPrint(Wrn, "%s Failed in AaTrblFileRegister ret=%d logicalFileName=%s physicalFileName=%s",
                  __func__, result, logicalName, path.c_str());
}
