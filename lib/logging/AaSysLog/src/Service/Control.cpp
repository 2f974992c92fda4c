// Changes the levels, the output mode and the filters when R&D parameters change or clients ask for it.
#include "AaConfigRad.h"
#include "AaSeverity.h"
#include "AaSysTimer.h"
#include "AaTagNames.h"
#include "AaTagValues.h"
#include "Devices/IpAddr.h"
#include "Devices/PlainDevices.h"
#include "Handlers.h"
#include "SelfPrint.h"
#include "Storage/StorageLock.h"
#include "Output/OutputMode.h"
#include <cstring>

using namespace aaSysLog::devices;

namespace {

u32 addressOf(const SAaSysLogCtrlParams& settings)
{
    return CSysLogIpAddr_u8TabToU32(settings.udpAddress);
}

bool isControlParametersOk(const SAaSysLogCtrlParams& s)
{
    static constexpr char name[] = "isControlParametersOk";
    auto refuse = [](const char* what, u32 value) {
        selfPrint(Wrn, "%s failed, invalid %s=%d", name, what, value);
        return false;
    };
    auto hasUdpTarget = [&](const char* what) {
        if (addressOf(s) != 0 && s.udpPort != 0)
            return true;
        selfPrint(Wrn,
                  "%s failed, invalid %s settings targetIpAddr=<QOXMCU_65>%d</QOXMCU_65> "
                  "targetPortNumber=%d",
                  name, what, addressOf(s), s.udpPort);
        return false;
    };
    auto hasAddress = [](u32 key, const char* text) {
        bool isSet = AaConfigRadGetValue(key) != 0;
        if (!isSet)
            selfPrint(Wrn, text, name);
        return isSet;
    };
    if (!CSyslogFilter::isValidLevel(s.inputLevel))
        return refuse("inputLevel", s.inputLevel);
    if (!CSyslogFilter::isValidLevel(s.outputLevel))
        return refuse("outputLevel", s.outputLevel);
    switch (s.outputMode) {
    case outputOff:
    case outputDefault:
    case outputConsole:
        return true;
    case outputUdp:
        return hasUdpTarget("udp");
    case outputSic:
        if (s.sicAddress == 0)
            selfPrint(Wrn, "%s failed, invalid msg setting targetSicAddress=0", name);
        return s.sicAddress != 0;
    case outputLocal:
    case outputCompressedLocal:
        if (s.outputMode == outputLocal ? AaConfigTagIsSet(aaTagTimeMaster) : IsMasterNode())
            return hasUdpTarget("Local");
        return hasAddress(radSicAddressLocal, "%s failed, targetSicAddressLocal=0 ");
    case outputRemote:
    case outputCompressedRemote:
        return hasAddress(radSicAddressRemote, "%s failed, SicAddressRemote = 0");
    default:
        return refuse("outputMode", s.outputMode);
    }
}

void setInputLevel(CSyslogService& service, u32 level)
{
    // A client may write back the settings that it has read. This must not end a freeze.
    if (level == service.filter->chosenInputLevel() || !service.filter->setInputLevel(level))
        return;
    CSyslogStorage& storage = *service.storage;
    if (storage.loadLevel != loadTakesInfo || level != Dbg)
        return;
    StorageBusy busy;
    StorageLock lock(storage);
    storage.tellLevel(Inf, "LoadLevel2, Info, Warning, Error and Vip logs will be accepted.");
}

void apply(CSyslogService& service, SAaSysLogCtrlParams& settings)
{
    setInputLevel(service, settings.inputLevel);
    settings.outputLevel = CSyslogFilter::properOutputLevel(settings.inputLevel, settings.outputLevel);
    service.filter->setOutputLevel(settings.outputLevel);
    outputDeviceManager().updateOutputMode(&settings);
    if (settings.outputMode == outputOff)
        service.output.deactivateAllDevices();
    service.outputMode = settings.outputMode;
    if (service.devicesToWait != SYSLOG_DEVICES_OK)
        selfPrint(Inf, "Startup configuration changed, still waiting devices to be ready");
}

SAaSysLogCtrlParams settingsOfRads()
{
    SAaSysLogCtrlParams settings{};
    settings.inputLevel = AaConfigRadGetValue(radInputLevel);
    settings.outputLevel = AaConfigRadGetValue(radOutputLevel);
    settings.outputMode = AaConfigRadGetValue(radOutputMode);
    CSysLogIpAddr_u32ToU8Tab(settings.udpAddress, AaConfigRadGetValue(radUdpAddress));
    settings.udpPort = AaConfigRadGetValue(radUdpPort);
    settings.sicAddress = AaConfigRadGetValue(radSicAddress);
    return settings;
}

// Several changes in a row are applied together, one second after the last.
void startRadWait(CSyslogService& service)
{
    constexpr char name[] = "CSyslogService_HandleRadChangeNotifMsg";
    constexpr u32 settleTime = 1000000;
    if (service.radWaitTimer == 0) {
        if (u32 result = aaSyslogStartTimer(service.radWaitTimer, RAD_PARAMETER_WAIT_IND_MSG, settleTime,
                                            service.ownAddress))
            selfPrint(Wrn, "%s Failed in AaSysTimermCreate ret=%d", name, result);
    } else if (u32 result = AaSysTimerReset(service.radWaitTimer, settleTime)) {
        selfPrint(Wrn, "%s Failed in AaSysTimerReset ret=%d", name, result);
    }
}

} // namespace

SAaSysLogCtrlParams aaSyslogSettings(const CSyslogService& service)
{
    constexpr char name[] = "CSyslogService_GetControlParameters";
    SAaSysLogCtrlParams settings{};
    settings.inputLevel = service.filter->chosenInputLevel();
    settings.outputLevel = service.filter->outputLevel;
    settings.outputMode = service.outputMode;
    Device* device = outputDeviceManager().outputDevice();
    switch (u32 variant = outputDeviceManager().getDeviceVariant()) {
    case EVariant_Sic:
    case EVariant_CompressedSic:
        if (auto* sic = dynamic_cast<DeviceSic*>(device))
            settings.sicAddress = sic->getTargetSicAddress();
        else
            selfPrint(Err, "%s(): Not found EVariant_Sic device", name);
        break;
    case EVariant_Udp:
    case EVariant_CompressedUdp:
        if (auto* udp = dynamic_cast<DeviceUdp*>(device)) {
            CSysLogIpAddr_u32ToU8Tab(settings.udpAddress, udp->getAddress().ipv4());
            settings.udpPort = udp->getPort();
        } else {
            selfPrint(Err, "%s(): Not found EVariant_Udp device", name);
        }
        break;
    case EVariant_NoOutput:
        selfPrint(Inf, "%s(): Output mode disabled. Prints won't be forwarded out.", name);
        break;
    default:
        selfPrint(Wrn, "%s Invalid deviceVariant=%u", name, variant);
    }
    return settings;
}

void aaSyslogApplySoon(CSyslogService& service, const SAaSysLogCtrlParams& settings)
{
    service.wantedSettings = settings;
    startRadWait(service);
}

void handleControlsSet(CSyslogService& service, AaMessage& request)
{
    selfPrint(Dbg, "%s():AASYSLOG_CONTROLS_SET_REQ_MSG", "CSyslogService_HandleControlsSetReqMsg");
    auto settings = request.as<SAaSysLogCtrlParams>();
    const bool isOk = isControlParametersOk(settings);
    if (isOk) {
        apply(service, settings);
        const bool isFromClient = AaSysComSicadGetCpid(request.sender()) != AASYSLOG_CPID;
        const bool hasTarget = settings.outputMode == outputUdp || settings.outputMode == outputSic;
        service.clientTarget = isFromClient && hasTarget ? std::optional(settings) : std::nullopt;
    }
    request
        .replyWith(AASYSLOG_CONTROLS_SET_RESP_MSG,
                   SAaSysLogCtrlResp{isOk ? 0u : 2u, aaSyslogSettings(service)})
        .send();
}

void handleControlsGet(CSyslogService& service, AaMessage& request)
{
    request.replyWith(AASYSLOG_CONTROLS_GET_RESP_MSG, SAaSysLogCtrlResp{0, aaSyslogSettings(service)}).send();
}

void handleLegacy(CSyslogService&, AaMessage& request)
{
    struct {
        u32 status;
        u8 zero[68];
    } answer{1, {}};
    request.replyWith(AASYSLOG_LEGACY_RESP_MSG, answer).send();
}

// Handles the response to the request that the service sends itself when R&D parameters have changed.
void handleControlsSetAnswer(CSyslogService& service, AaMessage& request)
{
    const u32 status = request.as<u32>();
    selfPrint(Dbg, "AASYSLOG_CONTROLS_SET_RESP_MSG {status=%d}", status);
    if (request.sender() != service.ownAddress)
        return;
    auto name = [](u32 key) {
        const char* text = AaConfigRadGetTagString(key);
        return text ? text : "";
    };
    if (status == 0) {
        auto value = AaConfigRadGetValue;
        selfPrint(Inf,
                  "R&D parameter settings SUCCESS: %s=%d %s=%d %s=%d %s=<QOXMCU_65>0x%X</QOXMCU_65> %s=%d "
                  "%s=0x%X",
                  name(radInputLevel), value(radInputLevel), name(radOutputLevel), value(radOutputLevel),
                  name(radOutputMode), value(radOutputMode), name(radUdpAddress), value(radUdpAddress),
                  name(radUdpPort), value(radUdpPort), name(radSicAddress), value(radSicAddress));
        return;
    }
    selfPrint(Inf, "R&D parameter settings FAILED, old configuration will be set to AaConfig");
    const u32 levels[][2] = {{radInputLevel, service.filter->chosenInputLevel()},
                             {radOutputLevel, service.filter->outputLevel}};
    for (auto [key, level] : levels)
        if (AaConfigRadGetValue(key) != level)
            AaConfigRadSetValue(key, level);
}

void handleFilterAdd(CSyslogService& service, AaMessage& request)
{
    static constexpr const char* names[] = {"NotValid", "Debug", "Info",    "Warning",
                                            "Error",    "Vip",   "NoPrints"};
    auto wanted = request.as<SAaSysLogFilterAddReq>();
    const bool isAdded =
        service.filter->addSpecialWatch(wanted.euId, wanted.inputLevel, wanted.outputLevel) > 0;
    if (isAdded)
        selfPrint(Inf, "Added process specifig filter: euid=0x%X input=%s output=%s", wanted.euId,
                  names[wanted.inputLevel], names[wanted.outputLevel]);
    request
        .replyWith(AASYSLOG_PROCESS_FILTER_ADD_RESP_MSG,
                   SAaSysLogFilterAddResp{!isAdded, wanted.euId, wanted.inputLevel, wanted.outputLevel})
        .send(service.ownAddress);
}

void handleFilterRemoveAll(CSyslogService& service, AaMessage& request)
{
    service.filter->removeAllSpecialWatches();
    selfPrint(Inf, "Removed all process specifig filters");
    request.replyWith(AASYSLOG_PROCESS_FILTER_REMOVE_ALL_RESP_MSG, u32(0)).send(service.ownAddress);
}

void handleRadChange(CSyslogService& service, AaMessage& request)
{
    constexpr char name[] = "CSyslogService_HandleRadChangeNotifMsg";
    const u32 key = request.as<u32>(), value = request.as<u32>(4);
    selfPrint(Dbg, "AACONFIG_RAD_CHANGE_NOTIF_MSG {tag=0x%X value=%d}", key, value);
    if (key == radRemoteServerMode) {
        if (IsMasterNode())
            selfPrint(Dbg, "%s: on master ignore ERadQox_AaSysLogRemoteServerMode change", name);
        else if (value != 0)
            outputDeviceManager().activateRemoteSysLogServerSlave();
        else
            outputDeviceManager().deactivateRemoteSysLogServerSlave();
    } else if (key == radSubstringSearchEnabled || key == radSubstringSearchActive) {
        handleSubstringSearchRad(service, key, value);
        selfPrint(Inf, "%s: AaSysLog substring search parameters were changed", name);
    } else {
        startRadWait(service);
    }
}

void handleRadWait(CSyslogService& service, AaMessage&)
{
    selfPrint(Dbg, "RAD_PARAMETER_WAIT_IND_MSG");
    service.radWaitTimer = 0;
    const auto settings = std::exchange(service.wantedSettings, {}).value_or(settingsOfRads());
    selfPrint(Inf, "%s: AASYSLOG_CONTROLS_SET_REQ_MSG created",
              "CSyslogService_HandleRadParameterWaitIndMsg");
    AaMessage::with(AASYSLOG_CONTROLS_SET_REQ_MSG, settings, service.ownAddress).send(service.ownAddress);
}

static void stopFreezeTimer(CSyslogService& service)
{
    if (const u32 timer = std::exchange(service.freezeTimer, 0))
        AaMessage(AaSysTimermDelete(timer));
}

void aaSyslogFreeze(CSyslogService& service)
{
    constexpr u32 longestFreeze = 120'000'000;
    service.filter->freezeInput();
    stopFreezeTimer(service);
    if (const u32 result = aaSyslogStartTimer(service.freezeTimer, AASYSLOG_RUNTIME_UNFREEZE_REQ_MSG,
                                              longestFreeze, service.ownAddress))
        selfPrint(Wrn, "%s Failed in AaSysTimermCreate ret=%d", __func__, result);
}

void aaSyslogUnfreeze(CSyslogService& service)
{
    stopFreezeTimer(service);
    service.filter->restoreInput();
}

void handleFreeze(CSyslogService& service, AaMessage&)
{
    aaSyslogFreeze(service);
}

void handleUnfreeze(CSyslogService& service, AaMessage&)
{
    if (service.filter->inputLevel == EAaSysLogSeverityLevel_Off)
        aaSyslogUnfreeze(service);
    else
        selfPrint(Wrn, "%s: Runtime wasn't frozen, ignoring freeze request",
                  "CSyslogService_HandleRuntimeUnfreezeReqMsg");
}
