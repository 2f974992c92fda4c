// The supervision service of the daemon: one EU that takes registrations, pings and elapsed periods.
#include "AaError.h"
#include "AaNodeStatus.h"
#include "AaProCommand.h"
#include "AaProPrint.h"
#include "AaProServices.h"
#include "AaSysCom.h"
#include "AaWire.h"
#include "Supervised.h"
#include "Watchdog.h"

namespace {
constexpr char euName[] = "AaProSupervisionService";

void answerRegistration(const void* request, bool good, u32 euId, const char* name)
{
    static constexpr char step[] = "AaProSupervisionServiceHandleRegReqMsg";
    void* answer = AaSysComMsgCreate(AAPRO_SUPERVISION_REG_RESP_MSG, sizeof(SAaProSupervisionRegResp),
                                     AaSysComMsgGetSender(request));
    if (!answer) {
        print.err("%s: AAPRO_SUPERVISION_REG_RESP_MSG - not created.", step);
        return;
    }
    *static_cast<SAaProSupervisionRegResp*>(AaSysComMsgGetPayload(answer)) = {!good, good ? euId : 0};
    print.inf("%s: euName = %s - Sending AAPRO_SUPERVISION_REG_RESP_MSG.", step, name);
    AaSysComMsgSendS(&answer, AaSysComMsgGetReceiver(request));
}

// Silence ends in a signal to the EU's process: an EU speaks for itself only.
bool isFrom(const void* message, u32 euId)
{
    const TAaSysComSicad sender = AaSysComMsgGetSender(message);
    return AaSysComSicadGetNid(sender) == AaSysComGetOwnNid() &&
           AaSysComUserQueryEuid(AaSysComSicadGetCpid(sender)) == euId;
}

void registration(SupervisedEus& eus, void* message, u32 size)
{
    const auto* request = static_cast<const SAaProSupervisionRegReq*>(AaSysComMsgGetPayload(message));
    constexpr u32 head = offsetof(SAaProSupervisionRegReq, euName);
    if (size < head) {
        print.err("%s: regMsg == 0.", "AaProSupervisionServiceHandleRegReqMsg");
        if (size)
            answerRegistration(message, false, 0, "");
        return;
    }
    const std::string name(request->euName, aaTextLength(request->euName, size - head));
    print.dbg("%s: Registration request msg received from %s with interval %u.",
              "AaProSupervisionServiceHandleRegReqMsg", name.c_str(), request->intervalUs);
    const bool good = isFrom(message, request->euId) && eus.add(request->euId, *request, name);
    answerRegistration(message, good, request->euId, name.c_str());
}

void nodePoll(void* message, u32 size)
{
    static constexpr char step[] = "AaProSupervisionServiceHandleNodePollReqMsg";
    if (size < sizeof(u32)) {
        print.err("%s(): Message is empty.", step);
        return;
    }
    void* answer = AaSysComMsgCreate(AAPRO_SUPERVISION_NODE_POLL_RESP_MSG, 2 * sizeof(u32),
                                     AaSysComMsgGetSender(message));
    if (!answer) {
        print.err("%s: nodePollResp == 0.", step);
        return;
    }
    auto* words = static_cast<u32*>(AaSysComMsgGetPayload(answer));
    words[0] = AaProEuSupervisionNodePollStatus();
    words[1] = aaLoad<u32>(AaSysComMsgGetPayload(message));
    AaSysComMsgSendS(&answer, AaSysComMsgGetReceiver(message));
}

void coreDumpStarted(const void* payload, u32 size)
{
    constexpr u32 timeOffset = offsetof(SAaErrorCoreDumpInfo, time);
    static_assert(timeOffset == 268);
    print.inf("%s: AAERROR_CORE_DUMP_STARTED_IND_MSG received.",
              "AaProSupervisionServiceCoreDumpStartHandle");
    AaProEuSupervisionCoreDumpStartSet();
    if (size >= timeOffset + sizeof(u32))
        AaProEuSupervisionCoreDumpTimeStampSet(aaLoad<u32>(static_cast<const char*>(payload) + timeOffset));
}

void handle(SupervisedEus& eus, void* message)
{
    const u32 size = AaSysComMsgGetPayloadSize(message);
    void* payload = AaSysComMsgGetPayload(message);
    auto withEuId = [&](const char* complaint, void (SupervisedEus::*function)(u32)) {
        if (size < sizeof(u32))
            print.err(complaint, euName);
        else
            (eus.*function)(aaLoad<u32>(payload));
    };
    switch (AaSysComMsgGetId(message)) {
    case AAPRO_SUPERVISION_REG_REQ_MSG:
        return registration(eus, message, size);
    case AAPRO_SUPERVISION_UNREG_REQ_MSG:
        return withEuId("%s: unregMsg == 0.", &SupervisedEus::remove);
    case AAPRO_SUPERVISION_PING_MSG:
        return withEuId("%s: pingMsg == 0.", &SupervisedEus::pinged);
    case AAPRO_SUPERVISION_TIMER_MSG:
        return withEuId("%s: timerMsgPayload == 0.", &SupervisedEus::periodElapsed);
    case AAPRO_SUPERVISION_NODE_POLL_REQ_MSG:
        return nodePoll(message, size);
    case AAERROR_CORE_DUMP_STARTED_IND_MSG:
        return coreDumpStarted(payload, size);
    case AAERROR_CORE_DUMP_COMPLETED_IND_MSG:
        print.inf("%s: AAERROR_CORE_DUMP_COMPLETED_IND_MSG received.",
                  "AaProSupervisionServiceCoreDumpStopHandle");
        return AaProEuSupervisionCoreDumpStopSet();
    }
    print.inf("AaProSupervisionService: Received unknown message with id 0x%x. Discarding.",
              AaSysComMsgGetId(message));
}

u32 serve(void*)
{
    if (AaSysComEuUserRegister(AAPRO_SUPERVISION_CPID) == 0) {
        print.err("AaProSupervisionService: Registering Supervision Service to SysCom not successful, "
                  "Supervision Service "
                  "not started!");
        return 1;
    }
    print.inf("AaProSupervisionService started.");
    AaProCmdExecCoreDumpMsgSubscribe();
    SupervisedEus eus;
    for (;;) {
        void* message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
        if (message)
            handle(eus, message);
        AaSysComMsgDestroy(&message);
    }
}
} // namespace

void AaProSupervisionInit()
{
    aaNodeStatusCreate();
    TAaProEuId eu;
    AaSysComEuCreateAndStart(&eu, euName, serve, 1024, 12, nullptr, 0);
    startWatchdogFeeder();
}

void AaProSupervisionExit()
{
    aaNodeStatusRemove();
}
void AaProSupervisionInitEe()
{
    aaNodeStatusMap();
}

// The node's state stays readable until the process ends: other EUs may still run.
void AaProSupervisionExitEe() {}
