// The server's counters. The answer to an information request contains them in this layout.
#pragma once
#include "AaSysMbProtocol.h"
#include <cstddef>

// One received message.
struct SAaSysMbMessageRecord {
    u8 day, month;
    u16 year;
    u16 second;
    u8 minute, hour;
    u16 msgId;
    u16 millisecond;
    u32 sender;
    u32 receiver;
    u32 size;
    u32 format;
};
static_assert(sizeof(SAaSysMbMessageRecord) == 28);

struct SAaSysMbServerStats {
    u32 upTimeLow, upTimeHigh; // microseconds
    u32 received;
    u32 unknown; // messages with an id that the server does not know
    u32 logDbg, logInf, logWrn, logErr, logVip;
    u32 apiMessages; // commands of peers that build them themselves
    u32 apiErrors;   // refused ones among them
    SAaSysMbMessageRecord lastApiMessage, lastApiError, lastUnknown;
    u32 maxProcessingUs;
    SAaSysMbMessageRecord maxProcessingMessage;
    u32 destroyed;
    SAaSysMbMessageRecord lastInvalidSubs;
    u32 invalidSubs;
    SAaSysMbMessageRecord lastInvalidPubs;
    u32 invalidPubs;
    SAaSysMbMessageRecord lastNodeRemoved;
    u32 nodesRemoved;
    SAaSysMbMessageRecord lastInvalidNode;
    u32 invalidNodes;
    SAaSysMbMessageRecord lastInvalidMode;
    u32 invalidModes;
};
static_assert(offsetof(SAaSysMbServerStats, maxProcessingUs) == 128);
static_assert(offsetof(SAaSysMbServerStats, lastInvalidSubs) == 164);
static_assert(sizeof(SAaSysMbServerStats) == 324);

struct SAaSysMbNodesHead {
    SAaSysMbInfoHead info;
    u32 nodes;
    u32 nodeSize;
    u32 reserved[2];
};

struct SAaSysMbNodeInfo {
    u16 flags; // bit 0: the node sends a list of its items, 1: the list was checked, 2: nothing was missing
    u16 nodeId;
    u32 connectingMs;
    u8 day, month; // of the last reset indication, UTC
    u16 year;
    u16 second;
    u8 minute, hour;
    u16 indicationCount;
    u16 millisecond;
    u16 subscriptions, publications;
    u16 bufferedSubsBeforeCheck, bufferedPubsBeforeCheck;
    u16 bufferedSubsAfterCheck, bufferedPubsAfterCheck;
    u16 reportedSent, reportedNotSent;
    u32 eventId;
};
static_assert(sizeof(SAaSysMbNodesHead) == 32 && sizeof(SAaSysMbNodeInfo) == 40);

// Head of AASYSMB_NODE_DATA_GET_RESP_MSG. The records of the publications follow, then those of the
// subscriptions, and an empty record.
struct SAaSysMbNodeDataHead {
    u32 moreData;
    u32 nodeId;
    u32 publications;
    u32 subscriptions;
};
struct SAaSysMbNodeRecord {
    u32 sicad;
    u16 msgId;
    u16 reserved;
    u32 mode;
};
static_assert(sizeof(SAaSysMbNodeDataHead) == 16 && sizeof(SAaSysMbNodeRecord) == 12);
