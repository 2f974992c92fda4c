// Some services obey their own node only, and know a node by the sender in the header, where a peer can write
// what it likes. So links and gateways ask here before they hand a message to the router. The test port does
// not: it speaks in the node's name by design.
#pragma once
#include "AaSysCom.h"

inline constexpr TAaSysComCpid aaSysComAccountServiceCpid = 0x63E, aaSysComPacketCaptureCpid = 0x655,
                               aaSysComSupervisionCpid = 0x615;

// Nothing that is published is for these.
constexpr bool aaSysComTakesOrdersOnly(TAaSysComCpid service)
{
    return service == aaSysComAccountServiceCpid || service == aaSysComPacketCaptureCpid ||
           service == AASYSCOM_INTERNAL_CONTROL_CPID;
}

// True, with a warning and a drop record of dropper (the door's CPID), when a header from outside is for such
// a service, for the supervision or for the echo, which would send it on, and names a sender on this node. The
// caller throws the message away.
bool aaSysComIsImpostor(const void* header, TAaSysComCpid dropper);
