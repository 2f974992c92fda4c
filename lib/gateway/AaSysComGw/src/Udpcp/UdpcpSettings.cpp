// Converts tags and R&D parameters into the start parameters of the gateway's instance.
#include "AaConfigRad.h"
#include "Print.h"
#include "UdpcpTransport.h"

namespace AaSysComGw {

namespace {

constexpr i32 notSet = -1;

// Written and read by the gateway EU.
UDPCP_StartParameters tagged = Udpcp::defaultParameters;
i32 singleAckMode = notSet;

void setResendTimout(u32 milliseconds)
{
    tagged.resendTimeout = milliseconds ? milliseconds : Udpcp::defaultParameters.resendTimeout;
    print.in(__func__).dbg("UDPCP resend timeout was set to %d", milliseconds);
}

void setSingleAckMode(u32 mode)
{
    singleAckMode = i32(mode);
    print.in(__func__).dbg("UDPCP single ack mode was set to %d", mode);
}

void setLoadBalancingSendDelay(u32 milliseconds)
{
    tagged.sendDelay = milliseconds;
    print.in(__func__).dbg("UDPCP load balancing send delay was set to %u", milliseconds);
}

void setLoadBalancingBurstSize(u32 fragments)
{
    tagged.burstSize = fragments;
    print.in(__func__).dbg("UDPCP load balancing burst size was set to %u", fragments);
}

void setPacketsPriority(u32 priority)
{
    tagged.packetsPriority = i32(priority);
    print.in(__func__).dbg("UDPCP packets priority was set to %u", priority);
}

void setSchedulerType(u32 policy)
{
    if (policy != EAaProEuSchedulingPolicy_RealTime && policy != EAaProEuSchedulingPolicy_Background)
        return print.wrn("Unknown UDPCP type of task scheduler (%u). Default "
                         "EAaProEuSchedulingPolicy_RealTime is used instead.",
                         policy);
    tagged.taskScheduler = policy;
    print.in(__func__).dbg("UDPCP task scheduler was set to %u", policy);
}

// off: the value for "off"; the next higher one means "on".
bool isOn(i32 value, i32 off, const char* name)
{
    if (value != off && value != off + 1)
        print.wrn("Unexpected value %d used for %s, using default value %d", value, name, 0);
    return value == off + 1;
}

} // namespace

std::span<const CNMapGwUDPCPCommunication::Setting> CNMapGwUDPCPCommunication::settings()
{
    static constexpr Setting table[] = {
        {"qox.service.aaudpcp.retransmit_timer", setResendTimout},
        {"qox.service.aaudpcp.sbit", setSingleAckMode},
        {"qox.service.aaudpcp.senddelay", setLoadBalancingSendDelay},
        {"qox.service.aaudpcp.burstsize", setLoadBalancingBurstSize},
        {"qox.service.aasyscom.gw.udpcp.packets_priority", setPacketsPriority},
        {"qox.service.aasyscom.gw.udpcp.task.scheduler", setSchedulerType}};
    return table;
}

UDPCP_StartParameters CNMapGwUDPCPCommunication::getUdpcpConfiguration()
{
    constexpr i32 parameterOff = 1, tagOff = 0;
    UDPCP_StartParameters parameters = tagged;
    if (const u32 timeout = AaConfigRadGetValue(aaRadKey("ERadQox_AaUDPCPTxMessageResendTimeout")))
        parameters.resendTimeout = timeout;
    if (const u32 retries = AaConfigRadGetValue(aaRadKey("ERadQox_AaUDPCPTxMessageResendRetries")))
        parameters.resendRetries = retries;
    if (const u32 mode = AaConfigRadGetValue(aaRadKey("ERadQox_AaUDPCPAckMode")))
        parameters.ackMode = isOn(i32(mode), parameterOff, "ERadQox_AaUDPCPAckMode");
    else if (singleAckMode != notSet)
        parameters.ackMode = isOn(singleAckMode, tagOff, "m_singleAckMode");
    if (const u32 mode = AaConfigRadGetValue(aaRadKey("ERadQox_AaUDPCPCrcInUse")))
        parameters.crcInUse = isOn(i32(mode), parameterOff, "ERadQox_AaUDPCPCrcInUse");
    return parameters;
}

} // namespace AaSysComGw
