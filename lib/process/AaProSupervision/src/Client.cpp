// The calling EU puts itself under supervision and tells that it lives.
#include "AaProPrint.h"
#include "AaReport.h"
#include "AaSysCom.h"
#include "Messages.h"
#include <cstring>

namespace {
constexpr u32 shortestInterval = 2000000;
constexpr u32 answerTimeout = 5000000;

TAaSysComSicad service()
{
    return AaSysComSicadGet(AAPRO_SUPERVISION_CPID, AaSysComGetOwnNid());
}

struct Caller {
    TAaProEuId id = AaProEuCurrent();
    char name[AAPRO_EU_NAME_LENGTH] = {};
    Caller() { AaProEuGetNameCurrent(name, sizeof name); }
};

void* registrationRequest(const Caller& caller, u32 intervalUs, u32 criticality)
{
    const size_t length = strlen(caller.name);
    const u32 size = ((u32(length) + 20) & ~3u) + 4;
    void* request = AaSysComMsgCreateInitialized(AAPRO_SUPERVISION_REG_REQ_MSG, size, service());
    if (!request) {
        aaReport(aaCodeProNoMemory,
                 "Registration request message can't be created.AaSysComMsgCreate() returned NULL.");
        return nullptr;
    }
    auto* payload = static_cast<SAaProSupervisionRegReq*>(AaSysComMsgGetPayload(request));
    payload->intervalUs = intervalUs;
    payload->euId = caller.id;
    payload->criticality = criticality;
    payload->abort = 1;
    memcpy(payload->euName, caller.name, length);
    return request;
}

u32 ask(const Caller& caller, u32 intervalUs, u32 criticality, TAaSysComSicad own)
{
    static constexpr char step[] = "AaProEuSupervisionRegisterInternalMsgSend";
    static constexpr u16 filter[] = {1, AAPRO_SUPERVISION_REG_RESP_MSG};
    void* request = registrationRequest(caller, intervalUs, criticality);
    if (!request)
        return 1;
    AaSysComMsgSendS(&request, own);
    void* answer = AaSysComMsgReceiveSelective(answerTimeout, filter);
    if (!answer || AaSysComMsgGetPayloadSize(answer) < sizeof(SAaProSupervisionRegResp)) {
        AaSysComMsgDestroy(&answer);
        aaReport(aaCodeProNoAnswer, "AaProEuSupervisionRegisterInternal(): Received null pointer.");
        print.err("%s: Failed (euId=%d, euName=%s, interval=%d, criticality=%d).", step, caller.id,
                  caller.name, intervalUs, criticality);
        return 1;
    }
    const u32 result = static_cast<SAaProSupervisionRegResp*>(AaSysComMsgGetPayload(answer))->result;
    AaSysComMsgDestroy(&answer);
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
    const TAaSysComCpid cpid = AaSysComUserRegister(0, caller.id);
    if (!cpid)
        return 1;
    const u32 result = ask(caller, intervalUs, criticality, AaSysComSicadGet(cpid, AaSysComGetOwnNid()));
    AaSysComUserDeregister(cpid);
    if (result)
        print.inf("%s: FAILED (euId=%d, euName=%s).", step, caller.id, caller.name);
    else
        print.inf("%s: Successful registration (euId=%d, euName=%s).", step, caller.id, caller.name);
    return result;
}

bool sendOwnId(TAaSysComMsgId id, TAaProEuId euId, TAaSysComCpid sender, const char* failure)
{
    void* message = AaSysComMsgCreate(id, sizeof(u32), service());
    if (!message) {
        aaReport(aaCodeProNoMemory, failure);
        return false;
    }
    *static_cast<u32*>(AaSysComMsgGetPayload(message)) = euId;
    AaSysComMsgSendS(&message, AaSysComSicadGet(sender, AaSysComGetOwnNid()));
    return true;
}
} // namespace

u32 AaProEuSupervisionRegister(u32 intervalUs)
{
    return registerCaller(intervalUs, 1);
}
u32 AaProEuSupervisionRegisterCritical(u32 intervalUs)
{
    return registerCaller(intervalUs, 2);
}

u32 AaProEuSupervisionPing(void)
{
    const Caller caller;
    if (sendOwnId(AAPRO_SUPERVISION_PING_MSG, caller.id, 0xFFFF,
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
    const TAaSysComCpid cpid = AaSysComUserRegister(0, caller.id);
    const bool sent =
        cpid && sendOwnId(AAPRO_SUPERVISION_UNREG_REQ_MSG, caller.id, cpid,
                          "Unregistration request message can't be created. AaSysComMsgCreate() "
                          "returned NULL");
    if (cpid)
        AaSysComUserDeregister(cpid);
    if (sent)
        print.inf("%s: Successful unregistration (euId=%d, euName=%s).", __func__, caller.id, caller.name);
    else
        print.inf("%s: FAILED (euId=%d, euName=%s).", __func__, caller.id, caller.name);
    return !sent;
}
