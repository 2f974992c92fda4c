// The owner that last subscribed with each CPID in each zone, for all processes of the node.
//
// A CPID may go to a new owner before the broker notices that the old one has ended. It would then ignore the
// new owner's subscription as a second one. So the new owner first flushes the subscriptions of its
// predecessor. Both commands take the same way and arrive in this order.
#pragma once
#include "AaSysComClient.h"

bool aaMbSubscribersCreate(); // called by the CE
void aaMbSubscribersMap();
void aaMbSubscribersRemove();

// Both functions return the owner that subscribed last. The second one enters a new owner.
AaSysComOwner aaMbLastSubscriber(u32 zone, TAaSysComCpid cpid);
AaSysComOwner aaMbExchangeSubscriber(u32 zone, TAaSysComCpid cpid, const AaSysComOwner& owner);
