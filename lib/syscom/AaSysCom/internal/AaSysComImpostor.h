// Some services only obey their own node, which they recognise by the sender in the header. But a peer can
// write any sender there. So links and gateways call aaSysComIsImpostor before they pass a message to the
// router. The test port does not, because it sends in the node's name by design.
#pragma once
#include "AaSysCom.h"

inline constexpr TAaSysComCpid aaSysComAccountServiceCpid = 0x63E, aaSysComPacketCaptureCpid = 0x655,
                               aaSysComSupervisionCpid = 0x615;

// True for services that never get publications.
constexpr bool aaSysComTakesOrdersOnly(TAaSysComCpid service)
{
    return service == aaSysComAccountServiceCpid || service == aaSysComPacketCaptureCpid ||
           service == AASYSCOM_INTERNAL_CONTROL_CPID;
}

// True if a message from outside names a sender on this node and is for such a service, for the supervision,
// or for the echo service, which would send it on. Then the caller must destroy it; a warning and a drop
// record under dropper, the CPID of the link or gateway, are already written.
bool aaSysComIsImpostor(const void* header, TAaSysComCpid dropper);
