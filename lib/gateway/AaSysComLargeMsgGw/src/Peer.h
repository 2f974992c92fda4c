// The gateway's data about the gateway of another node. The two directions are independent of each other.
#pragma once
#include "AaClock.h"
#include "AaRTOSLargeBlocks.h"
#include "AaSysComLarge.h"
#include "Print.h"
#include <cstdlib>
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
    // Drop all messages that wait for the peer, or the message that the peer has sent only in part.
    void outboundPeerOffline(const char* function, const char* reason, Drop major);
    void inboundPeerOffline(const char* function, const char* reason);

    // Sends a request with the next number and, if it has a chunk, with these bytes of the queue's first
    // message. Returns false if no message could be created.
    template <class Request>
    bool sendRequest(Request request, SLargeMsgPayloadChunk chunk = {})
    {
        // The node would end if its daemon found no block for this message.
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
    // If the peer does not answer in time, the messages that wait now are dropped, and later ones are kept.
    void awaitAnswer(u32 timeout)
    {
        out.deadline = deadlineIn(timeout);
        out.asked = i64(out.queue.size());
    }
    AaMessage takeFirst();
    bool sendControl(TLargeMsgGwCtrlAction control);
    void sendResponse(Action action, Code code) const;
    bool send(AaMessage message) const;

    const TAaSysComSicad address;
    struct {
        Out state = Out::Offline;
        u32 seqNo = 0;              // of the latest request that was sent
        std::list<AaMessage> queue; // the first one is being sent while an acknowledgement is expected
        u32 sent = 0;               // bytes of the first one
        // The same in all sync requests, so that an answer to an earlier one is valid, too.
        const u32 challenge = u32(std::rand());
        u64 deadline = never;       // of the awaited answer
        i64 asked = 0;              // messages in the queue when it was asked for
        u64 nextLook = never;       // when to check whether the sync request was lost
        bool isUnreachable = false; // a link has given up a message since the latest synchronisation
    } out;
    struct {
        In state = In::Offline;
        u32 seqNo = 0; // of the latest request that was accepted
        AaMessage message;
        SAaSysComMsgHeader carried{};
        u32 received = 0;
        u64 deadline = never; // of the next chunk
    } in;
};
using Peer = SLargeMsgPeerInfo;

} // namespace AaLargeMsgGw
