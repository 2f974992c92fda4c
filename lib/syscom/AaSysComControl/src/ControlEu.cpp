// Serves the node's well-known CPIDs: echo, drain and management requests.
#include "AaServiceEu.h"
#include "AaSysComStart.h"
#include "EchoRoute.h"
#include "Management.h"
#include "Print.h"

namespace {

void echo(void** message)
{
    if (aaMsg::id(*message) == AASYSCOM_ECHO_ROUTE_REQ_MSG) {
        if (!AaSysComControlHandleEchoRouteReq(message))
            AaSysComControlPrintRouteReq(*message);
    } else if (aaSysComCpid(aaMsg::sender(*message)) != AASYSCOM_CONTROL_ECHO_CPID) {
        AaSysComMsgEcho(message); // two echo services would do this forever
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

void AaSysComControl()
{
    AaSysComEuEnableLargeMessageSupport();
    print.in(__func__).dbg("AaSysComControl up and running in CpIds(0x%4X, 0x%4X, 0x%4X)",
                           AASYSCOM_CONTROL_ECHO_CPID, AASYSCOM_CONTROL_DRAIN_CPID, AASYSCOM_CONTROL_CPID);
    AaServer([](AaMessage& message) {
        if (print.isOn())
            controlPrintHeader(Dbg, "AaSysComControl: message received", message.get());
        serve(message.handle());
    }).run();
}

constinit AaServiceEu
    controlEu({"AaSysComControl",
               {AASYSCOM_CONTROL_DRAIN_CPID, AASYSCOM_CONTROL_ECHO_CPID, AASYSCOM_CONTROL_CPID},
               2048,
               7,
               EAaProEuSchedulingPolicy_RealTime},
              AaSysComControl);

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
    const AaServiceEu::Start result = controlEu.start();
    if (result == AaServiceEu::Start::NoEu)
        print.inf("AaSysComControlInit: AaSysComControl creation failed!");
    else if (result == AaServiceEu::Start::NoCpid)
        print.wrn("AaSysComControl: registration failed.");
}
