// The account service and the packet capture obey their own node only, and know a node by the sender in the
// header, where a peer can write what it likes. So links and gateways ask here before they hand a message to
// the router, and the broker before it delivers. The test port does not: it speaks in the node's name by
// design.
#pragma once
#include "AaSysCom.h"

inline constexpr TAaSysComCpid aaSysComAccountServiceCpid = 0x63E, aaSysComPacketCaptureCpid = 0x655;

constexpr bool aaSysComObeysOwnNodeOnly(TAaSysComCpid service)
{
    return service == aaSysComAccountServiceCpid || service == aaSysComPacketCaptureCpid;
}

// True, with a warning and a drop record of dropper (the door's CPID), when a header from outside is for such
// a service and names a sender on this node. The caller throws the message away.
bool aaSysComIsImpostor(const void* header, TAaSysComCpid dropper);
