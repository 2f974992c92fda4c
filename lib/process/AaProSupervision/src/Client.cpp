// The calls with which an EU registers itself for supervision, pings and unregisters.
#include "AaProPrint.h"
#include "AaReport.h"
#include "AaStartup.h"
#include "AaSysComAsk.h"
#include "AaSysComPacing.h"
#include "Messages.h"
#include "Service.h"
#include <cstring>
#include <map>
#include <mutex>

namespace {
constexpr u32 shortestInterval = 2000000;
constexpr u32 answerTimeout = 5000000;
constexpr u32 normal = 1, critical = 2;
constinit thread_local u32 ownIntervalUs = 0; // 0: this thread is not under supervision

TAaSysComSicad service()
{
    return AaSysComSicadGet(AAPRO_SUPERVISION_CPID, AaSysComGetOwnNid());
}

// The sender address of messages that have no answer.
TAaSysComSicad nobody()
{
    return AaSysComSicadGet(0xFFFF, AaSysComGetOwnNid());
}

struct Caller {
    TAaProEuId id = AaProEuCurrent();
    char name[AAPRO_EU_NAME_LENGTH] = {};
    Caller() { AaProEuGetNameCurrent(name, sizeof name); }
};

// The EUs of this process that are under supervision, with their criticality.
struct OwnEus {
    std::mutex lock;
    std::map<TAaProEuId, u32> criticalities;
};
OwnEus& ownEus()
{
    static OwnEus& eus = *new OwnEus;
    return eus;
}

AaMessage registrationRequest(const Caller& caller, u32 intervalUs, u32 criticality)
{
    const size_t length = strlen(caller.name);
    const u32 size = ((u32(length) + 20) & ~3u) + 4;
    AaMessage request = AaMessage::create(AAPRO_SUPERVISION_REG_REQ_MSG, size, service());
    if (!request) {
        aaReport(aaCodeProNoMemory,
                 "Registration request message can't be created.AaSysComMsgCreate() returned NULL.");
        return request;
    }
    auto* payload = reinterpret_cast<SAaProSupervisionRegReq*>(request.payload());
    payload->intervalUs = intervalUs;
    payload->euId = caller.id;
    payload->criticality = criticality;
    payload->abort = 1;
    memcpy(payload->euName, caller.name, length);
    return request;
}

u32 ask(const Caller& caller, u32 intervalUs, u32 criticality)
{
    static constexpr char step[] = "AaProEuSupervisionRegisterInternalMsgSend";
    const AaAsker asker;
    AaMessage request = registrationRequest(caller, intervalUs, criticality);
    if (!asker || !request)
        return 1;
    const AaMessage answer = asker.ask(std::move(request), answerTimeout);
    if (answer.size() < sizeof(SAaProSupervisionRegResp)) {
        aaReport(aaCodeProNoAnswer, "AaProEuSupervisionRegisterInternal(): Received null pointer.");
        print.err("%s: Failed (euId=%d, euName=%s, interval=%d, criticality=%d).", step, caller.id,
                  caller.name, intervalUs, criticality);
        return 1;
    }
    const u32 result = answer.as<SAaProSupervisionRegResp>().result;
    print.inf("%s: Successful (euId=%d, euName=%s, interval=%d, criticality=%d).", step, caller.id,
              caller.name, intervalUs, criticality);
    return result;
}

u32 registerCaller(u32 intervalUs, u32 criticality)
{
    static constexpr char step[] = "AaProEuSupervisionRegisterInternal";
    if (intervalUs == 0) {
        print.err("%s: Invalid value.", "AaProEuSupervisionCheckInterval");
        return 2;
    }
    if (intervalUs < shortestInterval) {
        print.wrn("%s: Setting interval to 2s.", "AaProEuSupervisionCheckInterval");
        intervalUs = shortestInterval;
    }
    if (AaProMsgQueueCheck()) {
        print.inf("%s: failed to create message queue", step);
        return 1;
    }
    const Caller caller;
    const u32 result = ask(caller, intervalUs, criticality);
    if (result) {
        print.inf("%s: FAILED (euId=%d, euName=%s).", step, caller.id, caller.name);
        return result;
    }
    print.inf("%s: Successful registration (euId=%d, euName=%s).", step, caller.id, caller.name);
    ownIntervalUs = intervalUs;
    aaSysComSetPingDue(u64(intervalUs) * 1000);
    AaMutexLock held(ownEus().lock);
    ownEus().criticalities[caller.id] = criticality;
    return 0;
}

bool sendOwnId(TAaSysComMsgId id, TAaProEuId euId, TAaSysComSicad sender, const char* failure)
{
    const bool sent = AaMessage::with(id, euId, service()).send(sender);
    if (!sent)
        aaReport(aaCodeProNoMemory, failure);
    return sent;
}
} // namespace

u32 AaProEuSupervisionRegister(u32 intervalUs)
{
    return registerCaller(intervalUs, normal);
}
u32 AaProEuSupervisionRegisterCritical(u32 intervalUs)
{
    return registerCaller(intervalUs, critical);
}

u32 AaProEuSupervisionPing(void)
{
    const Caller caller;
    aaSysComSetPingDue(u64(ownIntervalUs) * 1000);
    if (sendOwnId(AAPRO_SUPERVISION_PING_MSG, caller.id, nobody(),
                  "Ping message can't be created. AaSysComMsgCreate() returned NULL")) {
        print.dbg("%s: Successful ping (euId=%d, euName=%s).", __func__, caller.id, caller.name);
        return 0;
    }
    print.inf("%s: FAILED (euId=%d, euName=%s).", __func__, caller.id, caller.name);
    return 1;
}

u32 AaProEuSupervisionUnregister(void)
{
    const Caller caller;
    const AaAsker asker;
    const bool sent =
        asker && sendOwnId(AAPRO_SUPERVISION_UNREG_REQ_MSG, caller.id, asker.address(),
                           "Unregistration request message can't be created. AaSysComMsgCreate() "
                           "returned NULL");
    if (!sent) {
        print.inf("%s: FAILED (euId=%d, euName=%s).", __func__, caller.id, caller.name);
        return 1;
    }
    // The service checks which EU owns the sender's address. Wait for its answer to a later request, so that
    // the address is not given to another EU before this check.
    asker.ask(AaMessage::with(AAPRO_SUPERVISION_NODE_POLL_REQ_MSG, caller.id, service()), answerTimeout);
    print.inf("%s: Successful unregistration (euId=%d, euName=%s).", __func__, caller.id, caller.name);
    ownIntervalUs = 0;
    aaSysComSetPingDue(0);
    AaMutexLock held(ownEus().lock);
    ownEus().criticalities.erase(caller.id);
    return 0;
}

// Unregisters this process's EUs, because their end is no fault. But if a signal ends only this application,
// critical EUs stay registered, so that supervision treats them as hanging. The node's status stays mapped,
// because other EUs may still read it.
void AaProSupervisionExitEe()
{
    std::map<TAaProEuId, u32> eus;
    {
        AaMutexLock held(ownEus().lock);
        eus.swap(ownEus().criticalities);
    }
    const bool isMissed = AaStartupGetEeShutdownSignalTriggered() && !AaProCeShutdownInProgressGet();
    for (const auto& [id, criticality] : eus)
        if (criticality != critical || !isMissed)
            AaMessage::with(AAPRO_SUPERVISION_UNREG_REQ_MSG, id, service()).send(nobody());
}
