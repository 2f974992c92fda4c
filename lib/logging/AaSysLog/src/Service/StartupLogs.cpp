// The startup log files. Each holds a log domain's first prints after the start. When a file has its full
// size, it is compressed.
#include "Collection/SnapshotFiles.h"
#include "AaFile.h"
#include "AaFileGz.h"
#include "AaFileTar.h"
#include "AaPro.h"
#include "AaSeverity.h"
#include "AaTagValues.h"
#include "AaTrbl.h"
#include "AaTrblCollected.h"
#include "Notify.h"
#include "Handlers.h"
#include "SelfPrint.h"
#include <cstring>

namespace {

// The device has the same name as its file. Returns 0, or why the device is not active.
i32 registerFileDevice(CSyslogService& service, u32 domain)
{
    constexpr char name[] = "CSyslogService_RegisterFileDevice";
    const std::string file = std::string("/ram/startup_") + AaSysLogGetLogDomainName(domain) + ".log";
    CSyslogDeviceFile& device = service.startupFileDevices[domain];
    device.construct(file.c_str(), AaSysLogGetStartupLogSize(domain));
    service.output.registerDevice(file.c_str(), device);
    const i32 status = service.output.activateDevice(file.c_str(), domain);
    if (status == 0)
        selfPrint(Dbg, "%s file device=%s created", name, file.c_str());
    else
        selfPrint(Err, "%s file device=%s activation failed status=%d", name, file.c_str(), status);
    return status;
}

void informDeviceReady(CSyslogService& service, u32 devices)
{
    if (service.devicesToWait == SYSLOG_DEVICES_OK)
        return;
    service.devicesToWait &= ~devices;
    selfPrint(Dbg, "%s: Revice ready deviceId=%u devicesReady=%u", "CSyslogService_InformDeviceReady",
              devices, service.devicesToWait);
    if (service.devicesToWait != 0)
        return;
    selfPrint(Inf, "%s: All needed devices are ready, prints can be forwarded out.",
              "CSyslogService_InformDeviceReady");
    service.devicesToWait = SYSLOG_DEVICES_OK;
    if (aaTagU32(SYSLOG_TAG("unbuffered")).value_or(0) == 1) {
        selfPrint(Inf, "Unbuffered output selected");
        AaSysLogChangeModeToUnbuffered();
    }
}

void activateStartupLogs(CSyslogService& service)
{
    const bool isAwaited = service.devicesToWait == SYSLOG_DEVICE_ID_FILE &&
                           AaSysLogGetIsDeviceWaitingForActivation(AASYSLOG_DOMAIN_DEFAULT);
    const bool isDone = isAwaited ? registerFileDevice(service, AASYSLOG_DOMAIN_DEFAULT) == 0
                                  : AaSysLogGetStartupLogSize(AASYSLOG_DOMAIN_DEFAULT) == 0;
    if (isDone) {
        AaSysLogTroubleRegisterStartupLog();
        informDeviceReady(service, SYSLOG_DEVICE_ID_FILE);
        AaSysLogSetIsDeviceWaitingForActivation(AASYSLOG_DOMAIN_DEFAULT, 0);
    }
    for (u32 domain = 1; domain < AASYSLOG_DOMAIN_COUNT; ++domain)
        if (AaSysLogGetIsDeviceWaitingForActivation(domain) &&
            (AaSysLogGetStartupLogSize(domain) == 0 || registerFileDevice(service, domain) == 0))
            AaSysLogSetIsDeviceWaitingForActivation(domain, 0);
}

// --- files that an earlier version left in "/ram/syslog" ---

constexpr char oldFolder[] = "/ram/syslog", oldLogs[] = "aasyslog.tgz";
constexpr char oldLogsPath[] = "/ram/aasyslog.tgz", tarPath[] = "/ram/aasyslog.tar";

bool packOldFolder()
{
    const char* items[] = {oldFolder};
    if (AaFileTarItemArray(tarPath, items, 1, "/ram/") != 0)
        return false;
    SAaFileStream* tar = AaFileOpen(tarPath, "r");
    SAaFileGzStream* packed = AaFileGzOpen(oldLogsPath, "w");
    bool isOk = tar && packed;
    char buffer[16384];
    for (size_t n; isOk && (n = AaFileRead(buffer, 1, sizeof buffer, tar)) > 0;)
        isOk = AaFileGzWrite(buffer, u32(n), packed) == n;
    if (tar)
        AaFileClose(tar);
    if (packed && AaFileGzClose(packed) != 0)
        isOk = false;
    AaFileRemove(tarPath);
    return isOk;
}

i32 storeOldLogs(const char*, const void*)
{
    return AaFileExists(oldLogsPath) ? 0 : 2;
}
i32 deleteOldLogs(const char*, const void*)
{
    if (!aaTrblIsCollected())
        return EAaFileRet_Ok; // the only copy
    EAaFileRet result = AaFileExists(oldLogsPath) ? AaFileRemove(oldLogsPath) : EAaFileRet_Ok;
    if (result != EAaFileRet_Ok)
        selfPrint(Wrn, "%s %s remove failed, reason %d", "AaSysLogBackupDeleteLogFile", oldLogsPath, result);
    return result;
}

void backUpOldFolder()
{
    constexpr char name[] = "AaSysLogBackupOldLogs";
    if (!AaFileDirExists(oldFolder))
        return;
    if (!packOldFolder()) {
        selfPrint(Wrn, "%s tar %s to %s failed, reason %d", name, oldFolder, oldLogsPath, -1);
        return; // the folder is the only copy
    }
    if (u32 result = AaTrblFileRegister(oldLogs, oldLogsPath, EAaTrblPriority_High, 0, aaSysLog::leaveAsItIs,
                                        storeOldLogs, deleteOldLogs, nullptr))
        selfPrint(Wrn, "%s failed to register %s (%s) in AaTrbl, reason %d", name, oldLogs, oldLogsPath,
                  result);
    if (i32 result = AaFileRemoveDir(oldFolder))
        selfPrint(Wrn, "%s %s remove dir failed, reason %d", name, oldFolder, result);
}

} // namespace

void aaSyslogOpenStartupLog(CSyslogService& service, u32 domain)
{
    if (AaSysLogGetIsDeviceWaitingForActivation(domain) && !service.isStartupLogTried[domain] &&
        AaConfigTagIsSet(aaTagFsTempOnline)) {
        service.isStartupLogTried[domain] = true; // a failed try prints, which would cause the next try
        activateStartupLogs(service);
    }
}

void handleDomainRegistered(CSyslogService& service, AaMessage&)
{
    selfPrint(
        Dbg,
        "CSyslogService_HandleDomainBufferRegisterIndMsg received AASYSLOG_DOMAIN_BUFFER_REGISTER_IND_MSG");
    activateStartupLogs(service);
}

void handleFileSystemReady(CSyslogService& service, AaMessage&)
{
    static bool isFirst = true;
    selfPrint(Dbg, "CSyslogService_HandleFileSystemReadyIndMsg received FILE_SYSTEM_READY_IND_MSG");
    activateStartupLogs(service);
    AaSysLogTroubleRegisterRuntimeLog();
    if (std::exchange(isFirst, false))
        backUpOldFolder();
}

void aaSyslogDeviceNotify(void* context, const char* deviceName, u32 domain, u32 closedItself)
{
    if (!strstr(deviceName, "startup") || !closedItself)
        return;
    selfPrint(Dbg, "CSyslogService_DeviceNotify Startup size reached log=%s logDomain=%d", deviceName,
              domain);
    const u32 address = static_cast<CSyslogService*>(context)->ownAddress;
    SAaSysLogStartupTimeoutInd full{domain, {}};
    strncpy(full.deviceName, deviceName, sizeof full.deviceName - 1);
    AaMessage::with(STARTUP_LOG_TIMEOUT_IND_MSG, full, address).send(address);
}

void handleStartupLogFull(CSyslogService& service, AaMessage& request)
{
    constexpr char name[] = "CSyslogService_HandleStartupLogTimeoutIndMsg";
    auto full = request.as<SAaSysLogStartupTimeoutInd>();
    full.deviceName[sizeof full.deviceName - 1] = '\0';
    // A name from the message is only used if it is the name of this startup log.
    const std::string file =
        full.logDomain < AASYSLOG_DOMAIN_COUNT ? service.startupFileDevices[full.logDomain].fileName() : "";
    if (file.empty() || file != full.deviceName || service.output.unregisterDevice(file.c_str()) != 0) {
        selfPrint(Wrn, "%s failed to UnregisterDevice deviceName=%s", name, full.deviceName);
        return;
    }
    const std::string packed = file + ".xz";
    selfPrint(Dbg, "%s Compress startup log domainID=%d deviceName=%s compressedName=%s", name,
              full.logDomain, file.c_str(), packed.c_str());
    if (CSyslogCompress_CompressFile(packed.c_str(), file.c_str(), full.logDomain) != 0)
        selfPrint(Wrn, "CSyslogCompress_CompressFile failed source=%s dest=%s", file.c_str(), packed.c_str());
    service.startupFileDevices[full.logDomain].construct("", 0);
}
