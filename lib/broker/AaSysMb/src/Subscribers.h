// Which process had a CPID when it was last subscribed in a zone, for all processes of the node.
//
// A broker that is behind cannot tell a second subscription, which it ignores, from that of the next process
// with the address. So the successor flushes what it inherits before its first one, on the same way and hence
// in order.
#pragma once
#include "AaSysComTypes.h"

bool aaMbSubscribersCreate(); // the CE
void aaMbSubscribersMap();
void aaMbSubscribersRemove();

// 0: none yet.
u32 aaMbLastSubscriber(u32 zone, TAaSysComCpid cpid);
u32 aaMbExchangeSubscriber(u32 zone, TAaSysComCpid cpid, u32 process);

// The process that has an address, 0 when nobody does.
u32 aaMbProcessOf(TAaSysComSicad client);
