// The EU of the logging service. It handles one message at a time with the service lock held. The consumer
// and the receivers use the same lock.
#include "ConfigurationBroker.h"
#include "AaServiceShutdown.h"
#include "AaTagValues.h"
#include "Collection/RuntimeLog.h"
#include "System/SystemLog.h"
#include "Postmortem/Postmortem.h"
#include "Receivers/Receivers.h"
#include "AaSysComServer.h"
#include "AaAssert.h"
#include "AaConfigRad.h"
#include "AaPro.h"
#include "AaProLoad.h"
#include "AaSeverity.h"
#include "AaStartupMode.h"
#include "AaSysMb.h"
#include "Consumer/LogConsumer.h"
#include "Handlers.h"
#include "SelfPrint.h"
#include "Output/ActiveDevices.h"
#include <unistd.h>

using namespace aaSysLog;

namespace {

AaStopOrder stopOrder;
constexpr u32 maximumInterruptPrints = 100;
pthread_mutex_t syslogServiceMutex = PTHREAD_MUTEX_INITIALIZER;

struct Row {
    u16 id;
    u32 least; // bytes of payload
    Handler* handle;
};
constexpr Row rows[] = {
    {AASYSLOG_CONTROLS_SET_REQ_MSG, sizeof(SAaSysLogCtrlParams), handleControlsSet},
    {AASYSLOG_CONTROLS_SET_RESP_MSG, 4, handleControlsSetAnswer},
    {AASYSLOG_CONTROLS_GET_REQ_MSG, 0, handleControlsGet},
    {AASYSLOG_PROCESS_FILTER_ADD_REQ_MSG, sizeof(SAaSysLogFilterAddReq), handleFilterAdd},
    {AASYSLOG_PROCESS_FILTER_REMOVE_ALL_REQ_MSG, 0, handleFilterRemoveAll},
    {AASYSLOG_LEGACY_REQ_MSG, 0, handleLegacy},
    {AACONFIG_RAD_CHANGE_NOTIF_MSG, 8, handleRadChange},
    {AASYSLOG_RUNTIME_LOG_REQ_MSG, 0, handleRuntimeLogReqMsg},
    {AASYSLOG_PRINT_DUMP_IND_MSG, 1, handlePrintDump},
    {AAPRO_CPU_LOAD_SUPERVISION_IND_MSG, 8, handleCpuLoad},
    {AASYSLOG_START_RAMDISK_REQ_MSG, 0, handleStartRamDisk},
    {AASYSLOG_STOP_RAMDISK_REQ_MSG, 0, handleStopRamDisk},
    {SYSCOM_FULLY_READY_IND_MSG, 0, handleSysComReady},
    {FILE_SYSTEM_READY_IND_MSG, 0, handleFileSystemReady},
    {DEVICE_READY_TIMEOUT_MSG, 0, handleDeviceReadyTimeout},
    {AASYSLOG_PRINT_IND_MSG, offsetof(SAaSysLogPrintInd, text) + 1, handleInterruptPrint},
    {OWN_NID_READY_IND_MSG, 0, handleOwnNid},
    {STARTUP_LOG_TIMEOUT_IND_MSG, sizeof(SAaSysLogStartupTimeoutInd), handleStartupLogFull},
    {RAD_PARAMETER_WAIT_IND_MSG, 0, handleRadWait},
    {STARTUP_CONFIG_READY_IND_MSG, 0, handleConfigReady},
    {STARTUP_CONFIG_TIMEOUT_IND_MSG, 0, handleConfigTimeout},
    {AASYSLOG_REMOTE_SYSLOG_STREAMING_START_REQ, sizeof(AaSysLogRemoteSyslogStartReq), handleRemoteStart},
    {AASYSLOG_REMOTE_SYSLOG_STREAMING_STOP_REQ_MSG, 0, handleRemoteStop},
    {AASYSLOG_DOMAIN_BUFFER_REGISTER_IND_MSG, 0, handleDomainRegistered},
    {AASYSLOG_PRINT_LZ4_DUMP_IND_MSG, 0, handleLz4Dump},
    {CE_NAME_CHANGED_IND_MSG, 0, handleCeName},
    {AASYSLOG_SUBSTRING_SEARCH_REGISTER_REQ_MSG, 0, stringRegisterReq},
    {AASYSLOG_SUBSTRING_SEARCH_UNREGISTER_REQ_MSG, 0, stringUnregisterReq},
    {AASYSCOM_USER_LIST_RESP_MSG, 0, handleUserList},
    {AASYSLOG_SUBSTRING_SEARCH_FOUND_IND_MSG, 4,
     [](auto&, auto& r) {
         selfPrint(Wrn, "%s: Own registered string ( id = %d ) was found", "CSyslogService_HandleFoundInd",
                   r.template as<u32>());
     }},
    {AASYSLOG_RUNTIME_FREEZE_REQ_MSG, 0, handleFreeze},
    {AASYSLOG_RUNTIME_UNFREEZE_REQ_MSG, 0, handleUnfreeze},
    {AASYSLOG_DEVICE_READY_IND_MSG, 4, handleDeviceReady},
    {AASYSLOG_SYSTEM_TEXT_IND_MSG, 1, handleSystemText},
    {AASYSLOG_SYSTEM_TIME_WINDOW_TIMEOUT_IND_MSG, 4,
     [](auto&, auto& r) { systemPrinting::performDeviceTimeout(r.template as<u32>()); }},
    {AASYSLOG_REGISTER_SYSTEM_FEATURE_BUFFER_REQ_MSG, sizeof(SAaSysLogSystemFeatureReq),
     handleSystemRegistration},
    {AASYSLOG_SYSTEM_PRINT_IND_MSG, offsetof(SAaSysLogSystemPrintInd, line) + 1, handleSystemPrint},
    {AASYSLOG_CONFIGURATION_IND_MSG, 0,
     [](auto&, auto& r) { configurationBroker.handleConfigurationInd(r); }},
    {AASYSLOG_CONFIGURATION_TIMER_IND_MSG, 0, [](auto&, auto&) { configurationBroker.handleConfigTimer(); }},
};

AaServer::Handler locked(CSyslogService& service, Handler* handle)
{
    return [&service, handle](AaMessage& message) {
        const bool wasConfigured = service.configured;
        {
            AaCancelGuard cancel;
            ServiceLock lock;
            handle(service, message);
        }
        aaSyslogWakeConsumer();                   // there may be something to do without a print
        if (!wasConfigured && service.configured) // waits for an answer, so not with the lock held
            AaProCeCpuLoadSupervisionRegister(95, 5, EAaProMeasurementType_Total, 0, service.ownAddress);
    };
}

void handleMessages(CSyslogService& service)
{
    static constexpr char name[] = "CSyslogService_MessageDispatcher";
    std::vector<AaServer::Row> table;
    for (const Row& row : rows)
        table.push_back({row.id, row.least, locked(service, row.handle)});
    bool isStopping = false;
    table.push_back(
        {AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, 0, [&](AaMessage&) { isStopping = stopOrder.take(); }});
    AaServer server(selfPrint, name, std::move(table));
    server.onUnknown = [](AaMessage& message) {
        selfPrint(Wrn, "%s: received an unknown message msgId=0x%X sender=0x%X", name, message.id(),
                  message.sender());
    };
    while (!isStopping && server.serve(aaSyslogWatchSearches())) {
    }
}

void registerAddresses(CSyslogService& service)
{
    constexpr char name[] = "CSyslogServiceThread";
    if (AaSysComEuUserRegister(AASYSLOG_CPID) == AASYSLOG_CPID)
        service.ownAddress = aaSyslogLocalAddress();
    else
        selfPrint(Err, "%s(): AaSysLogUserRegister failed (%d), can not continue", name, 0);
    if (AaSysComEuUserRegister(AASYSLOG_ROUTER_CPID) != AASYSLOG_ROUTER_CPID)
        selfPrint(Wrn, "%s(): AASYSLOG_ROUTER_CPID register failed", name);
    if (u32 result = AaSysMbSubscribe(AASYSLOG_DEVICE_READY_IND_MSG, aaSyslogLocalAddress(),
                                      EAaSysMbSubsMode_All, EAaSysMbZone_Global))
        selfPrint(Err, "%s: OUT FAILED in AaSysMbSubscribe on message 0x%X ret code: %d", name,
                  AASYSLOG_DEVICE_READY_IND_MSG, result);
    if (AaSysComGetOwnNid() == 0)
        selfPrint(Inf, "%s: AaSysComGetOwnNid is 0, direct udp disabled", name);
}

void startDumpReceiver(CSyslogService& service)
{
    const bool isOn = !AaStartupRatModeEnabled() && AaConfigRadGetValue(radSocketRxBufferSize) != 0;
    selfPrint(Inf, "%s: Receiver %s!", "CSyslogServiceThread", isOn ? "enabled" : "disabled");
    if (isOn)
        aaSyslogDumpReceiverStart(&service);
}

u32 serve(void* argument)
{
    constexpr char name[] = "CSyslogServiceThread";
    CSyslogService& service = *static_cast<CSyslogService*>(argument);
    service.running = 1;
    service.euId = AaProEuCurrent();
    AaSysLogWaitForOtherServices();
    AaSysComMsgQueueCreate();
    registerAddresses(service);
    SetMasterNode();
    AaSysLogRegisterEventStartupConfigReady();
    aaSyslogStartConfigTimer(service);
    AaSysLog_StartConsumerThread(&service);
    startDumpReceiver(service);
    AaConfigTagSetU32(aaTagLogReady, 1);

    handleMessages(service);
    selfPrint(Inf, "%s: shutting down system devices", "CSyslogService_HandleShutdownReqMsg");
    systemPrinting::shutdownSystemDevices();
    aaSyslogDumpReceiverStop();
    configurationBroker.stop();
    selfPrint(Inf, "%s: OUT SUCCEEDED", name);
    service.running = 0;
    return 0;
}

// Waits until the prints that were stored before the node's stop are in its log.
void waitForLastPrints(CSyslogService& service)
{
    for (int i = 0; i < 50 && service.configured && service.storage->count() != 0; ++i)
        usleep(10000);
}

} // namespace

u32 aaSyslogLocalAddress()
{
    return AaSysComSicadGet(AASYSLOG_CPID, AASYSCOM_NODE_LOCAL);
}

void aaSyslogSendToSelf(CSyslogService& service, u16 id)
{
    AaMessage::create(id, 0, service.ownAddress).send(service.ownAddress);
}

CSyslogService& aaSyslogService()
{
    static CSyslogService* service = new CSyslogService;
    return *service;
}

void CSyslogService::construct(CSyslogStorage* defaultStorage, CSyslogFilter* nodeFilter,
                               CSyslogPrint* defaultPrint)
{
    storage = defaultStorage;
    filter = nodeFilter;
    print = defaultPrint;
    AaSyslogService_SetMaxNumberPrintI_Messages(maximumInterruptPrints);
    aaSysLog::devices::Manager::awaitOutput();
    handleSystemPostmortemsProcess();
    systemPrinting::activateSystemLog();
}

u32 CSyslogService::start(const char* euName, u32 stackSize, u32 priority)
{
    TAaProEuId eu;
    u32 result = AaProEuCreateAndStart(&eu, euName, serve, stackSize, priority, this, 0);
    if (result != EAaProEuRetVal_NoError)
        selfPrint(Err, "%s(): AaProEuCreateAndStart returned=%d Syslog is not operational!",
                  "CSyslogService_Start", result);
    return result;
}

void CSyslogService::stop()
{
    constexpr char name[] = "CSyslogService_Stop";
    stopOrder.give();
    AaMessage::create(AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, 0, aaSyslogLocalAddress())
        .send(aaSyslogLocalAddress());
    for (int i = 0; i < 300 && running != 0; ++i)
        usleep(10000);
    if (running == 0)
        selfPrint(Inf, "%s: OUT SUCCEEDED CSyslogServiceThread disabled", name);
    else
        selfPrint(Wrn, "%s: OUT FAILED to stop CSyslogServiceThread", name);
    waitForLastPrints(*this);
}

pthread_mutex_t* AaSysLogService_GetMutex()
{
    return &syslogServiceMutex;
}
void AaSysLogLockLogConsumer()
{
    AA_ASSERT(pthread_mutex_lock(&syslogServiceMutex) == 0);
}
void AaSysLogUnlockLogConsumer()
{
    AA_ASSERT(pthread_mutex_unlock(&syslogServiceMutex) == 0);
}
