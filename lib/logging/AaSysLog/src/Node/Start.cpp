// The logging service's start and stop, in the CE and in every other process.
#include "Receivers/Receivers.h"
#include "AaTagValues.h"
#include "Postmortem/Postmortem.h"
#include "AaAssert.h"
#include "AaConfigTag.h"
#include "AaLinuxSysLog.h"
#include "AaNativePath.h"
#include "AaPro.h"
#include "AaReport.h"
#include "AaSeverity.h"
#include "AaSharedObject.h"
#include "Files/FileSteps.h"
#include "Service/Service.h"
#include "Print/FeatureBuffers.h"
#include "Print/Pipeline.h"
#include "Print/PrintGuard.h"
#include "ProcessState.h"
#include "SelfPrint.h"
#include "StartSteps.h"
#include "Storage/RuntimeFile.h"
#include <cstdlib>
#include <cstring>
#include <unistd.h>

namespace {

void report(EAaErrorFatality fatality, const char* text)
{
    AaErrorExceptionRaise(fatality, aaCodeServiceStart, nullptr, 0, text, __FILE_NAME__, __LINE__);
}
void fatal(const char* text)
{
    report(EAaErrorFatality_Fatal, text);
}

SAaSysLogShared* mapShared()
{
    return static_cast<SAaSysLogShared*>(aaMapWholeShmObj(AASYSLOG_SHM_NAME, sizeof(SAaSysLogShared)));
}

void useShared(SAaSysLogShared* shared)
{
    aaSyslogProcess.filter = &shared->filter;
    aaSyslogProcess.shared = shared;
}

void fillShared(SAaSysLogShared& shared, const SAaSysLogConfigParameters& config)
{
    memset(static_cast<void*>(&shared), 0, sizeof shared);
    shared.printLength = config.printLength;
    shared.bufferSize = config.bufferSize;
    shared.euNamePrintingEnabled = config.euNamePrintingEnabled;
    char* folder = AaSysLogGetLogFolder();
    AA_ASSERT(GLO_NULL != folder);
    memcpy(shared.logFolder, folder, strnlen(folder, sizeof shared.logFolder - 1));
    free(folder);
    AA_ASSERT(aaSharedMutexInit(&shared.domainRegistrationMutex, PTHREAD_MUTEX_RECURSIVE) == 0);
    AA_ASSERT(aaSharedMutexInit(&shared.interruptPrintMutex, PTHREAD_MUTEX_NORMAL) == 0);
    shared.filter.setInputLevel(config.inputLevel);
    shared.filter.setOutputLevel(CSyslogFilter::properOutputLevel(config.inputLevel, config.outputLevel));
}

void choosePrintMode()
{
    // Until there is room for the logs, the node prints to the Linux system log.
    switch (aaSyslogCurrentStorage() ? u32(aaSyslogShared()->outputMode) : startLinux) {
    case startLinux:
        AaSysLogChangeModeToLinuxOutputMode();
        break;
    case startUnbuffered:
        AaSysLogChangeModeToUnbuffered();
        break;
    default:
        AaSysLogChangeModeToNormal();
    }
}

void checkCompressionTags()
{
    constexpr char name[] = "AaSysLogInitCe";
    constexpr char bufferTag[] = SYSLOG_TAG("compression.buffersize"),
                   chunkTag[] = SYSLOG_TAG("compression.chunksize");
    constexpr u32 minimumChunk = 4096;
    if (u32 percent = aaTagU32(bufferTag).value_or(0); percent > 100) {
        selfPrint(Err, "%s IN wrong value of %s config tag %d, expected value between 0 and 100", name,
                  bufferTag, percent);
        fatal("AaSysLogInitCe wrong value of buffer percentage configuration tag for compression mode");
    }
    if (u32 size = aaTagU32(chunkTag).value_or(minimumChunk); size < minimumChunk) {
        selfPrint(Err, "%s IN too small value of %s config tag %d, minimum chunk size is %d", name, chunkTag,
                  size, minimumChunk);
        fatal("AaSysLogInitCe too small value of chunk size configuration tag for compression mode");
    }
}

u32 registerDefaultDomain(const SAaSysLogConfigParameters& config)
{
    return AaSysLogRegisterDomainBuffer(AASYSLOG_DOMAIN_DEFAULT, "DEFAULT", config.startupLogSize,
                                        config.runtimeLogSize);
}

// Starts the default domain, given the status of its registration, and the snapshot domain if it is
// configured. Returns false if the service cannot start.
bool startDomains(const SAaSysLogConfigParameters& config, u32 status)
{
    constexpr char name[] = "AaSysLogInitCe";
    if (status != 0) {
        selfPrint(Err, "%s AaSysLogRegisterDomainBuffer failed to register DEFAULT domain status=%d", name,
                  status);
        report(EAaErrorFatality_NonFatal, "AaSysLogRegisterDomainBuffer failed to register DEFAULT domain");
        return false;
    }
    if (config.snapshotRuntimeSize != 0)
        AaSysLogRegisterDomainBuffer(AASYSLOG_DOMAIN_SNAPSHOT, "SnapshotCollection", 0,
                                     config.snapshotRuntimeSize);
    SAaSysLogBuffer* buffer = AaSysLogGetLogDomainBuffer(AASYSLOG_DOMAIN_DEFAULT);
    if (!buffer) {
        selfPrint(Err, "%s AaSysLogGetLogDomainBuffer failed to get DEFAULT domain buffer", name);
        report(EAaErrorFatality_NonFatal, "AaSysLogGetLogDomainBuffer failed to get DEFAULT domain buffer");
        return false;
    }
    aaSyslogService().construct(&buffer->storage, &aaSyslogShared()->filter, &buffer->print);
    // Status 2 is fine: a print may already have set the domain.
    if (status = AaSysLogSetLogDomain(AASYSLOG_DOMAIN_DEFAULT); status == 1) {
        selfPrint(Err, "%s AaSysLogSetLogDomain failed to set DEFAULT domain buffer status=%d", name, status);
        report(EAaErrorFatality_NonFatal, "AaSysLogSetLogDomain failed to set DEFAULT domain buffer");
        return false;
    }
    return true;
}

void startService(const SAaSysLogConfigParameters& config)
{
    aaSyslogService().start("AaSyslogService", config.stackSize, config.priority);
    AaSysLogConfigureEeEarlyLogging();
    startLinuxLogListener();
}

bool hasRoomFor(const SAaSysLogConfigParameters& config, const char* folder)
{
    if (!AaFileDirExists(folder))
        AaFileCreateDir(folder);
    return aaRoomIn(folder) >= config.runtimeLogSize;
}

// Starts the service later, if the log volume was full when the node started.
u32 startWhenThereIsRoom(void* argument)
{
    const auto& config = *static_cast<const SAaSysLogConfigParameters*>(argument);
    SAaSysLogShared* shared = aaSyslogShared();
    for (bool isRegistered = false; !isRegistered;) {
        sleep(5);
        if (!shared || aaSyslogIsShutdownMode())
            return 0;
        const PrintGuard silence; // the first failure is already in the log
        isRegistered = hasRoomFor(config, shared->logFolder) && registerDefaultDomain(config) == 0;
    }
    if (startDomains(config, 0)) { // the other processes follow with their next print
        choosePrintMode();
        startService(config);
    }
    return 0;
}

// Makes the process stop using the logs. They stay mapped, because its EUs still run and may be inside a
// print.
void leaveLogs()
{
    aaSyslogProcess.current = nullptr;
    for (auto& buffer : aaSyslogProcess.buffers)
        buffer = nullptr;
    aaSyslogProcess.domain = AASYSLOG_DOMAIN_COUNT;
    aaSyslogProcess.shared = nullptr;
}

} // namespace

void AaSysLogInitCe(void)
{
    constexpr char name[] = "AaSysLogInitCe";
    if (CreateShmObj(AASYSLOG_SHM_NAME, sizeof(SAaSysLogShared)) < 0)
        fatal("AaSysLogInitCe failed to CreateShmObj");
    SAaSysLogShared* shared = mapShared();
    if (!shared)
        fatal("AaSysLogInitCe failed to OpenAndMapShmObj");
    // This buffer holds the service's prints until there is a log.
    if (AaSysLogRegisterRingBuffer(ownFeature, 0x80000, Vip, [] {}) == 2)
        selfPrint(Wrn, "%s AaSysLogRegisterRingBuffer FAILED", name);
    selfPrint(Inf, "%s IN", name);

    SAaSysLogConfigParameters config = aaSyslogTagConfiguration();
    useShared(shared);
    fillShared(*shared, config);
    aaSyslogProcess.highWatermark = config.highWatermark;
    aaSyslogProcess.extraHighWatermark = config.extraHighWatermark;
    aaSyslogProcess.thresholds = {config.hlThreshold_01, config.hlThreshold_02, config.hlThreshold_03};
    if (aaTagU32(SYSLOG_TAG("linuxsyslog")).value_or(0) != 0)
        shared->outputMode = startLinux;
    if (aaTagU32(SYSLOG_TAG("unbuffered")).value_or(0) != 0)
        shared->outputMode = startUnbuffered;
    checkCompressionTags();

    CSysLogRingBufferLinux_InitSysLog(shared->logFolder, &config);
    handlePostmortemBackupFiles();
    if (!startDomains(config, registerDefaultDomain(config))) {
        AaSysLogUnRegisterRingBuffer(ownFeature);
        handleSystemPostmortemsProcess();
        choosePrintMode();
        TAaProEuId eu;
        AaProEuCreateAndStart(&eu, "AaSyslogRoom", startWhenThereIsRoom, config.stackSize, config.priority,
                              &config, sizeof config);
        return;
    }
    // The buffer is replaced by the log in one step, because the threads that pack the last run's logs go on
    // printing.
    if (!aaFeatureBufferReplaceByLog(ownFeature, choosePrintMode)) {
        choosePrintMode();
        selfPrint(Wrn, "%s AaSysLogDumpRingBufferToLog FAILED", name);
    }
    startService(config);
    selfPrint(Inf, "%s EXIT", name);
}

void AaSysLogInitEe(void)
{
    constexpr char name[] = "AaSysLogInitEe";
    selfPrint(Dbg, "%s IN", name);
    if (!aaSyslogShared()) {
        SAaSysLogShared* shared = mapShared();
        if (!shared)
            fatal("AaSysLogInitEe failed to OpenAndMapShmObj");
        useShared(shared);
    }
    // In the CE the default domain is current already.
    if (u32 status = AaSysLogSetLogDomain(AASYSLOG_DOMAIN_DEFAULT); status == 1) {
        selfPrint(Err, "%s AaSysLogSetLogDomain failed to set DEFAULT domain buffer status=%d", name, status);
        report(EAaErrorFatality_NonFatal, "AaSysLogSetLogDomain failed to set DEFAULT domain buffer");
        choosePrintMode();
        return;
    }
    choosePrintMode();
    AaConfigTagSetU32(aaTagLogReady, 1);
    if (AaSysLogIsDomainRegisteredInCe(AASYSLOG_DOMAIN_SNAPSHOT)) {
        if (AaSysLogGetLogDomainBuffer(AASYSLOG_DOMAIN_SNAPSHOT))
            selfPrint(Dbg, "%s Successfully obtained snapshot domain on start", name);
        else
            selfPrint(Err, "%s Failed to get snapshot domain on start", name);
    }
    selfPrint(Dbg, "%s EXIT", name);
}

void AaSysLogUninitCe(void)
{
    constexpr char name[] = "AaSysLogUninitCe";
    if (!aaSyslogShared())
        return;
    aaLinuxSysLog(LOG_INFO, "%s: sending stop to CSyslogService", name);
    aaSyslogService().stop(); // first, because it uses what is cleaned up next
    handlePostmortemsCleanup();
    aaLinuxSysLog(LOG_INFO, "%s: Locking log consumer", name);
    AaSysLogLockLogConsumer();
    aaLinuxSysLog(LOG_INFO, "%s: Stoping linux listener", name);
    stopLinuxLogListener();
    AaSysLogChangeModeToShutdown();
    for (u32 id = 0; id < AASYSLOG_DOMAIN_COUNT; ++id)
        if (SAaSysLogBuffer* buffer = aaSyslogProcess.buffers[id])
            CSysLogRingBufferLinux_SyncSharedLogFile(buffer, AaSysLogGetRuntimeBinSize(id));
    leaveLogs();
    aaLinuxSysLog(LOG_INFO, "%s: AaSysLog shutdown successful", name);
}

void AaSysLogUninitEe(void)
{
    AaSysLogChangeModeToShutdown();
    leaveLogs();
}
