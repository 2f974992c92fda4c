// The process that last subscribed with each CPID in each zone, for all processes of the node.
//
// A CPID may go to a new process before the broker notices that the old one has ended. It would then ignore
// the new process's subscription as a second one. So the new process first flushes the subscriptions of its
// predecessor. Both commands take the same way and arrive in this order.
#pragma once
#include "AaSysComTypes.h"

bool aaMbSubscribersCreate(); // called by the CE
void aaMbSubscribersMap();
void aaMbSubscribersRemove();

// Both functions return the process that subscribed last, or 0. The second one enters a new process.
u32 aaMbLastSubscriber(u32 zone, TAaSysComCpid cpid);
u32 aaMbExchangeSubscriber(u32 zone, TAaSysComCpid cpid, u32 process);

// Returns the process that has this address, or 0 if the address is free.
u32 aaMbProcessOf(TAaSysComSicad client);
