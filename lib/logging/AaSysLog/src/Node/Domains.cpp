// The log domains of the node. domainRegistrationMutex serialises their registration in all processes. A
// domain exists for all processes once its runtimeLogSize is not 0.
#include "AaAssert.h"
#include "AaConfigRad.h"
#include "AaNativePath.h"
#include "AaStartupMode.h"
#include "AaMessage.h"
#include "AaSysLogMsg.h"
#include "AaTagValues.h"
#include "Print/Printer.h"
#include "ProcessState.h"
#include "SelfPrint.h"
#include "History/History.h"
#include "History/OldHistory.h"
#include "Storage/RuntimeFile.h"
#include <algorithm>
#include <cstring>
#include <sys/mman.h>
#include <unistd.h>

namespace {

// Compared with the size that was asked for, not with the size of the file, which may be smaller
// under compression.
constexpr u32 minimumRuntimeLogSize = 51200;
// The first is the file size when no percentage is configured, the second the least that a
// percentage can lead to.
constexpr u32 compressedFileSize = 0x40000, compressedFileMinimum = 0x10000;
constexpr char registerName[] = "AaSysLogRegisterDomainBuffer";

// True if the id may index the per-domain arrays. It does not tell whether the domain is
// registered.
bool isKnown(u32 domainId)
{
    return domainId < AASYSLOG_DOMAIN_COUNT;
}

// Returns 0 allowed, 2 quota exceeded, 3 too small. The default domain is never refused.
u32 checkQuota(SAaSysLogShared& shared, u32 domainId, u32 runtimeLogSize)
{
    constexpr char exempt[] = "AaSysLogQuotaCheck Quota check is disabled for Default buffer";
    // The sum has 64 bits so that adding many 32-bit sizes cannot wrap and slip under the quota.
    u64 total = 0;
    for (const SharedU32& size : shared.runtimeLogSize)
        total += size;
    // Filling the quota exactly is allowed. With a buffer size of 6291456 and 6000000 in use, a
    // request for 291456 passes and one for 300000 does not. The sizes counted are those asked for
    // at registration, even if compression makes the files smaller.
    if (total + runtimeLogSize > shared.bufferSize) {
        constexpr char text[] =
            "AaSysLogQuotaCheck SC=%d log quota(%u) exceeded totalDomainBuffersSize=%u runtimeLogSize=%u%s";
        // The R&D parameter lifts this check alone; the minimum size below still applies.
        if (AaConfigRadGetValue(radQuotaCheckDisable) != 0) {
            selfPrint(Wrn, text, domainId, u32(shared.bufferSize), u32(total), runtimeLogSize,
                      ", skipped quota check!");
        } else {
            selfPrint(Err, text, domainId, u32(shared.bufferSize), u32(total), runtimeLogSize, "");
            if (domainId != AASYSLOG_DOMAIN_DEFAULT)
                return 2;
            selfPrint(Wrn, exempt);
        }
    }
    if (runtimeLogSize < minimumRuntimeLogSize) {
        selfPrint(Err, "AaSysLogQuotaCheck runtimeLogSize=%u too small MINIMUM_RUNTIME_LOG_SIZE=%u",
                  runtimeLogSize, minimumRuntimeLogSize);
        if (domainId != AASYSLOG_DOMAIN_DEFAULT)
            return 3;
        selfPrint(Wrn, exempt);
    }
    return 0;
}

u32 runtimeFileSize(u32 domainId, const char* name, u32 runtimeLogSize)
{
    constexpr char function[] = "AaSysLogRegisterRuntimeBuffer", tag[] = SYSLOG_TAG("compression.buffersize");
    if (!CSysLogCompression_IsCompressionEnabled())
        return runtimeLogSize;
    // A missing tag and a value of 0 both lead to the fixed size, however large or small the
    // requested log is.
    u32 percent = aaTagU32(tag).value_or(0);
    if (percent == 0)
        return compressedFileSize;
    // The product needs 64 bits, and percentages above 100 count as 100. For 6291456 bytes, 10
    // percent gives 629145, while 1 percent gives 62914 and is raised to 65536 below.
    u32 size = u32(u64(runtimeLogSize) * std::min(percent, 100u) / 100);
    if (size < compressedFileMinimum) {
        selfPrint(Wrn,
                  "%s IN swDomain=%d runtime_%s.bin size=%d too small for compression mode - setting to "
                  "minimum size=%d "
                  "(value of %s is %d %%)",
                  function, domainId, name, size, compressedFileMinimum, tag, percent);
        size = compressedFileMinimum;
    }
    selfPrint(Inf, "%s IN swDomain=%d domainName=%s runtimeLogSize (compression enabled)=%d", function,
              domainId, name, size);
    return size;
}

// Removes the unused file of a process that was killed while it registered the domain.
void removeLeftover(const SAaSysLogShared& shared, const char* name, const std::string& path)
{
    // Needs domainRegistrationMutex held: the file of a registration still under way would look
    // unused, because runtimeLogSize is set at its very end.
    bool isUsed = aaSysLog::logCompression::isHistoryFile(path); // the history of another domain
    // A name counts only where runtimeLogSize is set, since an interrupted registration may have
    // left its name behind.
    for (u32 id = 0; id < AASYSLOG_DOMAIN_COUNT; ++id)
        isUsed |= shared.runtimeLogSize[id] != 0 && strcmp(shared.domainName[id], name) == 0;
    if (!isUsed)
        unlink(path.c_str());
}

// Returns 0, 1 if the file already exists, or 4 if it cannot be created.
u32 registerRuntimeBuffer(SAaSysLogShared& shared, u32 domainId, const char* name, u32 runtimeLogSize)
{
    constexpr char function[] = "AaSysLogRegisterRuntimeBuffer";
    // An empty path means that the log folder could not be turned into a native path.
    std::string path = aaNativePath(shared.logFolder);
    if (path.empty()) {
        selfPrint(Err, "%s AaFileGetAbsPath logFolder=%s", function, shared.logFolder);
        return 4;
    }
    path.append("runtime_").append(name).append(".bin");
    AA_ASSERT(path.size() < 512);
    removeLeftover(shared, name, path);

    // The default domain needs room for the heads and a few prints, even if it was given less.
    u32 size = std::max(runtimeFileSize(domainId, name, runtimeLogSize), 4096u);
    void* address = nullptr;
    // An existing file is reported apart from other failures, because some callers accept result 1
    // as success.
    if (u32 result = CSysLogRingBufferLinux_CreateSharedLogFile(path.c_str(), size, &address))
        return result == 1 ? 1 : 4;

    // Watermarks and print length come from the tags, after their limits have been applied.
    const SAaSysLogConfigParameters config = aaSyslogTagConfiguration();
    auto buffer = static_cast<SAaSysLogBuffer*>(address);
    // The file can be filled in without further locking against readers: they look at
    // runtimeLogSize first, and it is still 0 for this domain.
    buffer->magic = SAaSysLogBuffer::currentMagic;
    buffer->storage.construct(size - SAaSysLogBuffer::storageShorter, config.lowWatermark,
                              config.highWatermark, config.extraHighWatermark);
    buffer->storage.initialize(domainId, name);
    buffer->print.construct(config.unitName, config.printLength);

    bool compressed = CSysLogCompression_IsCompressionEnabled();
    shared.runtimeType[domainId] = compressed ? runtimeCompressed : runtimePlain;
    shared.runtimeBinSize[domainId] = size;
    // Copying through a zeroed array keeps the shared name terminated and clears what a longer
    // name may have left there.
    char shortName[AASYSLOG_MAX_DOMAIN_NAME_LENGTH] = "";
    memcpy(shortName, name, strnlen(name, sizeof shortName - 1));
    memcpy(shared.domainName[domainId], shortName, sizeof shortName);
    // This process keeps the mapping it has just made, so AaSysLogGetLogDomainBuffer need not map
    // the file again.
    aaSyslogProcess.buffers[domainId] = buffer;
    // The default domain may be registered with size 0, which would mean that it does not exist,
    // so at least 1 is stored.
    shared.runtimeLogSize[domainId] = std::max(runtimeLogSize, 1u); // last: now the domain exists
    selfPrint(Inf, "%s EXIT swDomain=%d domainName=%s runtimeLogSize=%d", function, domainId, name,
              runtimeLogSize);
    return 0;
}

// What must be ready before the service can be notified of a domain.
struct Needed {
    // The tags are read when a Needed is made, so each new object shows the state of that moment.
    // A missing tag counts as not ready.
    u32 sysCom = aaTagU32(aaTagSysComOnline).value_or(0);
    u32 files = aaTagU32(aaTagFsTempOnline).value_or(0);
    u32 log = aaTagU32(aaTagLogReady).value_or(0);

    bool isThere() const { return sysCom == 1 && files == 1 && log == 1; }
};

void notifyService()
{
    u32 service = AaSysComSicadGet(AASYSLOG_CPID, AaSysComGetOwnNid());
    selfPrint(Dbg, "AaSysLogSendBufferRegisterMsg send AASYSLOG_DOMAIN_BUFFER_REGISTER_IND_MSG");
    // The message does not name the domain; what marks it is isDeviceWaitingForActivation in the
    // shared data.
    AaMessage::create(AASYSLOG_DOMAIN_BUFFER_REGISTER_IND_MSG, 0, service).send(service);
}

void onServiceReady(const char*, const void*, u32)
{
    // One tag may arrive before the others, so all three are read again and nothing is sent until
    // they all are 1. If both watched tags change after that point, the service may be notified
    // more than once.
    const Needed needed;
    selfPrint(Dbg, "%s isSysComOnline=%u isFileSystemReady=%u isSysLogOnline=%u",
              "AaSysLogBufferRegistertrationListener", needed.sysCom, needed.files, needed.log);
    if (needed.isThere())
        notifyService();
}

// Notifies at once if everything is ready. During a CE start it leaves the domain to that start,
// and otherwise it has the notification sent from a tag callback.
void notifyServiceWhenReady()
{
    if (const Needed needed; needed.isThere()) {
        notifyService();
    } else if (AaStartupGetStartupMode() == EAaStartupMode_Ce) {
        selfPrint(Dbg, "%s startup log will be added during CE startup", registerName);
    } else {
        selfPrint(
            Dbg,
            "%s startup log will be added later, isFileSystemReady=%d isSysComRead=%d, isSysLogOnline=%d",
            registerName, needed.files, needed.sysCom, needed.log);
        // Both tags are watched because either may be the later one.
        AaConfigTagRegister(aaTagSysComOnline, onServiceReady);
        AaConfigTagRegister(aaTagFsTempOnline, onServiceReady);
    }
}

u32 registerDomain(SAaSysLogShared& shared, u32 domainId, const char* domainName, u32 startupLogSize,
                   u32 runtimeLogSize)
{
    char name[AASYSLOG_MAX_DOMAIN_NAME_LENGTH] = "";
    // The shortened name is used from here on, also for the file. Two long names that agree up to
    // the limit therefore mean the same file, and the second registration does not get a new one.
    memcpy(name, domainName, strnlen(domainName, sizeof name - 1));
    if (strlen(domainName) >= sizeof name - 1)
        selfPrint(Wrn, "%s domainName=%s exceeds AASYSLOG_MAX_DOMAIN_NAME_LENGTH=%d limitedDomainName=%s",
                  registerName, domainName, AASYSLOG_MAX_DOMAIN_NAME_LENGTH, name);
    // Under the mutex this decides between processes that register the same domain: the first
    // creates it, the others get 1 and change nothing.
    if (shared.runtimeLogSize[domainId] != 0) {
        selfPrint(Inf, "%s EXIT swDomain=%d buffer already registered", registerName, domainId);
        return 1;
    }
    if (strchr(name, '/')) { // the name becomes a file name in the log folder
        selfPrint(Err, "%s EXIT swDomain=%d invalid domainName=%s", registerName, domainId, name);
        return 4;
    }
    // The checks come before the file is created, so a refused domain leaves no file behind.
    if (u32 result = checkQuota(shared, domainId, runtimeLogSize)) {
        selfPrint(Err, "%s EXIT swDomain=%d AaSysLogQuotaCheck failed ret=%d", registerName, domainId,
                  result);
        return result;
    }
    if (u32 result = registerRuntimeBuffer(shared, domainId, name, runtimeLogSize)) {
        selfPrint(Err, "%s EXIT swDomain=%d AaSysLogRegisterRuntimeBuffer failed ret=%d", registerName,
                  domainId, result);
        return result;
    }
    // If the R&D parameter is set, it overrides the startup size that the caller passed, for
    // whichever domain is being registered.
    u32 size = AaConfigRadGetValue(radStartupLogSize);
    if (size != 0xFFFFFFFF && AaConfigRadGetTagString(radStartupLogSize)) { // the parameter may not exist yet
        startupLogSize = size;
        selfPrint(Inf, "%s ERadQox_AaSysLogStartupLogSize flag is enabled startupLogSize=%d", registerName,
                  startupLogSize);
    }
    shared.startupLogSize[domainId] = startupLogSize;
    // Set before the mutex is released, and thus before the notification goes out.
    shared.isDeviceWaitingForActivation[domainId] = 1;
    selfPrint(Inf, "%s succeeded EXIT domainID=%d limitedDomainName=%s startupLogSize=%u runtimeLogSize=%u",
              registerName, domainId, name, startupLogSize, runtimeLogSize);
    return 0;
}

} // namespace

// Returns 0 if the domain was registered now, 1 if it or its file already existed, 2 if the quota
// is exceeded, 3 if the size is too small, and 4 for unusable arguments or names, missing shared
// data or a file that cannot be created.
u32 AaSysLogRegisterDomainBuffer(u32 domainId, const char* domainName, u32 startupLogSize, u32 runtimeLogSize)
{
    selfPrint(Inf, "%s IN domainID=%d domainName=%s startupLogSize=%u runtimeLogSize=%u", registerName,
              domainId, domainName ? domainName : "(null)", startupLogSize, runtimeLogSize);
    SAaSysLogShared* shared = aaSyslogShared();
    if (!isKnown(domainId) || !domainName || !domainName[0] || !shared) {
        selfPrint(Wrn, "%s EXIT swDomain=%d Invalid domain id", registerName, domainId);
        return 4;
    }
    if (domainId == AASYSLOG_DOMAIN_SYSTEM) {
        selfPrint(Err, "%s EXIT swDomain=%d System domain can't be registered!", registerName, domainId);
        return 4;
    }
    u32 result;
    {
        // The inner block ends the lock before the service is notified.
        AaSharedLock lock(&shared->domainRegistrationMutex);
        AA_ASSERT(lock.held());
        result = registerDomain(*shared, domainId, domainName, startupLogSize, runtimeLogSize);
    }
    if (result == 0)
        notifyServiceWhenReady(); // reads tags, so not with the mutex held
    return result;
}

// Returns this process's mapping of the domain's file and makes it on first use. It is null if the
// domain is unknown, not registered or cannot be mapped.
SAaSysLogBuffer* AaSysLogGetLogDomainBuffer(u32 domainId)
{
    SAaSysLogShared* shared = aaSyslogShared();
    if (!isKnown(domainId) || !shared)
        return nullptr;
    auto& known = aaSyslogProcess.buffers[domainId];
    SAaSysLogBuffer* buffer = known.load(std::memory_order_acquire);
    // Without a mapping, runtimeLogSize decides whether there is anything to map.
    if (buffer || shared->runtimeLogSize[domainId] == 0)
        return buffer;

    // File size and name are stored before runtimeLogSize during registration, so they belong to
    // the domain once that is not 0.
    u32 size = shared->runtimeBinSize[domainId];
    void* address = CSysLogRingBufferLinux_GetMapFile(shared->domainName[domainId], shared->logFolder, size);
    if (address == MAP_FAILED)
        return nullptr;
    auto mapped = static_cast<SAaSysLogBuffer*>(address);
    // The domain's file may have been replaced, or another thread may have mapped it meanwhile.
    if (mapped->magic != SAaSysLogBuffer::currentMagic || !known.compare_exchange_strong(buffer, mapped)) {
        // If another thread was faster, the failed exchange has put its mapping into buffer, and
        // that one is returned while ours is dropped. If the magic did not match, buffer is still
        // null.
        munmap(address, size);
        return buffer;
    }
    return mapped;
}

// Makes a registered domain the one this process prints to. Returns 0 if it was changed, 1 if the
// domain or the shared data is not available, and 2 if the domain was already set.
u32 AaSysLogSetLogDomain(u32 domainId)
{
    constexpr char name[] = "AaSysLogSetLogDomain";
    selfPrint(Dbg, "%s IN swDomain=%d", name, domainId);
    SAaSysLogShared* shared = aaSyslogShared();
    if (!shared)
        return 1;
    AaSharedLock lock(&shared->domainRegistrationMutex);
    // An unknown id goes on to the lookup below, which fails, even if it equals the stored value.
    if (aaSyslogProcess.domain == domainId && isKnown(domainId)) {
        selfPrint(Wrn, "%s EXIT swDomain=%d already set", name, domainId);
        return 2;
    }
    // This may map the file, if another process registered the domain.
    SAaSysLogBuffer* buffer = AaSysLogGetLogDomainBuffer(domainId);
    if (!buffer) {
        selfPrint(Wrn, "%s EXIT swDomain=%d not registered", name, domainId);
        return 1;
    }
    aaSyslogProcess.current.store(buffer, std::memory_order_release); // changes formatter and storage
    aaSyslogProcess.domain = domainId;
    selfPrint(Dbg, "%s EXIT swDomain=%d", name, domainId);
    return 0;
}

// Decides whether a print would be stored now. Callers provide the PrintersInside themselves, as
// AaSysLogIsPrintAllowed does.
bool aaSyslogTakes(u32 severity, u32 priority)
{
    CSyslogStorage* storage = aaSyslogCurrentStorage();
    CSyslogFilter* filter = aaSyslogProcess.filter.load(std::memory_order_acquire);
    // The filter is not asked once the storage is full, so even the highest severity is refused
    // then. Otherwise it sees the load level, with which its answer may change.
    return storage && filter && !storage->isFull() &&
           filter->isAllowedInput(storage->loadLevel, severity, priority, aaPrinterThreadId());
}

bool AaSysLogIsPrintAllowed(u32 severity, u32 priority)
{
    PrintersInside inside;
    return aaSyslogTakes(severity, priority);
}

namespace {

// Runs read after the shared data and the id have been checked, so the callers' lambdas can index
// the arrays without a check of their own. Failure gives 0, which cannot be told from a stored 0.
template <class Read>
u32 sharedValue(u32 domainId, Read&& read)
{
    PrintersInside inside;
    SAaSysLogShared* shared = aaSyslogShared();
    return shared && isKnown(domainId) ? u32(read(*shared)) : 0;
}

} // namespace

u32 AaSysLogGetLogDomainId(void)
{
    return aaSyslogProcess.domain;
}

// Returns a pointer into the shared data, not a copy, or an empty text for an unknown id.
const char* AaSysLogGetLogDomainName(u32 domainId)
{
    SAaSysLogShared* shared = aaSyslogShared();
    return shared && isKnown(domainId) ? shared->domainName[domainId] : "";
}

// This is the size after a possible override by the R&D parameter, so it can differ from what was
// passed at registration.
u32 AaSysLogGetStartupLogSize(u32 domainId)
{
    return sharedValue(domainId, [=](auto& shared) { return shared.startupLogSize[domainId]; });
}

u32 AaSysLogGetRuntimeLogSize(u32 domainId)
{
    return sharedValue(domainId, [=](auto& shared) { return shared.runtimeLogSize[domainId]; });
}

// The size of the mapped file. With compression it usually differs from the runtime log size,
// which remains the size asked for.
u32 AaSysLogGetRuntimeBinSize(u32 domainId)
{
    return sharedValue(domainId, [=](auto& shared) { return shared.runtimeBinSize[domainId]; });
}

u32 AaSysLogGetRuntimeType(u32 domainId)
{
    return sharedValue(domainId, [=](auto& shared) { return shared.runtimeType[domainId]; });
}

// Looks at the shared data, so a registration by any process counts.
u32 AaSysLogIsDomainRegisteredInCe(u32 domainId)
{
    return AaSysLogGetRuntimeLogSize(domainId) != 0;
}

// True only if this process already has the file mapped. It does not map it, so a domain
// registered elsewhere gives 0 until it is first used here.
u32 AaSysLogIsDomainRegisteredInEe(u32 domainId)
{
    return isKnown(domainId) && aaSyslogProcess.buffers[domainId].load() != nullptr;
}

u32 AaSysLogGetNumberOfRegisteredDomains(void)
{
    // Domain 0 is counted without a look, so the result is at least 1.
    u32 count = 1;
    for (u32 id = 1; id < AASYSLOG_DOMAIN_COUNT; ++id)
        count += AaSysLogIsDomainRegisteredInCe(id);
    return count;
}

// Returns -1 if there is no buffer, which keeps that apart from load level 0. The call may map the
// domain's file.
i32 AaSysLogGetLogDomainLoadLevel(u32 domainId)
{
    PrintersInside inside;
    SAaSysLogBuffer* buffer = AaSysLogGetLogDomainBuffer(domainId);
    return buffer ? i32(buffer->storage.loadLevel) : -1;
}

// Refers to the current domain. Without one it returns 0, the same as for load level 0.
u32 AaSysLogGetLogLoadLevel(void)
{
    PrintersInside inside;
    CSyslogStorage* storage = aaSyslogCurrentStorage();
    return storage ? u32(storage->loadLevel) : 0;
}

u32 AaSysLogGetStorageObjectSize(void)
{
    PrintersInside inside;
    CSyslogStorage* storage = aaSyslogCurrentStorage();
    return storage ? storage->objectSize : 0;
}

u32 AaSysLogGetIsDeviceWaitingForActivation(u32 domainId)
{
    return sharedValue(domainId, [=](auto& shared) { return shared.isDeviceWaitingForActivation[domainId]; });
}

// Without shared data or with an unknown id, the call has no effect and reports nothing.
void AaSysLogSetIsDeviceWaitingForActivation(u32 domainId, u32 value)
{
    if (SAaSysLogShared* shared = aaSyslogShared(); shared && isKnown(domainId))
        shared->isDeviceWaitingForActivation[domainId] = value;
}

u32 AaSysLogGetLogUtilization(void)
{
    PrintersInside inside;
    CSyslogStorage* storage = aaSyslogCurrentStorage();
    return storage ? storage->fullnessPercent() : 0;
}

// As with the load level, -1 means that the domain has no buffer here, while 0 is a real
// percentage.
i32 AaSysLogGetLogDomainUtilization(u32 logDomain)
{
    PrintersInside inside;
    SAaSysLogBuffer* buffer = AaSysLogGetLogDomainBuffer(logDomain);
    return buffer ? i32(buffer->storage.fullnessPercent()) : -1;
}

bool AaSysLogRegisterDomainForLinuxLister(u32 domainId, const char* domainName, const char* startupSizeTag,
                                          const char* runtimeSizeTag)
{
    u32 startupSize = aaTagU32(startupSizeTag).value_or(0),
        runtimeSize = aaTagU32(runtimeSizeTag).value_or(0);
    // A missing or zero size tag gives false without an attempt to register. Result 1 counts as
    // success because the domain may have been registered before, for example by another process.
    return startupSize != 0 && runtimeSize != 0 &&
           AaSysLogRegisterDomainBuffer(domainId, domainName, startupSize, runtimeSize) <= 1;
}
