// Handles the message in which another node, or a manager on this node, announces a reset.
#include "ResetIndication.h"
#include "AaPro.h"
#include "AaStartupTime.h"
#include "AaSysCom.h"
#include "AaWire.h"
#include "Startup.h"

namespace {
constexpr char step[] = "AaStartupHandleResetIndMsg";
constexpr u32 resetTypeShutdown = 19;

void prepareToShutDown()
{
    static constexpr char name[] = "CeServicePrepareToShutdown";
    AaProCeShutdownInProgress();
    print.inf("%s: Set shutdown mode to %d", name, AaProCeShutdownInProgressGet());
    print.inf("%s: Preparing QOX services to shutdown", name);
    print.inf("%s: Preparing AaStartupTime", name);
    AaStartupTimeCePrepareToShutdown();
}
} // namespace

void* AaStartupHandleResetIndMsg(void** message)
{
    if (!message || !*message) {
        print.err("%s: Null message recived msg = %p", step, static_cast<void*>(message));
        return nullptr;
    }
    const TAaSysComSicad sender = AaSysComMsgGetSender(*message);
    if (AaSysComMsgGetPayloadSize(*message) < sizeof(u32)) {
        print.err("%s: Received SAaStartupResetInd with empty payload form senderSicad=0x%x", step, sender);
        return nullptr;
    }
    const u32 resetType = aaLoad<u32>(AaSysComMsgGetPayload(*message));
    print.inf("%s: Received SAaStartupResetInd from senderSicad=0x%x with resetType=%d", step, sender,
              resetType);
    if (resetType == resetTypeShutdown)
        prepareToShutDown();

    void* answer = AaSysComMsgCreate(resetAckId, 0, sender);
    if (!answer) {
        print.err("%s: Create message AASTARTUP_RESET_ACK_MSG failed", step);
        return nullptr;
    }
    AaSysComMsgSetSender(answer, AaSysComSicadGet(AASTARTUP_DISPATCHER_CPID, AaSysComGetOwnNid()));
    AaSysComMsgSend(&answer);
    return nullptr;
}
