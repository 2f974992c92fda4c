// The server's records of the nodes: which publications the node's local broker keeps, and which
// subscriptions it has. The server does not keep the publications themselves.
#pragma once
#include "AaSysMbStore.h"
#include "AaSysTime.h"
#include <list>
#include <optional>

struct SAaSysMbServerRecord {
    TAaSysComSicad sicad;
    TAaSysComMsgId msgId;
    u32 mode;
    u64 number;           // grows with each record of the server
    bool isListed = true; // its node has sent it since the last indication

    TAaSysComSicad client() const { return sicad; }
};

// Items that a node has handed over. They are kept until they have been compared with the node's own list.
struct AaMbTraces {
    std::vector<u32> subscriptions, publications;
};

struct SAaSysMbServerNode {
    TAaSysComNid id;
    u32 eventId; // counts the nodes that connected
    AaMbStore<SAaSysMbServerRecord> publications, subscriptions;
    std::optional<AaMbTraces> traces;
    u32 sent = 1, received = 1; // commands, including the connection; they show its broker a loss
    bool takesStored = false;   // its broker understands forwards for one subscriber
    bool isResumed = false;     // it has connected again without a restart

    u64 connectTicks, lastIndicationTicks = 0, lastBufferedTicks = 0;
    SAaTimeOptimized lastIndicationTime = {};
    u32 indicationCount = 0;
    bool syncAnnounced = false, syncChecked = false, syncResult = false;
    u32 bufferedSubsBeforeCheck = 0, bufferedPubsBeforeCheck = 0; // items that were handed over
    u32 bufferedSubsAfterCheck = 0, bufferedPubsAfterCheck = 0;
    u32 reportedSent = 0, reportedNotSent = 0; // according to the node's list
};

// In the order in which they connected.
using AaMbServerNodes = std::list<SAaSysMbServerNode>;
