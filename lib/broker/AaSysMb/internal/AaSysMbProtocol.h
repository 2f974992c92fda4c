// The messages between clients, local brokers and the broker server. The payload of a command begins with
// SAaSysMbHeader. In a publication or forward, the published payload and 4 bytes of 0 follow.
#pragma once
#include "AaClock.h"
#include "AaRadParameters.h"
#include "AaSysComMsg.h"
#include "AaSysComTypes.h"
#include <cstddef>

constexpr u32 aaMbStoragePrinterKey = aaRadKey("AaSysMbStoragePrinterEnable");

constexpr TAaSysComCpid AASYSMB_LOCAL_CPID = 0x603;  // on AASYSCOM_NODE_LOCAL
constexpr TAaSysComCpid AASYSMB_SERVER_CPID = 0x602; // on AASYSCOM_NODE_MASTER

enum : TAaSysComMsgId {
    // Clients to brokers.
    AASYSMB_PUBL_CMD_MSG = 0x08A6,
    AASYSMB_SUBS_CMD_MSG = 0x08A5,
    AASYSMB_UNSUBS_CMD_MSG = 0x08CB,
    AASYSMB_UNPUBL_CMD_MSG = 0x08CE,
    AASYSMB_UNPUBL_OLD_CMD_MSG = 0x09CE, // the same command from older peers
    AASYSMB_FLUSH_CMD_MSG = 0x084E,
    // Server to local brokers.
    AASYSMB_FWD_CMD_MSG = 0x08A1, // a global publication; sent back to the server if no subscriber took it
    AASYSMB_SND_CMD_MSG = 0x08A2, // a global subscription
    AASYSMB_DEL_CMD_MSG = 0x08A0, // deletes an item; both directions
    AASYSMB_RESET_ACK_MSG = 0x08D4,
    // Local broker to server.
    AASYSMB_SUBS_NOTIF_MSG = 0x08A4,      // a subscription made before the connection
    AASYSMB_RESET_IND_MSG = 0x08D5,       // asks for a connection
    AASYSMB_SYNC_NOTIF_MSG = 0x1391,      // lists the items that were handed over
    AASYSMB_RESET_IND_CMD_MSG = 0x08D3,   // to the own local broker: the master node changed
    AASYSMB_NODE_LIST_TIMER_MSG = 0x1F22, // the server's own timer
    // Answers to commands that want one.
    AASYSMB_PUBL_REPLY_MSG = 0x0BA7,
    AASYSMB_UNPUBL_REPLY_MSG = 0x0BA8,
    AASYSMB_SUBS_REPLY_MSG = 0x0BA9,
    AASYSMB_UNSUBS_REPLY_MSG = 0x0BAA,
    AASYSMB_FLUSH_REPLY_MSG = 0x0BAB,
    // Requests for the brokers' data, and the answers.
    AASYSMB_NODE_DATA_GET_REQ_MSG = 0x10C5,
    AASYSMB_NODE_DATA_GET_RESP_MSG = 0x10C6,
    AASYSMB_LOCAL_DATA_GET_REQ_MSG = 0x1116,
    AASYSMB_LOCAL_DATA_GET_RESP_MSG = 0x1117,
    AASYSMB_INFO_REQ_MSG = 0x1425,
    AASYSMB_INFO_RESP_MSG = 0x1426
};

struct SAaSysMbHeader {
    u32 agent; // what built the command: an aaMbAgent... value
    u32 oper;  // publication, subscription or flush mode
    u32 ch;
    u32 zone;
    TAaSysComSicad sicad; // publisher, subscriber or flushed address
    u16 size;             // of the published payload
    TAaSysComMsgId msgId; // published or subscribed
    u32 rsv;              // payload format of the publication in the high byte, and the marks below
};
static_assert(offsetof(SAaSysMbHeader, size) == 20 && offsetof(SAaSysMbHeader, rsv) == 24);
static_assert(sizeof(SAaSysMbHeader) == 28);

constexpr u32 aaMbAgentPreparing = 16;  // not published yet; also the distance from the message to the header
constexpr u32 aaMbAgentClient = 0xFFFF; // built by the client functions
constexpr u32 aaMbAgentRaw = 0xF00F;    // built by a peer without the client functions
constexpr u32 aaMbAgentLocal = 0xF0F0;  // built by a local broker
constexpr u32 aaMbAgentServer = 0x0F0F; // built by the broker server
constexpr u32 aaMbRawMark = 1u << 20;   // in rsv: agent was aaMbAgentRaw
constexpr u32 aaMbReplyMark = 1u << 16; // in rsv: wants an answer
constexpr u32 aaMbMarks = aaMbRawMark | aaMbReplyMark;
constexpr u32 aaMbOperRefused = 0x6661;    // oper of a delete command: the publication was refused
constexpr u32 aaMbOperSendStored = 0xF00F; // oper of a send command: only the stored publications are wanted
// The same, but the stored publications come back to the server, as forwards for one subscriber. The server
// passes them on to the subscriber's node, so both ways are counted and a loss is noticed. A broker that
// accepts such forwards writes this value into its reset indication. Subscribers of older brokers, and of all
// other nodes if the publisher's broker is older, get stored publications straight from the publisher's node.
constexpr u32 aaMbOperReturnStored = 0xF011;
constexpr u32 aaMbZoneOne = 2; // zone of a forward for one subscriber, whose address is in ch

constexpr u32 aaMbChAgain = 1;   // ch of a forward: offered again, because no subscriber took it
constexpr u32 aaMbChResumes = 3; // ch of a reset indication: the node has not restarted, commands were lost

// This node's time in milliseconds. The newest publication of an id replaces the others, in whatever order
// the nodes hand over theirs. For this, the server sends its time in ch of a reset acknowledgement. A
// publication that is handed over, and its forwards to other nodes, say in ch when it was published, by the
// server's clock. Older brokers leave both 0.
inline u32 aaMbClock(u64 moment = aaNow())
{
    return u32(moment / aaMillisecond);
}

constexpr u32 aaMbPublicationTail = 4; // bytes behind the published payload
constexpr u32 aaMbMaxPublication = 65360;

constexpr u32 aaMbFormat(u32 rsv)
{
    return rsv >> 24;
}
// The format in rsv says which byte order the payload has, or the subscriber's node. Between nodes of the
// same order it stays AaSysComApf_Host.
constexpr u32 aaMbOwnOrder = aaHostIsBigEndian ? AaSysComApf_Big : AaSysComApf_Little;
constexpr u32 aaMbOtherOrder = aaHostIsBigEndian ? AaSysComApf_Little : AaSysComApf_Big;
constexpr u32 aaMbMarked(u32 rsv, u32 order)
{
    return aaMbFormat(rsv) == AaSysComApf_Host ? rsv | order << 24 : rsv;
}

enum class AaMbStatus : u32 {
    Accepted = 0,
    Refused = 3, // message id not supported, another mode is stored, or already subscribed
    NoPayload = 4,
    WrongZone = 5,
    WrongMode = 6,
    WrongAddress = 7, // never sent: the address to answer to is invalid
    UnknownNode = 8
};

struct SAaSysMbReply {
    SAaSysMbHeader command; // rsv is 0
    u32 status;
};
static_assert(sizeof(SAaSysMbReply) == 32);

// Head of AASYSMB_SYNC_NOTIF_MSG. tracedSubs + tracedPubs words follow: message id << 16 | CPID.
struct SAaSysMbSyncList {
    u32 nodeId;
    u32 sent;
    u32 notSent;
    u32 tracedSubs;
    u32 tracedPubs;
    u32 reserved;
};
static_assert(sizeof(SAaSysMbSyncList) == 24);
constexpr u32 aaMbMaxTraced = 512;
constexpr u32 AaSysMbMakeTraceId(TAaSysComMsgId msgId, TAaSysComSicad sicad)
{
    return u32(msgId) << 16 | (sicad & 0xFFFF);
}

// Payload of AASYSMB_INFO_REQ_MSG and head of its answers. The statistics begin with the server's run time in
// microseconds, low word first.
//
// In the answer to a local broker, sent and received count the commands between the two since they connected,
// including the connection itself. They show the broker that commands were lost. In other answers both are 0.
struct SAaSysMbInfoHead {
    u32 seqId;
    u32 infoId;
    u32 sent;     // by the server
    u32 received; // by the server
};
constexpr u32 aaMbInfoStatistics = 0, aaMbInfoNodes = 1;
