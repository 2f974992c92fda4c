// Sends log lines to the log collector and to a remote syslog server. Messages switch this on and off.
#include "AaSeverity.h"
#include "Handlers.h"
#include "SelfPrint.h"
#include "Output/OutputMode.h"

using aaSysLog::devices::outputDeviceManager;

namespace {

constexpr u16 logCollectorCpid = 0x638;
constexpr char device[] = "logcol";

bool isFromLogCollector(const AaMessage& request)
{
    return request.sender() == AaSysComSicadGet(logCollectorCpid, AaSysComGetOwnNid());
}

u32 startRamDisk(CSyslogService& service, const AaMessage& request)
{
    constexpr char name[] = "CSyslogService_HandleStartRamDiskReqMsg";
    if (service.outputMode == outputCompressedLocal || service.outputMode == outputCompressedRemote) {
        selfPrint(Wrn,
                  "%s: AaSysLog RAMDISK functionality not supported when output mode CompressedLocal=%d or "
                  "CompressedRemote=%d active",
                  name, outputCompressedLocal, outputCompressedRemote);
        return 1;
    }
    if (!isFromLogCollector(request)) {
        selfPrint(Err, "%s: AASYSLOG_START_RAMDISK_REQ_MSG (ID=0x%x) allowed only for LogCollector", name,
                  request.id());
        return 1;
    }
    service.output.registerDevice(device, service.logColDevice);
    if (i32 result = service.output.activateDevice(device)) {
        selfPrint(Wrn, "%s: failed to activate syslog local log collector device, reason %d", name, result);
        return 1;
    }
    selfPrint(Inf, "%s: activated syslog local log collector device", name);
    return 0;
}

u32 stopRamDisk(CSyslogService& service, const AaMessage& request)
{
    if (!isFromLogCollector(request)) {
        selfPrint(Err, "%s: AASYSLOG_STOP_RAMDISK_REQ_MSG (ID=0x%x) allowed only for LogCollector",
                  "CSyslogService_HandleStopRamDiskReqMsg", request.id());
        return 1;
    }
    if (!service.output.isActiveDevice(device)) {
        selfPrint(Wrn, "CSyslogService_HandleStopRamDiskReqMsg(): logcol device wasn't active before");
        return 0;
    }
    i32 result = service.output.deactivateDevice(device);
    if (result != 0)
        selfPrint(Err, "CSyslogService_HandleStopRamDiskReqMsg(): device deactivation failed, reason %d",
                  result);
    return result != 0;
}

} // namespace

void handleStartRamDisk(CSyslogService& service, AaMessage& request)
{
    constexpr char name[] = "CSyslogService_HandleStartRamDiskReqMsg";
    selfPrint(Inf, "%s: IN Handling AASYSLOG_START_RAMDISK_REQ_MSG", name);
    request.replyWith(AASYSLOG_START_RAMDISK_RESP_MSG, startRamDisk(service, request))
        .send(service.ownAddress);
    selfPrint(Inf, "%s: OUT Handling AASYSLOG_START_RAMDISK_REQ_MSG", name);
}

void handleStopRamDisk(CSyslogService& service, AaMessage& request)
{
    selfPrint(Inf, "CSyslogService_HandleStopRamDiskReqMsg(): Handling AASYSLOG_STOP_RAMDISK_REQ_MSG");
    request.replyWith(AASYSLOG_STOP_RAMDISK_RESP_MSG, stopRamDisk(service, request)).send();
}

void handleRemoteStart(CSyslogService& service, AaMessage& request)
{
    constexpr char name[] = "CSyslogService_HandleRemoteSyslogStreamingStartReqMsg";
    selfPrint(Inf, "%s: IN Handling AASYSLOG_REMOTE_SYSLOG_STREAMING_START_REQ", name);
    u32 status = 5;
    if (IsMasterNode()) {
        auto wanted = request.as<AaSysLogRemoteSyslogStartReq>();
        status = outputDeviceManager().activateRemoteSyslogServer(wanted);
    } else {
        selfPrint(Err, "%s: On slave - ignoring message", name);
    }
    request.replyWith(AASYSLOG_REMOTE_SYSLOG_STREAMING_START_RESP_MSG, status).send(service.ownAddress);
    selfPrint(Inf, "%s: OUT Handling AASYSLOG_REMOTE_SYSLOG_STREAMING_START_REQ", name);
}

void handleRemoteStop(CSyslogService& service, AaMessage& request)
{
    selfPrint(Inf, "%s Handling AASYSLOG_REMOTE_SYSLOG_STREAMING_STOP_REQ_MSG",
              "CSyslogService_HandleRemoteSyslogStreamingStopReqMsg");
    request
        .replyWith(AASYSLOG_REMOTE_SYSLOG_STREAMING_STOP_RESP_MSG,
                   outputDeviceManager().deactivateRemoteSysLogServer())
        .send(service.ownAddress);
}
