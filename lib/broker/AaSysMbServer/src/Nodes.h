// What the server knows of the nodes: which publications are stored there and which subscriptions exist. The
// publications themselves stay with the nodes' local brokers.
#pragma once
#include "AaSysMbStore.h"
#include "AaSysTime.h"
#include <list>
#include <optional>

struct AaMbServerRecord {
    TAaSysComSicad sicad;
    TAaSysComMsgId msgId;
    u32 mode;
    bool isListed = true; // by its node since the last connection

    TAaSysComSicad client() const { return sicad; }
};

// Items that a node handed over, until its own list of them was checked.
struct AaMbTraces {
    std::vector<u32> subscriptions, publications;
};

struct AaMbServerNode {
    TAaSysComNid id;
    u32 eventId; // counts the nodes that came
    AaMbStore<AaMbServerRecord> publications, subscriptions;
    std::optional<AaMbTraces> traces;
    u32 sent = 1, received = 1; // commands, the connection being the first: its broker notices a loss by them

    u64 connectTicks, lastIndicationTicks = 0, lastBufferedTicks = 0;
    SAaTimeOptimized lastIndicationTime = {};
    u32 indicationCount = 0;
    bool syncAnnounced = false, syncChecked = false, syncResult = false;
    u32 bufferedSubsBeforeCheck = 0, bufferedPubsBeforeCheck = 0; // items handed over
    u32 bufferedSubsAfterCheck = 0, bufferedPubsAfterCheck = 0;
    u32 reportedSent = 0, reportedNotSent = 0; // by the node's list
};

// In the order in which they connected.
using AaMbServerNodes = std::list<AaMbServerNode>;
