// What the gateway keeps about another node's gateway. The two directions are independent conversations.
#pragma once
#include "AaClock.h"
#include "AaRTOSLargeBlocks.h"
#include "AaSysComLarge.h"
#include "Print.h"
#include <list>

namespace AaLargeMsgGw {

enum class ELargeMsgPeerOutboundStatus { Offline, SyncSent, SyncAcked, HeaderSent, ChunkSent };
enum class ELargeMsgPeerInboundStatus { Offline, ResyncCompact, ResyncChunk, SyncAcked, HeaderAcked };
using Out = ELargeMsgPeerOutboundStatus;
using In = ELargeMsgPeerInboundStatus;
const char* nameOf(Out state);
const char* nameOf(In state);
bool isInline(const AaMessage& message);

constexpr u64 never = UINT64_MAX;
inline u64 deadlineIn(u32 microseconds)
{
    return aaNow() + microseconds * (aaMillisecond / 1000);
}

struct SLargeMsgPeerInfo {
    explicit SLargeMsgPeerInfo(TAaSysComNid nid) : address(gatewayOf(nid)) {}

    void change(Out state, const char* function, const char* reason = "");
    void change(In state, const char* function, const char* reason = "");
    // Drops all that waits for the peer, and what it has sent half of.
    void outboundPeerOffline(const char* function, const char* reason, Drop major);
    void inboundPeerOffline(const char* function, const char* reason);

    // A request gets the next number and, where it has a chunk, those bytes of the queue's first message.
    // False when there is no message for it.
    template <class Request>
    bool sendRequest(Request request, SLargeMsgPayloadChunk chunk = {})
    {
        // The node ends when its daemon finds no block.
        if (!AaRtos::poolHasRoom(0, chunk.size))
            return false;
        request.header.seqNo = out.seqNo + 1;
        AaMessage message = createMessage(AASYSCOM_LMSGW_REQ_MSG, address, request, chunk.size);
        if (!message)
            return false;
        if (chunk.size)
            aaSysComLargeRead(out.queue.front().get(), chunk.offset, message.payload() + sizeof request,
                              chunk.size);
        ++out.seqNo;
        return send(std::move(message));
    }
    AaMessage takeFirst();
    bool sendControl(TLargeMsgGwCtrlAction control);
    void sendResponse(Action action, Code code) const;
    bool send(AaMessage message) const;

    const TAaSysComSicad address;
    struct {
        Out state = Out::Offline;
        u32 seqNo = 0;              // of the last request sent
        std::list<AaMessage> queue; // the first is under way while an acknowledgement is awaited
        u32 sent = 0;               // bytes of the first
        u32 challenge = 0;
        bool wasSynchronised = false;
        u64 deadline = never; // of the awaited answer
    } out;
    struct {
        In state = In::Offline;
        u32 seqNo = 0; // of the last request accepted
        AaMessage message;
        SAaSysComMsgHeader carried{};
        u32 received = 0;
        // We have given the peer a reason to synchronise, so its next sync request tells of no restart.
        bool expectsSync = false;
        u64 deadline = never; // of the next chunk
    } in;
};
using Peer = SLargeMsgPeerInfo;

} // namespace AaLargeMsgGw
