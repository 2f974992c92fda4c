// The EU that switches stream traces on and off in its process, as the R&D parameter "AaFileTraceConfig"
// says.
#include "Listener.h"
#include "AaPro.h"
#include "AaSysCom.h"
#include "AaSysTime.h"
#include "AaWire.h"
#include "AaFilePrint.h"
#include "Stdio/Stdio.h"

namespace {

constexpr u32 traceParameter = aaRadKey("AaFileTraceConfig");
constexpr u16 shutdownRequest = 0x1083;
constexpr u16 shutdownResponse = 0x1084;
constexpr char function[] = "AaFile_Listener_Eu";

std::atomic<TAaProEuId> listenerEu{0};
std::atomic<TAaSysComSicad> listenerAddress{0};
std::atomic<u32> valueAtStart{0}; // of the parameter; only changes from then on count

TAaSysComCpid registerCpid()
{
    for (int attempt = 0; attempt < 20; ++attempt) {
        if (attempt)
            AaSysTimeSleep(1000, EAaSysTimeScale_Milliseconds);
        if (const TAaSysComCpid cpid = AaSysComEuUserRegister(0))
            return cpid;
    }
    print.err("%s(): Listener failed to start. Could not get CPID!", function);
    return 0;
}

void applyChange(void* message)
{
    const void* payload = AaSysComMsgGetPayload(message);
    if (!payload || AaSysComMsgGetPayloadSize(message) < 2 * sizeof(u32))
        return;
    if (aaLoad<u32>(payload) == traceParameter)
        AaFileStdio_ChangeNotif(aaLoad<u32>(static_cast<const u32*>(payload) + 1));
}

void answerShutdown(const void* request)
{
    void* response = AaSysComMsgCreateReply(shutdownResponse, sizeof(u32), request);
    if (!response)
        return;
    aaStore<u32>(AaSysComMsgGetPayload(response), 0);
    AaSysComMsgSendS(&response, listenerAddress);
}

// False for the request to end.
bool handle(void* message, TAaSysComCpid cpid)
{
    const TAaSysComMsgId id = AaSysComMsgGetId(message);
    switch (id) {
    case AACONFIG_RAD_CHANGE_NOTIF_MSG:
        print.inf("%s(): Received AACONFIG_RAD_CHANGE_NOTIF_MSG (in CPID: 0x%X)", function, cpid);
        applyChange(message);
        return true;
    case shutdownRequest:
        print.inf("%s(): Received AAFILE_LISTENER_SHUTDOWN_REQ_MSG (in CPID: 0x%X)", function, cpid);
        answerShutdown(message);
        return false;
    default:
        print.err("%s(): Invalid message ID (0x%04X) received from sicad 0x%X (in CPID: 0x%X)", function, id,
                  AaSysComMsgGetSender(message), cpid);
        return true;
    }
}

void listen(TAaSysComCpid cpid)
{
    listenerAddress = AaSysComSicadGet(cpid, AASYSCOM_NODE_LOCAL);
    if (!listenerAddress) {
        print.err("%s(): Listener failed to start. Could not get SIC address!", function);
        return;
    }
    print.inf("%s(): Listener started (CPID: 0x%X; %s)", function, cpid,
              aaFileMasterEe ? "Master EE" : "Slave EE");
    AaConfigRadSubscribeNotifs(traceParameter, listenerAddress);
    // On a busy machine the application is running long before this EU has subscribed.
    if (const u32 value = AaConfigRadGetValue(traceParameter); value != valueAtStart)
        AaFileStdio_ChangeNotif(value);
    for (bool goOn = true; goOn;) {
        void* message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
        if (!message)
            continue;
        goOn = handle(message, cpid);
        AaSysComMsgDestroy(&message);
    }
}

u32 run(void*)
{
    if (const TAaSysComCpid cpid = registerCpid()) {
        listen(cpid);
        listenerAddress = 0;
        AaSysComUserDeregister(cpid);
    }
    print.inf("%s(): Listener shutdown succeeded.", function);
    return 0;
}

void requestShutdown()
{
    static constexpr u32 patience = 1'000'000;
    const TAaSysComCpid cpid = AaSysComEuUserRegister(0);
    if (!cpid)
        return;
    if (const TAaSysComSicad listener = listenerAddress)
        if (void* request = AaSysComMsgCreate(shutdownRequest, 0, listener)) {
            AaSysComMsgSendS(&request, AaSysComSicadGet(cpid, AASYSCOM_NODE_LOCAL));
            void* response = AaSysComMsgReceive(patience);
            AaSysComMsgDestroy(&response);
        }
    AaSysComUserDeregister(cpid);
}

} // namespace

int AaFileListenerEeInit(void)
{
    static constexpr TAaProEuPriority priority = 4;
    static constexpr u32 stackSize = 4096;
    static constexpr i32 niceness = 10;
    print.inf("%s(): start listener task (priority %d)", __func__, int(priority));
    EAaProEuSchedulingPolicy policy = EAaProEuSchedulingPolicy_RealTime;
    AaProEeGetDefaultSchedulingPolicy(&policy);
    valueAtStart = AaConfigRadGetValue(traceParameter);
    TAaProEuId eu = 0;
    if (AaSysComEuCreateAndStartWithPolicy(&eu, "AaFile_Listener", run, stackSize, policy, priority, niceness,
                                           nullptr, 0, 0) == 0)
        listenerEu = eu;
    return 0;
}

int AaFileListenerEeUninit(void)
{
    print.inf("%s(): shuting down listener task.", __func__);
    if (listenerEu.exchange(0))
        requestShutdown();
    return 0;
}
