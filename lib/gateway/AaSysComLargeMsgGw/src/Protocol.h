// The messages between two gateways. All numbers are big-endian (payload format 2).
#pragma once
#include "AaMessage.h"
#include "AaSysComLargeMsgGw.h"
#include "AaSysComMsg.h"

namespace AaLargeMsgGw {

template <class T>
class Big {
public:
    constexpr Big(T value = {}) : bytes_(aaBig(value)) {}
    constexpr operator T() const { return aaBig(bytes_); }

private:
    T bytes_;
};

constexpr u32 protocolVersion = 1;

enum Action : u32 { Action_Sync = 1, Action_Header = 2, Action_Chunk = 3, Action_Control = 4 };
enum TLargeMsgGwCtrlAction : u32 { Control_Shutdown = 1, Control_Resync = 2 };
enum class Code : u8 { Accepted = 0, TooLarge = 3, NotCreated = 4, UnknownPeer = 5 };
constexpr u16 wantsAck = 1;

struct SLargeMsgGwStatus {
    Big<u16> flags;
    u8 reserved = 0;
    Code code = Code::Accepted;
};
struct SLargeMsgGwHeader {
    Big<u32> action;
    Big<u32> seqNo; // requests count from 1; a response has the latest accepted number
    SLargeMsgGwStatus status;
};
struct SLargeMsgSync {
    Big<u32> version, challenge, maxMsgSize, maxChunkSize;
};
struct SLargeMsgPayloadChunk { // its bytes follow
    Big<u32> offset, size;
};

struct Sync { // request and response
    SLargeMsgGwHeader header;
    SLargeMsgSync sync;
};
struct HeaderRequest {
    SLargeMsgGwHeader header;
    SAaSysComMsgHeader carried;
    Big<u32> total;
    SLargeMsgPayloadChunk chunk;
};
struct ChunkRequest {
    SLargeMsgGwHeader header;
    SLargeMsgPayloadChunk chunk;
};
struct ControlRequest {
    SLargeMsgGwHeader header;
    Big<u32> control;
};
// Replaces the descriptor of an inline payload, which follows.
struct Compact {
    Big<u32> format, size, location, reserved;
    SAaSysComMsgHeader carried;
};
constexpr u32 descriptorFormat = 1;

static_assert(sizeof(SLargeMsgGwHeader) == 12 && sizeof(Sync) == 28 && sizeof(HeaderRequest) == 40 &&
                  offsetof(HeaderRequest, total) == 28 && sizeof(ChunkRequest) == 20 &&
                  sizeof(ControlRequest) == 16 && sizeof(Compact) == 32,
              "they travel between nodes");

constexpr TAaSysComSicad gatewayOf(TAaSysComNid nid)
{
    return aaSysComAddress(AASYSCOM_LMSGGW_CPID, nid);
}

// Creates a message with this record and room for more bytes. Empty if the pool has no room.
template <class Record>
AaMessage createMessage(TAaSysComMsgId id, TAaSysComSicad receiver, const Record& record, u32 room = 0)
{
    AaMessage message(AaSysComMsgCreate(id, u32(sizeof record) + room, receiver));
    if (message) {
        aaMsg::setApf(message.get(), AaSysComApf_Big);
        aaStore(message.payload(), record);
    }
    return message;
}

} // namespace AaLargeMsgGw
