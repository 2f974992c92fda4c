// The daemon's EU that serves the requests of both interfaces, one at a time.
#include "AaMessage.h"
#include "AaReport.h"
#include "AaSysDispatcher.h"
#include "AaSysTimeShared.h"
#include "Ntpd/Judge.h"

namespace sntp {
namespace {

struct Service {
    Configuration configuration;
    Runs runs{configuration};
    Judge judge{configuration, runs};
    bool isNewConfigurationSet = false;
};

Service& service()
{
    static Service& one = *new Service;
    return one;
}

u32 status()
{
    const Service& s = service();
    return s.configuration.servers.empty() ? EAaSNTPStatus_NotConfigured
           : s.runs.isRunning()            ? EAaSNTPStatus_Running
           : s.isNewConfigurationSet       ? EAaSNTPStatus_NewConfiguration
                                           : EAaSNTPStatus_Stopped;
}

EAaSNTPRetVal configure(const SAaSNTPConfiguration& request)
{
    const std::optional<Configuration> checked = Configuration::from(request);
    if (!checked)
        return EAaSNTPRetVal_Invalid;
    service().configuration = *checked;
    service().isNewConfigurationSet = true;
    restartOnOffsetCounter = 0;
    print.dbg("%s: call AaSNTPCreateNtpConfig", "ConfigureImpl");
    return checked->writeFiles() ? EAaSNTPRetVal_Ok : EAaSNTPRetVal_SystemError;
}

EAaSNTPRetVal startAnew()
{
    const EAaSNTPRetVal result = service().judge.restart();
    if (result == EAaSNTPRetVal_Ok)
        service().isNewConfigurationSet = false;
    return result;
}

EAaSNTPRetVal AaSNTPConfigureAndStartHandler(const SAaSNTPConfiguration& request)
{
    if (const EAaSNTPRetVal error = configure(request)) {
        print.err("%s: OUT FAILED Configuration Error !!!", __func__);
        return error;
    }
    const EAaSNTPRetVal result = startAnew();
    print.inf("%s: OUT, returned: %d", __func__, result);
    return result;
}

// The handlers of the table. Each returns the response.

u32 baseConfigureAndStart(const AaMessage& message)
{
    constexpr auto* function = "AaSNTPBaseConfigureAndStartMsgHandler";
    auto request = message.as<SAaSNTPConfiguration>();
    if (message.size() < sizeof request) {
        print.err("%s: Payload receive error AaSysComMsgGetPayload", function);
        return EAaSNTPRetVal_Invalid;
    }
    print.inf("%s: using 0.0.0.0 for dvqInternalNtpIPAddress", function);
    aaCopyText(request.dvqInternalNtpIPAddress, noAddress);
    if (!Address(textOf(request.pathIPAddress))) // otherwise ntpd's files could contain it later
        aaCopyText(request.pathIPAddress, noAddress);
    return AaSNTPConfigureAndStartHandler(request);
}

SAaSNTPStatesResp baseStates(const AaMessage&)
{
    const Verdict verdict = service().judge.look();
    return {verdict.result, 0, verdict.states};
}

u32 start(const AaMessage&)
{
    if (service().configuration.servers.empty())
        return EAaSNTPRetVal_NotConfigured;
    if (service().runs.isRunning())
        return EAaSNTPRetVal_AlreadyRunning;
    return startAnew();
}

u32 stop(const AaMessage&)
{
    return service().judge.stop();
}

u32 tellStatus(const AaMessage&)
{
    return status();
}

u32 configureSylk(const AaMessage& message)
{
    const auto request = message.as<SAaSNTPConfigureSylkReq>();
    if (message.size() < sizeof request)
        return EAaSNTPRetVal_Invalid;
    SAaSNTPConfiguration whole = {.pathDscp = i32(request.pathDscp)};
    std::string internal = textOf(request.internalAddress);
    if (!Address(internal)) {
        print.wrn("dvqInternalNtpIPAddress not valid or not passed to configuration MSG, using 0.0.0.0");
        internal = noAddress;
    }
    aaCopyText(whole.dvqInternalNtpIPAddress, internal.c_str());
    aaCopyText(whole.pathIPAddress, textOf(request.path).c_str());
    for (const auto& field : request.servers)
        if (const std::string server = textOf(field); server != noAddress)
            aaCopyText(whole.externalNtpServers[whole.numOfExternalNtpServers++], server.c_str());
    if (whole.numOfExternalNtpServers == 0) {
        print.inf("AaSNTP: all ntp server 0.0.0.0");
        return EAaSNTPRetVal_Ok;
    }
    return status() == EAaSNTPStatus_Running ? AaSNTPConfigureAndStartHandler(whole) : configure(whole);
}

SAaSNTPServerIpResp serverIp(const AaMessage&)
{
    SAaSNTPServerIpResp response = {"0.0.0.0", EAaSNTPRetVal_NoSyncServer};
    const std::optional<Reading> reading = AaSNTPGetPeerStatus(service().configuration);
    if (!reading) {
        response.result = EAaSNTPRetVal_QueryFailed;
        print.err("AaSNTPGetPeerStatus: returned error ret=%d", response.result);
    } else if (reading->followed()) {
        response.result = EAaSNTPRetVal_Ok;
        if (reading->refid.empty())
            print.wrn("%d serverIp returned from AaSNTPNonBaseGetServerIpHandler is empty", response.result);
        else
            aaCopyText(response.serverIp, reading->refid.c_str());
    }
    return response;
}

SAaSNTPPeersStatusResp peersStatus(const AaMessage&)
{
    SAaSNTPPeersStatusResp response = {};
    SAaSNTPPeersStatus& peers = response.status;
    if (aaSysTimeShared.gpsInUse && (peers.ntpNotInUse = *aaSysTimeShared.gpsInUse))
        return response;
    const Verdict verdict = service().judge.look();
    if ((response.result = verdict.result))
        return response;
    peers.numOfPeers = u32(verdict.states.numOfServers);
    for (u32 i = 0; i < peers.numOfPeers; ++i) {
        const SAaSNTPServerState& server = verdict.states.servers[i];
        peers.peerStatus[i] = {server.state == EAaSNTPState_InSync, server.state != EAaSNTPState_NotOk};
        aaCopyText(peers.peerStatus[i].ipAddress, server.address);
    }
    return response;
}

struct Row {
    TAaSysComMsgId id;
    const char* name;
    bool isOfBase;
    std::optional<u32> inOtherMode; // the response in the other mode; none: no response
    void (*serve)(const Row&, const AaMessage&);
};

u32& resultOf(u32& response)
{
    return response;
}
u32& resultOf(auto& response)
{
    return response.result;
}

template <auto handler>
void answer(const Row& row, const AaMessage& request)
{
    constexpr auto* eu = "AaSNTPMsgThread";
    print.inf("%s: handling message %s", eu, row.name);
    decltype(handler(request)) response = {};
    if (row.isOfBase == bool(AaSNTPIsBaseInUse())) {
        response = handler(request);
        print.dbg("%s: handler of %s returned ret=%d", eu, row.name, resultOf(response));
    } else {
        if (row.isOfBase)
            print.wrn("%s: %s disregarded. Message dropped due to NOT BASE in use.", eu, row.name);
        else
            print.wrn("%s disregarded. Message dropped due to base in use.", row.name);
        if (!row.inOtherMode)
            return;
        if constexpr (requires { response.serverIp; })
            aaCopyText(response.serverIp, noAddress);
        resultOf(response) = *row.inOtherMode;
    }
    if (!AaMessage::with(row.id + 1, response, request.sender()).send(serviceAddress))
        print.err("%s: Payload create error AaSysComMsgGetPayload", eu);
}

void noteExit(const Row& row, const AaMessage&)
{
    print.inf("%s: handling message %s", "AaSNTPMsgThread", row.name);
    service().runs.goOn();
}

#define NAMED(id) id, #id
constexpr u32 refused = EAaSNTPRetVal_NotSupported;
constexpr Row rows[] = {
    {NAMED(AASNTP_BASE_CONFIGUREANDSTART_REQ_MSG), true, refused, answer<baseConfigureAndStart>},
    {NAMED(AASNTP_BASE_STATES_REQ_MSG), true, {}, answer<baseStates>},
    {NAMED(AASNTP_BASE_STOP_REQ_MSG), true, {}, answer<stop>},
    {NAMED(AASNTP_BASE_ONESHOT_EXITSTATUS_NOTIF_MSG), true, {}, noteExit},
    {NAMED(AASNTP_BASE_NTPD_EXITSTATUS_NOTIF_MSG), true, {}, noteExit},
    {NAMED(AASNTP_START_REQ_MSG), false, refused, answer<start>},
    {NAMED(AASNTP_STOP_REQ_MSG), false, refused, answer<stop>},
    {NAMED(AASNTP_STATUS_REQ_MSG), false, EAaSNTPRetVal_NotRunning, answer<tellStatus>},
    {NAMED(AASNTP_CONFIGURE_SYLK_REQ_MSG), false, refused, answer<configureSylk>},
    {NAMED(AASNTP_GET_SERVER_IP_REQ_MSG), false, refused, answer<serverIp>},
    {NAMED(AASNTP_GET_PEERS_STATUS_REQ_MSG), false, refused, answer<peersStatus>},
};

void* AaSNTPMsgHandler(void** handle)
{
    const AaMessage message(std::exchange(*handle, nullptr));
    if (const Row* row = std::ranges::find(rows, message.id(), &Row::id); row != std::end(rows))
        row->serve(*row, message);
    else
        print.err("%s: IN - Unknown message id = %u for AaSNTPMsgThread, no handler found.", __func__,
                  message.id());
    return nullptr;
}

void AaSNTPMsgThreadInit(void*)
{
    print.dbg("%s: IN - AaSNTPMsgThread creating as SysDispatcher instance", __func__);
}

} // namespace

void createServiceEu()
{
    constexpr u16 cpid = AASNTP_CPID;
    constexpr u32 stackSize = 4096, priority = 10;
    SAaSysDispatcherInstance* eu = AaSysDispatcherSicEuCreate(
        1, &cpid, "AaSNTPMsgThread", stackSize, priority, AaSNTPMsgThreadInit, nullptr, AaSNTPMsgHandler);
    if (!eu)
        return print.err("%s: AaSysDispatcherSicEuCreate: create failed AaSNTPSysDispatcherInstance=GLO_NULL",
                         __func__);
    SSysDispatcherSicHandler handlers[std::size(rows)];
    std::ranges::transform(rows, handlers, [](const Row& row) {
        return SSysDispatcherSicHandler{row.id, AaSNTPMsgHandler};
    });
    if (const u32 error = AaSysDispatcherSicBind(eu, cpid, std::size(handlers), handlers)) {
        print.err("%s: AaSysDispatcherSicBind failed. Error starting AaSNTPMsgThread. statusSicBind=%d",
                  __func__, error);
        aaReport(aaCodeServiceStart, "AaSysDispatcherSicBind failed. Error starting AaSNTPMsgThread");
    } else {
        print.inf("%s: AaSysDispatcherSicBind cpid(0x%x)", __func__, cpid);
    }
}

} // namespace sntp
