// The supervision service of the daemon: one EU that handles registrations, pings and elapsed periods.
#include "AaError.h"
#include "AaNodeStatus.h"
#include "AaProCommand.h"
#include "AaProPrint.h"
#include "AaServiceEu.h"
#include "AaSysComImpostor.h"
#include "AaSysComOwnNode.h"
#include "AaWire.h"
#include "IPC.h"
#include "Service.h"
#include "Supervised.h"
#include "Watchdog.h"
#include <array>

namespace {
constexpr char euName[] = "AaProSupervisionService";
constexpr char registrationStep[] = "AaProSupervisionServiceHandleRegReqMsg";
constexpr char pollStep[] = "AaProSupervisionServiceHandleNodePollReqMsg";
constexpr u32 registrationHead = offsetof(SAaProSupervisionRegReq, euName);

void answerRegistration(const AaMessage& request, bool good, u32 euId, const char* name)
{
    AaMessage answer =
        request.replyWith(AAPRO_SUPERVISION_REG_RESP_MSG, SAaProSupervisionRegResp{!good, good ? euId : 0});
    if (!answer)
        return print.err("%s: AAPRO_SUPERVISION_REG_RESP_MSG - not created.", registrationStep);
    print.inf("%s: euName = %s - Sending AAPRO_SUPERVISION_REG_RESP_MSG.", registrationStep, name);
    answer.send();
}

bool isFromOwnNode(const AaMessage& message)
{
    return aaSysComIsOwnNode(AaSysComSicadGetNid(message.sender()));
}

TAaProEuId senderEu(const AaMessage& message)
{
    return AaSysComUserQueryEuid(AaSysComSicadGetCpid(message.sender()));
}

static_assert(aaSysComSupervisionCpid == AAPRO_SUPERVISION_CPID,
              "SysCom refuses forged messages by this CPID");

// An EU may register only itself, because a silent EU's process is aborted. So the message's sender address
// must belong to this EU, and this EU must have sent the message.
void registration(SupervisedEus& eus, const AaMessage& message)
{
    const auto request = message.as<SAaProSupervisionRegReq>();
    const auto* text = reinterpret_cast<const char*>(message.payload()) + registrationHead;
    const std::string name(text, aaTextLength(text, message.size() - registrationHead));
    print.dbg("%s: Registration request msg received from %s with interval %u.", registrationStep,
              name.c_str(), request.intervalUs);
    const bool good = isFromOwnNode(message) && senderEu(message) == request.euId &&
                      IPC_sender(message.get()) == request.euId && eus.add(request.euId, request, name);
    answerRegistration(message, good, request.euId, name.c_str());
}

// The sender may have released its address meanwhile, but the address must not belong to another EU.
void unregistration(SupervisedEus& eus, const AaMessage& message)
{
    const u32 euId = message.as<u32>();
    const TAaProEuId sender = senderEu(message);
    print.dbg("%s: Unregistration request msg received. pid %u.", "AaProSupervisionServiceHandleUnregReqMsg",
              euId);
    if (isFromOwnNode(message) && (sender == euId || sender == 0))
        eus.remove(euId);
    else
        print.wrn("%s: 0x%08X may not unregister EU %u.", euName, message.sender(), euId);
}

void nodePoll(const AaMessage& message)
{
    const std::array<u32, 2> words{AaProEuSupervisionNodePollStatus(), message.as<u32>()};
    if (!message.replyWith(AAPRO_SUPERVISION_NODE_POLL_RESP_MSG, words).send())
        print.err("%s: nodePollResp == 0.", pollStep);
}

void coreDumpStarted(const AaMessage& message)
{
    constexpr u32 timeOffset = offsetof(SAaErrorCoreDumpInfo, time);
    static_assert(timeOffset == 268);
    print.inf("%s: AAERROR_CORE_DUMP_STARTED_IND_MSG received.",
              "AaProSupervisionServiceCoreDumpStartHandle");
    AaProEuSupervisionCoreDumpStartSet();
    if (message.size() >= timeOffset + sizeof(u32))
        AaProEuSupervisionCoreDumpTimeStampSet(message.as<u32>(timeOffset));
}

void coreDumpCompleted(const AaMessage&)
{
    print.inf("%s: AAERROR_CORE_DUMP_COMPLETED_IND_MSG received.",
              "AaProSupervisionServiceCoreDumpStopHandle");
    AaProEuSupervisionCoreDumpStopSet();
}

void refuseShort(const AaMessage& message)
{
    switch (message.id()) {
    case AAPRO_SUPERVISION_REG_REQ_MSG:
        print.err("%s: regMsg == 0.", registrationStep);
        if (message.size())
            answerRegistration(message, false, 0, "");
        return;
    case AAPRO_SUPERVISION_UNREG_REQ_MSG:
        return print.err("%s: unregMsg == 0.", euName);
    case AAPRO_SUPERVISION_PING_MSG:
        return print.err("%s: pingMsg == 0.", euName);
    case AAPRO_SUPERVISION_TIMER_MSG:
        return print.err("%s: timerMsgPayload == 0.", euName);
    case AAPRO_SUPERVISION_NODE_POLL_REQ_MSG:
        return print.err("%s(): Message is empty.", pollStep);
    }
}

void serve()
{
    print.inf("AaProSupervisionService started.");
    AaProCmdExecCoreDumpMsgSubscribe();
    SupervisedEus eus;
    const auto ping = [&](AaMessage& message) {
        if (isFromOwnNode(message))
            eus.pinged(message.as<u32>());
    };
    AaServer server(
        print, euName,
        {
            {AAPRO_SUPERVISION_REG_REQ_MSG, registrationHead, [&](AaMessage& m) { registration(eus, m); }},
            {AAPRO_SUPERVISION_UNREG_REQ_MSG, sizeof(u32), [&](AaMessage& m) { unregistration(eus, m); }},
            {AAPRO_SUPERVISION_PING_MSG, sizeof(u32), ping},
            {AAPRO_SUPERVISION_TIMER_MSG, sizeof(u32), [&](AaMessage& m) { eus.periodElapsed(m.as<u32>()); }},
            {AAPRO_SUPERVISION_NODE_POLL_REQ_MSG, sizeof(u32), nodePoll},
            {AAERROR_CORE_DUMP_STARTED_IND_MSG, 0, coreDumpStarted},
            {AAERROR_CORE_DUMP_COMPLETED_IND_MSG, 0, coreDumpCompleted},
        });
    server.onShort = refuseShort;
    server.onUnknown = [](AaMessage& message) {
        print.inf("AaProSupervisionService: Received unknown message with id 0x%x. Discarding.",
                  message.id());
    };
    server.run();
}

constinit AaServiceEu supervisionEu({euName, {AAPRO_SUPERVISION_CPID}, 1024, 12}, serve);
} // namespace

void AaProSupervisionInit()
{
    aaNodeStatusCreate();
    if (supervisionEu.start() == AaServiceEu::Start::NoCpid)
        print.err("AaProSupervisionService: Registering Supervision Service to SysCom not successful, "
                  "Supervision Service not started!");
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
