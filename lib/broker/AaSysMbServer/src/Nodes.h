// What the server knows of the nodes: which publications are stored there and which subscriptions exist. The
// publications themselves stay with the nodes' local brokers.
#pragma once
#include "AaSysMbStore.h"
#include "AaSysTime.h"
#include <list>
#include <map>
#include <optional>

struct AaMbServerRecord {
    TAaSysComSicad sicad;
    TAaSysComMsgId msgId;
    u32 mode;

    TAaSysComSicad client() const { return sicad; }
};

// Items that a node handed over, until its own list of them was checked.
struct AaMbTraces {
    std::vector<u32> subscriptions, publications;
};

// The commands about one id that a node has not confirmed yet.
struct AaMbUnconfirmed {
    u32 first, last;            // in the count of all commands to the node
    bool isFromOthers = false;  // there was a publication of another node, or a subscriber who wants those
    bool isForOthers = false;   // it was to send what it stores to a subscriber elsewhere
    TAaSysComSicad deleted = 0; // whose publication it was to delete
};

struct AaMbServerNode {
    TAaSysComNid id;
    u32 eventId; // counts the nodes that came
    AaMbStore<AaMbServerRecord> publications, subscriptions;
    std::optional<AaMbTraces> traces;
    u32 commands = 0; // that were sent to it
    std::map<TAaSysComMsgId, AaMbUnconfirmed> unconfirmed{};
    TAaSysComMsgId nextToRepeat = 0; // of them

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
