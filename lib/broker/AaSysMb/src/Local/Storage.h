// The publications and subscriptions that the local broker keeps.
//
// For each message id, it keeps either one publication (KeptPerId, KeptUntilTaken) or one publication of each
// publisher (KeptPerPublisher). It keeps only publications of its own node, and hands over the global ones to
// the server at each connection.
#pragma once
#include "AaClock.h"
#include "AaSysComClient.h"
#include "AaSysMb.h"
#include "AaSysMbStore.h"

struct SAaSysMbLocalPublication {
    TAaSysComSicad publisher;
    TAaSysComMsgId msgId;
    u32 zone;
    u32 mode;
    u32 rsv;
    std::vector<u8> data;
    u64 published = aaNow();

    TAaSysComSicad client() const { return publisher; }
};

// A publication that is kept back from a subscriber that is behind.
struct AaMbMissed : SAaSysMbLocalPublication {
    bool isLast;         // the subscription ended with this publication
    AaSysComOwner owner; // of the subscriber's address; the next one must not get this
};

struct SAaSysMbLocalSubscription {
    TAaSysComSicad subscriber;
    TAaSysComMsgId msgId;
    u32 mode;
    u32 zone;
    AaSysComOwner owner; // had the address when it was subscribed

    TAaSysComSicad client() const { return subscriber; }
};
