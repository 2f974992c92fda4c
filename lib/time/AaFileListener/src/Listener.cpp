// The EU that switches stream traces in its process on and off when "AaFileTraceConfig" changes.
#include "AaFileListener.h"
#include "AaFilePrint.h"
#include "AaFileTraces.h"
#include "AaPro.h"
#include "AaServiceShutdown.h"
#include "AaSysComAsk.h"
#include "AaSysComServer.h"
#include "AaSysTime.h"

namespace {

constexpr u32 traceParameter = aaRadKey("AaFileTraceConfig");
constexpr u16 shutdownRequest = 0x1083;
constexpr u16 shutdownResponse = 0x1084;
constexpr char function[] = "AaFile_Listener_Eu";

AaStopOrder stopOrder;
std::atomic<TAaProEuId> listenerEu{0};
std::atomic<TAaSysComSicad> listenerAddress{0};
std::atomic<u32> valueAtStart{0}; // of the parameter; only later changes count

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

struct Change {
    u32 key;
    u32 value;
};

void serve(TAaSysComCpid cpid)
{
    auto applyChange = [cpid](AaMessage& message) {
        print.inf("%s(): Received AACONFIG_RAD_CHANGE_NOTIF_MSG (in CPID: 0x%X)", function, cpid);
        if (const auto change = message.as<Change>(); change.key == traceParameter)
            AaFileStdio_ChangeNotif(change.value);
    };
    AaServer server(print, function,
                    {{AACONFIG_RAD_CHANGE_NOTIF_MSG, sizeof(Change), applyChange},
                     {shutdownRequest, 0, [&](AaMessage& request) {
                          if (!stopOrder.take())
                              return server.onUnknown(request);
                          print.inf("%s(): Received AAFILE_LISTENER_SHUTDOWN_REQ_MSG (in CPID: 0x%X)",
                                    function, cpid);
                          request.replyWith(shutdownResponse, u32(0)).send(listenerAddress);
                          server.stop();
                      }}});
    server.onUnknown = [cpid](AaMessage& message) {
        print.err("%s(): Invalid message ID (0x%04X) received from sicad 0x%X (in CPID: 0x%X)", function,
                  message.id(), message.sender(), cpid);
    };
    server.run();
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
    // On a busy machine, the parameter may have changed before this EU has subscribed.
    if (const u32 value = AaConfigRadGetValue(traceParameter); value != valueAtStart)
        AaFileStdio_ChangeNotif(value);
    serve(cpid);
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
    if (const TAaSysComSicad listener = listenerAddress) {
        stopOrder.give();
        aaAsk(AaMessage::create(shutdownRequest, 0, listener), patience, shutdownResponse);
    }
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
