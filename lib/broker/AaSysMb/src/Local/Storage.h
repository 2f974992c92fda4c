// What the local broker keeps: publications that outlive their sending, and subscriptions.
//
// Of one message id there is either one publication of the modes 1 and 3, or any number of mode 2 from
// different publishers. Stored global publications are those of this node; the server asks for them again
// when it was away.
#pragma once
#include "AaClock.h"
#include "AaSysMb.h"
#include "AaSysMbStore.h"

struct AaMbPublication {
    TAaSysComSicad publisher;
    TAaSysComMsgId msgId;
    u32 zone;
    u32 mode;
    u32 rsv;
    std::vector<u8> data;
    u64 published = aaNow();

    TAaSysComSicad client() const { return publisher; }
};

// Kept back from a subscriber that is behind.
struct AaMbMissed : AaMbPublication {
    bool isLast; // the subscription has ended with it
};

struct AaMbSubscription {
    TAaSysComSicad subscriber;
    TAaSysComMsgId msgId;
    u32 mode;
    u32 zone;
    u32 process; // that had the address at the subscription, 0 when it is not known

    TAaSysComSicad client() const { return subscriber; }
};
