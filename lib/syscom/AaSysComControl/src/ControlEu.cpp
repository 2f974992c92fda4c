// The node's well-known CPIDs: one echoes, one drains, one answers management requests.
#include "AaSem.h"
#include "AaSysComServer.h"
#include "AaSysComStart.h"
#include "EchoRoute.h"
#include "Management.h"
#include "Print.h"

namespace {

// Posted also when the EU is ended while it starts.
class Started {
public:
    explicit Started(SAaSem* sem) : sem_(sem) {}
    ~Started() { AaSemPost(sem_); }
    Started(const Started&) = delete;
    Started& operator=(const Started&) = delete;

private:
    SAaSem* sem_;
};

bool registerCpids(SAaSem* started)
{
    Started guard(started);
    bool isDone = true;
    for (const u16 cpid : {AASYSCOM_CONTROL_DRAIN_CPID, AASYSCOM_CONTROL_ECHO_CPID, AASYSCOM_CONTROL_CPID})
        isDone &= AaSysComEuUserRegister(cpid) != AASYSCOM_CP_INVALID;
    return isDone;
}

void echo(void** message)
{
    if (aaMsg::id(*message) == AASYSCOM_ECHO_ROUTE_REQ_MSG) {
        if (!AaSysComControlHandleEchoRouteReq(message))
            AaSysComControlPrintRouteReq(*message);
    } else if (aaSysComCpid(aaMsg::sender(*message)) != AASYSCOM_CONTROL_ECHO_CPID) {
        AaSysComMsgEcho(message); // two echoes would play for ever
    }
}

void serve(void** message)
{
    switch (const u16 cpid = aaSysComCpid(aaMsg::receiver(*message))) {
    case AASYSCOM_CONTROL_DRAIN_CPID:
        break;
    case AASYSCOM_CONTROL_ECHO_CPID:
        echo(message);
        break;
    case AASYSCOM_CONTROL_CPID:
        if (!controlAnswer(*message))
            print.wrn("AaSysComControl: no support for received msgId(0x%04X) for cpid (0x%04X) - destroyed.",
                      aaMsg::id(*message), cpid);
        break;
    default:
        print.wrn("AaSysComControl: msg received with unknown cpid (0x%04X).", cpid);
    }
}

u32 AaSysComControl(void* started)
{
    const bool isRegistered = registerCpids(*static_cast<SAaSem**>(started));
    AaSysComEuEnableLargeMessageSupport();
    if (!isRegistered) {
        print.wrn("AaSysComControl: registration failed.");
        return 0;
    }
    LightLoggerLogDebug(print.featureId, __func__, nullptr,
                        "AaSysComControl up and running in CpIds(0x%4X, 0x%4X, 0x%4X)",
                        AASYSCOM_CONTROL_ECHO_CPID, AASYSCOM_CONTROL_DRAIN_CPID, AASYSCOM_CONTROL_CPID);
    AaServer([](AaMessage& message) {
        if (LightLoggerIsFlagActive(print.featureId))
            controlPrintHeader(Dbg, "AaSysComControl: message received", message.get());
        serve(message.handle());
    }).run();
    return 0;
}

} // namespace

void controlPrintHeader(EAaSysLogSeverityLevel severity, const char* text, const void* message)
{
    if (!message)
        return;
    const auto* bytes = static_cast<const u8*>(message);
    const u32 length = aaMsg::length(message);
    char trailer[64] = "";
    if (aaMsg::mef(message) == AaSysComMef_Trailer) {
        if (length < aaSysComHeaderSize + aaSysComTrailerSize)
            return print.wrn("%s: trailer is NULL", "AaSysComMsgHeaderPrint");
        const u8* t = bytes + length - aaSysComTrailerSize;
        std::snprintf(trailer, sizeof trailer, ", Trailer: spare 0x%08x, crc 0x%04x, flags 0x%04x",
                      aaLoadBig<u32>(t), aaLoadBig<u16>(t + 4), t[7]);
    }
    print(severity, "%s Msg header: id 0x%04x, snd 0x%08x, rcv 0x%08x, size %d, flags 0x%04x%s", text,
          aaMsg::id(message), aaMsg::sender(message), aaMsg::receiver(message), int(length),
          aaMsg::flags(message), trailer);
}

void AaSysComControlInit()
{
    SAaSem* started = nullptr;
    AaSemCreateC(&started, 0);
    TAaProEuId euId;
    if (AaSysComEuCreateAndStartWithPolicy(&euId, "AaSysComControl", AaSysComControl, 2048,
                                           EAaProEuSchedulingPolicy_RealTime, 7, 0, &started, sizeof started,
                                           0))
        print.inf("AaSysComControlInit: AaSysComControl creation failed!");
    else
        AaSemWait(started);
    AaSemDestroy(started);
}
