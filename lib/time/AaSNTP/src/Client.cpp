// The API, for any process. Each function checks the mode and asks the service EU.
#include "AaSysComAsk.h"
#include "Service.h"

using namespace sntp;

namespace {

enum class Mode { Base, Older };

// Returns 0 when the call is allowed.
EAaSNTPRetVal refusal(Mode needed, const char* function,
                      EAaSNTPRetVal inOtherMode = EAaSNTPRetVal_NotSupported)
{
    if (!AaSNTPIsEeActive())
        return EAaSNTPRetVal_NotStarted;
    const bool isBase = AaSNTPIsBaseInUse();
    if (isBase == (needed == Mode::Base))
        return EAaSNTPRetVal_Ok;
    print.wrn(isBase ? "%s: API not supported! BASE is in use!" : "%s: API not supported!", function);
    return inOtherMode;
}

struct Question {
    const char* function;
    Mode mode;
    TAaSysComMsgId id;
    u32 withoutAnswer;
    u32 withoutQueue = EAaSNTPRetVal_SystemError;
};

// Returns the result. Answer is the type of the response: the result alone, or a struct that contains it.
template <class Answer = u32>
u32 ask(const Question& question, const void* payload = nullptr, u32 size = 0, Answer* answer = nullptr)
{
    constexpr u32 basePatienceUs = 15'000'000, olderPatienceUs = 10'000'000;
    const bool isBase = question.mode == Mode::Base;
    const AaAsker asker;
    if (!asker) {
        print.err("%s:AaSysComMsgQueueCreate failed", question.function);
        return question.withoutQueue;
    }
    print.inf(isBase ? "%s: IN sicad=0x%x " : "%s - 0x%x ", question.function, asker.address());
    AaMessage request = AaMessage::create(question.id, size, serviceAddress);
    if (request && payload)
        memcpy(request.payload(), payload, size);
    const AaMessage response = asker.ask(std::move(request), isBase ? basePatienceUs : olderPatienceUs);
    u32 result = question.withoutAnswer;
    if (response.size() < sizeof(Answer)) {
        if (isBase)
            print.wrn("%s: no response from Daemon thread", question.function);
        else
            print.wrn("no response from Daemon thread");
    } else if constexpr (std::is_class_v<Answer>) {
        *answer = response.as<Answer>();
        result = answer->result;
    } else {
        result = response.as<u32>();
    }
    print.inf(isBase ? "%s: OUT sicad=0x%x" : "%s - 0x%x exit", question.function, asker.address());
    return result;
}

const char* internalServer(const char* function)
{
    return refusal(Mode::Base, function) ? nullptr : "192.168.255.1";
}

} // namespace

EAaSNTPRetVal AaSNTPBaseConfigureAndStart(const SAaSNTPConfiguration* configuration)
{
    if (!configuration) {
        print.err("%s: No configuration data !!! config=GLO_NULL", __func__);
        return EAaSNTPRetVal_Invalid;
    }
    SAaSNTPConfiguration request = *configuration;
    if (!Address(textOf(request.pathIPAddress))) {
        print.wrn("%s: pathIPAddress not passed to configuration or not valid!", __func__);
        aaCopyText(request.pathIPAddress, noAddress);
    }
    print.inf("%s: using 0.0.0.0 for dvqInternalNtpIPAddress", __func__);
    aaCopyText(request.dvqInternalNtpIPAddress, noAddress);
    return ask({__func__, Mode::Base, AASNTP_BASE_CONFIGUREANDSTART_REQ_MSG, EAaSNTPRetVal_NotRunning},
               &request, sizeof request);
}

EAaSNTPRetVal AaSNTPBaseStates(SAaSNTPStates* states)
{
    if (!states) {
        print.err("%s: pointer to SAaSNTPStates is NULL", __func__);
        return EAaSNTPRetVal_Invalid;
    }
    SAaSNTPStatesResp answer = {};
    const u32 result = ask({__func__, Mode::Base, AASNTP_BASE_STATES_REQ_MSG, EAaSNTPRetVal_NotRunning},
                           nullptr, sizeof(u32), &answer);
    *states = answer.states;
    return result;
}

EAaSNTPRetVal AaSNTPBaseStop(void)
{
    return ask({__func__, Mode::Base, AASNTP_BASE_STOP_REQ_MSG, EAaSNTPRetVal_NotRunning}, nullptr,
               sizeof(u32));
}

const char* AaSNTPBaseGetSyncSourceAddress(u32 source, u32 variant)
{
    constexpr const char* ofSourceZero[] = {"127.127.28.1", "127.127.28.3"};
    constexpr const char* ofTheOthers[] = {"127.127.28.4", "127.127.28.5", "127.127.28.1", "127.127.28.2",
                                           "127.127.28.3"};
    if (source == 0)
        return variant < std::size(ofSourceZero) ? ofSourceZero[variant] : nullptr;
    return source <= std::size(ofTheOthers) ? ofTheOthers[source - 1] : nullptr;
}

EAaSNTPRetVal AaSNTPNonBaseConfigureSylk(const char* path, u32 pathDscp, const char* server1,
                                         const char* server2, const char* server3,
                                         const char* internalAddress)
{
    if (!path || !server1 || !server2 || !server3) {
        print.err("%s: Addresses are NULL", __func__);
        return EAaSNTPRetVal_Invalid;
    }
    if (!internalAddress || !Address(internalAddress)) {
        print.err("%s: dvqInternalNtpIPAddress not passed to configuration or not valid!", __func__);
        internalAddress = noAddress;
    }
    SAaSNTPConfigureSylkReq request = {.pathDscp = pathDscp};
    aaCopyText(request.path, path);
    aaCopyText(request.servers[0], server1);
    aaCopyText(request.servers[1], server2);
    aaCopyText(request.servers[2], server3);
    aaCopyText(request.internalAddress, internalAddress);
    return ask({__func__, Mode::Older, AASNTP_CONFIGURE_SYLK_REQ_MSG, EAaSNTPRetVal_Invalid}, &request,
               sizeof request);
}

EAaSNTPRetVal AaSNTPNonBaseStart(u32 unused)
{
    return ask({__func__, Mode::Older, AASNTP_START_REQ_MSG, EAaSNTPRetVal_Invalid}, &unused, sizeof unused);
}

EAaSNTPRetVal AaSNTPNonBaseStop(void)
{
    return ask({__func__, Mode::Older, AASNTP_STOP_REQ_MSG, EAaSNTPRetVal_Invalid});
}

u32 AaSNTPNonBaseStatus(void)
{
    return ask({__func__, Mode::Older, AASNTP_STATUS_REQ_MSG, EAaSNTPStatus_NotConfigured,
                EAaSNTPStatus_NotConfigured});
}

EAaSNTPRetVal AaSNTPNonBaseGetServerIp(char* address)
{
    if (!address)
        return EAaSNTPRetVal_Invalid;
    SAaSNTPServerIpResp answer = {.serverIp = "0.0.0.0"};
    const u32 result = ask({"AaSNTPNonBaseGetServerIpAddress", Mode::Older, AASNTP_GET_SERVER_IP_REQ_MSG,
                            EAaSNTPRetVal_NoResponse},
                           nullptr, 0, &answer);
    aaCopyText(address, AASNTP_SHORT_ADDRESS_SIZE, answer.serverIp);
    return result;
}

EAaSNTPRetVal AaSNTPNonBaseGetPeersStatus(SAaSNTPPeersStatus* status)
{
    if (!status) {
        print.err("%s: status=GLO_NULL", __func__);
        return EAaSNTPRetVal_Invalid;
    }
    SAaSNTPPeersStatusResp answer = {};
    const u32 result = ask({__func__, Mode::Older, AASNTP_GET_PEERS_STATUS_REQ_MSG, EAaSNTPRetVal_NoResponse},
                           nullptr, 0, &answer);
    *status = answer.status;
    print.dbg("status.ntpNotInUse = %d", status->ntpNotInUse);
    print.dbg("status.numOfPeers = %d", status->numOfPeers);
    for (u32 i = 0; i < status->numOfPeers && i < AASNTP_MAX_SERVERS; ++i) {
        const SAaSNTPPeerStatus& peer = status->peerStatus[i];
        print.dbg("status.peerStatus[%d].inSync = %d", i, peer.inSync);
        print.dbg("status.peerStatus[%d].accessible = %d", i, peer.accessible);
        print.dbg("status.peerStatus[%d].ipAddress = " MARKED("%s"), i, textOf(peer.ipAddress).c_str());
    }
    return result;
}

EAaSNTPRetVal AaSNTPConfigure(void)
{
    if (const u32 refused = refusal(Mode::Older, __func__))
        return refused;
    print.wrn("%s: API not supported! Function is available only in HW DVQR2.", __func__);
    return EAaSNTPRetVal_NotSupported;
}

EAaSNTPRetVal AaSNTPStop(void)
{
    if (!AaSNTPIsEeActive())
        return EAaSNTPRetVal_NotStarted;
    return AaSNTPIsBaseInUse() ? AaSNTPBaseStop() : AaSNTPNonBaseStop();
}

u32 AaSNTPConnectionStatus(void)
{
    if (!AaSNTPIsEeActive())
        return EAaSNTPRetVal_NotStarted;
    const u32 status = connectionStatus();
    print.dbg(AaSNTPIsBaseInUse() ? "ntpd:AaSNTP_base_connectionStatus = %d"
                                  : "ntpd:AaSNTP_connectionStatus = %d",
              status);
    return status;
}

EAaSNTPRetVal AaSNTPConfigureAndStart(const SAaSNTPConfiguration* configuration)
{
    const u32 refused = refusal(Mode::Base, __func__);
    return refused ? refused : AaSNTPBaseConfigureAndStart(configuration);
}

EAaSNTPRetVal AaSNTPStates(SAaSNTPStates* states)
{
    const u32 refused = refusal(Mode::Base, __func__);
    return refused ? refused : AaSNTPBaseStates(states);
}

const char* AaSNTPDvqGetIpAddress(void)
{
    return internalServer(__func__);
}
const char* AaSNTPGetBtsInternalServerIpAddress(void)
{
    return internalServer(__func__);
}

const char* AaSNTPGetSyncSourceAddress(u32 source, u32 variant)
{
    return refusal(Mode::Base, __func__) ? nullptr : AaSNTPBaseGetSyncSourceAddress(source, variant);
}

EAaSNTPRetVal AaSNTPConfigureSylk(const char* path, u32 pathDscp, const char* server1, const char* server2,
                                  const char* server3)
{
    const u32 refused = refusal(Mode::Older, __func__);
    return refused ? refused
                   : AaSNTPNonBaseConfigureSylk(path, pathDscp, server1, server2, server3, noAddress);
}

EAaSNTPRetVal AaSNTPConfigureSylkExt(const char* path, u32 pathDscp, const char* server1, const char* server2,
                                     const char* server3, const char* internalAddress)
{
    const u32 refused = refusal(Mode::Older, __func__);
    return refused ? refused
                   : AaSNTPNonBaseConfigureSylk(path, pathDscp, server1, server2, server3, internalAddress);
}

EAaSNTPRetVal AaSNTPStart(u32 unused)
{
    const u32 refused = refusal(Mode::Older, __func__);
    return refused ? refused : AaSNTPNonBaseStart(unused);
}

u32 AaSNTPStatus(void)
{
    const u32 refused = refusal(Mode::Older, __func__, EAaSNTPRetVal_NotRunning);
    return refused ? refused : AaSNTPNonBaseStatus();
}

EAaSNTPRetVal AaSNTPGetServerIpAddress(char* address)
{
    const u32 refused = refusal(Mode::Older, __func__);
    return refused ? refused : AaSNTPNonBaseGetServerIp(address);
}

EAaSNTPRetVal AaSNTPGetPeersStatus(SAaSNTPPeersStatus* status)
{
    const u32 refused = refusal(Mode::Older, __func__);
    return refused ? refused : AaSNTPNonBaseGetPeersStatus(status);
}
