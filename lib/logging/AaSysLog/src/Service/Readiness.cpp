// The start of the service. It waits for the configuration (at most 15 s), then for what the output needs (at
// most 180 s).
#include "ConfigurationBroker.h"
#include "AaConfigRad.h"
#include "AaProLoad.h"
#include "AaSeverity.h"
#include "AaSysMb.h"
#include "AaSysTimer.h"
#include "AaTagValues.h"
#include "Handlers.h"
#include "SelfPrint.h"
#include "Output/OutputMode.h"

using namespace aaSysLog::devices;

namespace {

constexpr u32 configTimeout = 15000000, devicesTimeout = 180000000;

void cancelDeviceReadyTimer(CSyslogService& service)
{
    if (service.deviceReadyTimer == 0)
        return;
    if (!AaMessage(AaSysTimermDelete(service.deviceReadyTimer))) // the timer has already fired
        selfPrint(Wrn, "%s(): AaSysTimermDelete returned NULL", "CSyslogService_CancelDeviceReadyTimer");
    service.deviceReadyTimer = 0;
}

// Keeps a client's target, unless changed R&D parameters are about to replace it.
void updateOutput(const CSyslogService& service)
{
    const bool isKept = service.clientTarget && service.radWaitTimer == 0;
    outputDeviceManager().updateOutputMode(isKept ? &*service.clientTarget : nullptr);
}

void startDevicesTimer(CSyslogService& service)
{
    constexpr char name[] = "CSyslogService_HandleStartupConfigReadyIndMsg";
    if (u32 result = aaSyslogStartTimer(service.deviceReadyTimer, DEVICE_READY_TIMEOUT_MSG, devicesTimeout,
                                        aaSyslogLocalAddress()))
        selfPrint(Wrn, "%s(): AaSysTimermCreate failed retVal = %d delay=%u", name, result, devicesTimeout);
    else
        selfPrint(Inf, "%s(): AaSysTimermCreate delay=%u", name, devicesTimeout);
}

void subscribeRadChanges(const CSyslogService& service)
{
    for (u32 key : {radInputLevel, radOutputLevel, radOutputMode, radUdpAddress, radUdpPort, radSicAddress,
                    radSicAddressLocal, radSicAddressRemote, radSubstringSearchActive,
                    radSubstringSearchEnabled, radRemoteServerMode})
        AaConfigRadSubscribeNotifs(key, service.ownAddress);
}

} // namespace

u32 aaSyslogStartTimer(u32& timer, AaMessage message, u32 microseconds)
{
    timer = 0;
    if (!message)
        return EAaSysTimeRetVal_Error;
    AaSysComMsgSetSender(message.get(), message.receiver());
    const u32 result = AaSysTimermCreate(&timer, microseconds, 0, message.get());
    if (result == EAaSysTimeRetVal_NoError)
        message.release();
    else
        timer = 0;
    return result;
}

u32 aaSyslogStartTimer(u32& timer, u16 id, u32 microseconds, u32 address)
{
    return aaSyslogStartTimer(timer, AaMessage::create(id, 0, address), microseconds);
}

void aaSyslogStartConfigTimer(CSyslogService& service)
{
    selfPrint(Inf, "Start configuration ready timeout");
    if (u32 result = aaSyslogStartTimer(service.configReadyTimer, STARTUP_CONFIG_TIMEOUT_IND_MSG,
                                        configTimeout, service.ownAddress)) {
        selfPrint(Wrn, "Config ready timer create failed %d, continue without", result);
        aaSyslogSendToSelf(service, STARTUP_CONFIG_READY_IND_MSG);
    }
}

void handleConfigTimeout(CSyslogService& service, AaMessage&)
{
    selfPrint(Dbg, "STARTUP_CONFIG_TIMEOUT_IND_MSG");
    service.configReadyTimer = 0;
    selfPrint(Inf, "Continue startup without R&D parameter configuration");
    aaSyslogSendToSelf(service, STARTUP_CONFIG_READY_IND_MSG);
}

void handleConfigReady(CSyslogService& service, AaMessage& request)
{
    constexpr char name[] = "CSyslogService_HandleStartupConfigReadyIndMsg";
    selfPrint(Dbg, "%s(): STARTUP_CONFIG_READY_IND_MSG", name);
    if (service.configReadyTimer != 0) {
        if (u32 result = AaSysTimerDelete(service.configReadyTimer))
            selfPrint(Wrn, "%s(): Startup config timer delete failed %d", name, result);
        service.configReadyTimer = 0;
    }
    if (service.configured)
        return;
    AaSysLogSynchronizeConfigurationParameters();
    const SAaSysLogConfigParameters config = aaSyslogNodeConfiguration();
    service.filter->setInputLevel(config.inputLevel);
    service.filter->setOutputLevel(CSyslogFilter::properOutputLevel(config.inputLevel, config.outputLevel));
    service.output.setPacketSize(config.packetSize);
    service.outputMode = config.outputMode;
    startDevicesTimer(service);
    if (config.startupLogSize != 0)
        service.devicesToWait |= SYSLOG_DEVICE_ID_FILE;
    service.highWatermark = config.highWatermark;
    service.extraHighWatermark = config.extraHighWatermark;
    AaSysLogRegisterConfigEventCallbacks();
    handleSysComReady(service, request);
    subscribeRadChanges(service);
    service.configured = 1;
}

void handleSysComReady(CSyslogService& service, AaMessage&)
{
    selfPrint(Inf, "SYSCOM_FULLY_READY_IND_MSG syscomAddress 0x%X", service.ownAddress);
    const u32 address = aaSyslogLocalAddress(), device = SYSLOG_DEVICE_ID_SIC;
    AaMessage::with(AASYSLOG_DEVICE_READY_IND_MSG, device, address).send(address);
}

void handleDeviceReady(CSyslogService& service, AaMessage& request)
{
    constexpr char name[] = "CSyslogService_HandleDeviceReadyIndMsg";
    const u32 device = request.as<u32>();
    selfPrint(Inf, "%s: Device ready:%s ( 0x%X )", name, Manager::getDeviceName(device), device);
    if (device == SYSLOG_RAD_SYNCHED) {
        selfPrint(Inf, "%s: Initializing configuration broker, master=%d", name, IsMasterNode());
        if (AaSysComGetOwnNid() != 0)
            aaSysLog::configurationBroker.init(IsMasterNode());
        if (IsMasterNode())
            aaSyslogEndSearchesAndStreamsOfLastRun();
        CSyslogService_PrintConfigurationAndDomains();
    }
    if (Manager::informOutputReady(device) == 0) {
        updateOutput(service);
        cancelDeviceReadyTimer(service);
    }
    if (device == SYSLOG_MASTERNID_SET)
        selfPrint(Inf, "%s: masternid set", name);
    if (device != SYSLOG_DEVICE_ID_UDP)
        return;
    if (u32 result =
            AaSysMbUnsubscribe(AASYSLOG_DEVICE_READY_IND_MSG, aaSyslogLocalAddress(), EAaSysMbZone_Global))
        selfPrint(Wrn, "%s: FAILED in AaSysMbUnsubscribe() ret code: %d", name, result);
}

void handleDeviceReadyTimeout(CSyslogService& service, AaMessage&)
{
    constexpr char name[] = "CSyslogService_HandleDeviceReadyTimeoutMsg";
    selfPrint(Wrn, "%s(): DEVICE_READY_TIMEOUT_MSG", name);
    cancelDeviceReadyTimer(service);
    Manager::forceOutputActivation();
    updateOutput(service);
    if (AaConfigTagIsSet(aaTagNetStackIpOnline))
        return;
    selfPrint(Wrn, "%s(): AACONFIG_TAG_NAME_IP_STACK_ONLINE is not set. Set IP statck online", name);
    if (u32 result = AaConfigTagPublicSetU32(aaTagNetStackIpOnline, 1))
        selfPrint(Wrn, "%s(): AACONFIG_TAG_NAME_IP_STACK_ONLINE setting failed, ret=%d", name, result);
}

void handleOwnNid(CSyslogService& service, AaMessage&)
{
    const u32 before = service.ownAddress;
    service.ownAddress = AaSysComSicadGet(AaSysComSicadGetCpid(before), AaSysComGetOwnNid());
    selfPrint(Inf, "%s oldSyscom=0x%X syscomAddress=0x%X", "CSyslogService_HandleOwnNidReadyIndMsg", before,
              service.ownAddress);
    if (!IsMasterNode())
        SetMasterNode(); // the master's id may have been known first
}

void handleCeName(CSyslogService&, AaMessage&)
{
    constexpr char name[] = "CSyslogService_HandleCeNameChangedIndMsg";
    std::string unit = aaTagText(aaTagCeName).value_or("").substr(0, 15);
    if (unit.empty())
        selfPrint(Err, "%s(): cannot get tag value !", name);
    else if (AaConfigTagPublicSetString(aaTagCeName, unit.c_str(), u32(unit.size() + 1)))
        selfPrint(Err, "%s(): cannot set tag value !", name);
}

void handleCpuLoad(CSyslogService& service, AaMessage& request)
{
    const u32 status = request.as<u32>(offsetof(SAaProCeCpuloadSupervisionIndMsg, status));
    service.cpuLoadLevel = status == EAaProOverloadStatus_Overload;
}
