// Receives large messages, one at a time from each peer. The original header comes from outside and is not
// checked yet. So the new message does not take over its length and type.
#include "AaRTOSLargeBlocks.h"
#include "AaSysComInternal.h"
#include "AaSysComLarge.h"
#include "AaSysComImpostor.h"
#include "AaSysComPoolRoom.h"
#include "Gateway.h"

namespace AaLargeMsgGw {

namespace {

// handleMessageHeader uses this filter for announced messages and isWholeCompact for compact ones,
// in both cases before the carried header is stored in a local message. A single match is enough
// to refuse the message, whatever its size.
bool mayBeCarried(const SAaSysComMsgHeader& carried)
{
    const u16 id = aaMsg::id(&carried);
    return id != AASYSCOM_EU_SHUTDOWN_MSG && !aaSysComIsForeign(id) &&
           !aaSysComIsImpostor(&carried, AASYSCOM_LMSGGW_CPID);
}

void deliverMessage(AaMessage message, const SAaSysComMsgHeader& carried)
{
    // aaStore overwrites the whole local header, so the local length is read before it and put
    // back afterwards. Otherwise the message would have the length that the peer claims, which
    // need not match this message.
    const u16 length = aaMsg::length(message.get());
    aaStore(message.get(), carried);
    aaMsg::setLength(message.get(), length);
    aaMsg::setMef(message.get(), AaSysComMef_Large);
    logMessage(Dbg, message, "Delivering message");
    // Read after the store, so this is the receiver from the carried header and not the one that
    // the local message had before.
    const TAaSysComSicad receiver = message.receiver();
    // With largeReroute, a message whose receiver is on another node goes to the same CPID on this
    // node instead. Without the flag, or if the receiver is here anyway, the message is sent as it
    // is.
    if (!aaSysComFlags.largeReroute || aaSysComNid(receiver) == aaSysComOwnNid()) {
        message.send();
        return;
    }
    // The handle can be empty after the conversion, so it is tested again before the redirect.
    AaSysComWordOrientedMsgToHost(message.handle());
    if (message)
        AaSysComMsgRedirect(message.handle(), aaSysComAddress(aaSysComCpid(receiver), aaSysComOwnNid()));
}

// Checks the pool again, because the announced message may be a thousand times as large as the request. If
// the payload is not in the pool, the message is small and may use half of the reserve. Otherwise, a flood
// for one application would keep all large messages out.
AaMessage createAnnounced(const HeaderRequest& request)
{
    const void* carried = &request.carried;
    const bool isInline = request.total <= aaSysComLargeMaxInline;
    // A payload up to the inline limit lies in the message itself and counts here. For a larger
    // one, only the header is counted.
    const u32 size = sizeof request.carried + (isInline ? u32(request.total) : 0);
    // An inline message must pass aaSysComPoolHasRoomFor in any case. A larger one passes at once
    // if poolHasRoom agrees, and needs the second check only if it does not. The empty result
    // makes handleMessageHeader answer NotCreated.
    if ((isInline || !AaRtos::poolHasRoom(aaSysComPoolReserve() / 2, size)) &&
        !aaSysComPoolHasRoomFor(carried, size, AASYSCOM_LMSGGW_CPID))
        return {};
    return AaMessage(AaSysComLargeMsgCreate(aaMsg::id(carried), request.total, aaMsg::receiver(carried)));
}

// Returns true if this has completed the message, which is then delivered.
bool absorbChunk(Peer& peer, std::span<const u8> bytes)
{
    // The bytes are appended at the count received so far. With 1000 bytes announced and chunks of
    // 400, the count goes 400, 800, 1000, and only the third call delivers. An announced size of 0
    // is complete at once, because 0 < 0 is false.
    aaSysComLargeWrite(peer.in.message.get(), peer.in.received, bytes.data(), u32(bytes.size()));
    peer.in.received += u32(bytes.size());
    if (peer.in.received < peer.in.message.size())
        return false;
    // The deadline is cleared before the message is moved out, since no further chunk is due. The
    // state is left to the caller: only handleMessageChunk has to change it.
    peer.in.deadline = never;
    deliverMessage(std::move(peer.in.message), peer.in.carried);
    return true;
}

// The caller must have checked that the message is at least as long as Compact, because the head
// is read before any other test. The declared size may be smaller than the bytes that arrived, but
// not larger.
bool isWholeCompact(const AaMessage& message, const char* function)
{
    const auto compact = message.as<Compact>();
    if (compact.format != descriptorFormat)
        logMessage(Err, message, "%s%s(): unexpected bef flag value: %u!=%u>, message dropped", prefix,
                   function, u32(compact.format), descriptorFormat);
    else if (compact.location != AaSysComLargeLocation_Inline)
        logMessage(Err, message, "%s%s(): payload flag value: %u!=%u, message dropped", prefix, function,
                   u32(compact.location), u32(AaSysComLargeLocation_Inline));
    else if (!aaFits(message.size(), sizeof compact, 1, compact.size))
        logMessage(Err, message, "%s%s(): payload size mismatch: %u+%u>%u, message dropped", prefix, function,
                   u32(compact.size), u32(sizeof compact), message.size());
    else if (!mayBeCarried(compact.carried))
        logMessage(Err, message, "%s%s(): Message dropped: msg id not allowed for large messages", prefix,
                   function);
    else
        return true;
    return false;
}

// handleUnsolicitedMessage sets these two states, and a sync request handled by handleSync ends
// them. They differ for compact messages: these are still delivered in ResyncCompact, but dropped
// in ResyncChunk.
bool waitsForResync(const Peer& peer)
{
    return peer.in.state == In::ResyncCompact || peer.in.state == In::ResyncChunk;
}

} // namespace

void CLargeMsgGW::handleSync(const AaMessage& request)
{
    if (!sanitySync(request, "sanitySyncRequest"))
        return;
    if (!isEnabled())
        return print.wrn("%s%s(): large messages disabled, sync request ignored, sender=0x%08X", prefix,
                         __func__, request.sender());
    Peer& peer = peerOf(aaSysComNid(request.sender()));
    // A sync request from a peer that is not offline means that it has begun anew. The rest of a
    // half-received message will not come, so that message is dropped before the new start.
    if (peer.in.state != In::Offline) {
        print.inf("%s%s(): Received proper sync from peer 0x%08X", prefix, __func__, peer.address);
        // The messages for the peer stay in their queue, because it may have asked for them since its
        // restart. If it does not know this gateway, it asks for a synchronisation in its next response.
        peer.inboundPeerOffline(__func__, "(): peer restart");
    }
    // The answer returns the challenge of the request, which the other side compares in
    // handleSyncAck. If it cannot be sent, the inbound state stays Offline, so that this side does
    // not count as synchronised while the peer still waits.
    if (!peer.send(createMessage(AASYSCOM_LMSGW_RESP_MSG, peer.address,
                                 createSync(request.as<Sync>().sync.challenge))))
        return print.wrn("%s(): Failed to create sync response message, dropping sync request, sender=0x%08X",
                         __func__, peer.address);
    printPeerValues(request, __func__);
    // The sender also starts from 0 in initPeersSynchronization, so its first request after this
    // has number 1.
    peer.in.seqNo = 0;
    peer.change(In::SyncAcked, __func__);
}

// Asks the peer to synchronise: in the response if it waits for one, otherwise in a request.
Peer& CLargeMsgGW::handleUnsolicitedMessage(TAaSysComNid nid, Action action, In state)
{
    // peerOf makes the peer known, so the next message finds it with lookupPeer and does not cause
    // another request to synchronise.
    Peer& peer = peerOf(nid);
    peer.change(state, __func__);
    // This must come before sendResponse, which puts in.seqNo into the answer. The peer's
    // sanityAck accepts UnknownPeer with number 0, whatever number it expects.
    peer.in.seqNo = 0;
    // A peer that has sent a compact or whole message expects no acknowledgement, and its
    // sanityAck would drop a response. Hence the separate control request.
    if (state == In::ResyncCompact)
        peer.sendControl(Control_Resync);
    else
        peer.sendResponse(action, Code::UnknownPeer);
    return peer;
}

// Returns NULL if no message can begin in the peer's present state.
Peer* CLargeMsgGW::peerForHeader(const AaMessage& request)
{
    constexpr const char* function = "handleMessageHeader";
    const TAaSysComNid nid = aaSysComNid(request.sender());
    const auto header = request.as<HeaderRequest>();
    const bool isWhole = header.chunk.size == header.total;
    Peer* peer = lookupPeer(nid);
    if (!peer) {
        logMessage(Wrn, request, "%s%s(): unsolicited message header received", prefix, function);
        peer = &handleUnsolicitedMessage(nid, Action_Header, isWhole ? In::ResyncCompact : In::ResyncChunk);
        // A whole message needs no further chunk, so it can be taken although the peer is not
        // synchronised. One in several chunks is refused here, and the peer sends it again from
        // its beginning after the synchronisation.
        return isWhole ? peer : nullptr;
    }
    if (peer->in.state == In::SyncAcked)
        return peer;
    if (waitsForResync(*peer)) {
        logMessage(Wrn, request, "%s%s(): waiting for resync. Header message is dropped", prefix, function);
        return nullptr;
    }
    // Only Offline and HeaderAcked get this far. In HeaderAcked the new header is dropped, and the
    // message already in progress is kept.
    logMessage(Err, request, "%s%s(): unexpected message header for inbound peer state %s, message dropped",
               prefix, function, nameOf(peer->in.state));
    // The peer synchronised before this gateway restarted. Since then, the gateway has only sent to it.
    if (peer->in.state == In::Offline && !isWhole)
        handleUnsolicitedMessage(nid, Action_Header, In::ResyncChunk);
    return nullptr;
}

void CLargeMsgGW::handleMessageHeader(const AaMessage& request)
{
    const auto header = request.as<HeaderRequest>();
    const u32 total = header.total, size = header.chunk.size;
    // The first chunk has to start at 0 and must not be longer than the whole message. This is
    // tested before peerForHeader, so that a malformed header neither creates a peer nor starts a
    // synchronisation.
    if (header.chunk.offset != 0 || size > total || !mayBeCarried(header.carried)) {
        logMessage(Wrn, request, "%s%s(): incorrect request, message dropped", prefix, __func__);
        return recordDrop(request, Drop::Malformed);
    }
    Peer* peer = peerForHeader(request);
    if (!peer)
        return;
    if (!sanityRequest(*peer, request, __func__))
        return logMessage(Wrn, request, "%s%s(): incorrect request, message dropped", prefix, __func__);
    // A configured limit of 0 means no limit.
    if (config_.maxMsgSize && total > config_.maxMsgSize) {
        logMessage(Err, request,
                   "%s%s(): large message payload size exceeds max allowed size %u, message rejected", prefix,
                   __func__, config_.maxMsgSize);
        return peer->sendResponse(Action_Header, Code::TooLarge);
    }
    // Created before the header is accepted, because Accepted makes the peer send the next chunk,
    // which needs a place to go.
    AaMessage message = createAnnounced(header);
    if (!message) {
        logMessage(Wrn, request, "%s%s(): failed to create local large message, message rejected", prefix,
                   __func__);
        return peer->sendResponse(Action_Header, Code::NotCreated);
    }
    // Only a message in several chunks is acknowledged and moves to HeaderAcked. If the header has
    // brought everything, the state stays as it is, and the peer goes on without an answer.
    if (size < total) {
        logMessage(Dbg, request, "%s%s(): new multichunk message", prefix, __func__);
        peer->in.deadline = deadlineIn(config_.chunkTimeout);
        peer->sendResponse(Action_Header, Code::Accepted);
        logMessage(Dbg, request, "%s%s(): new message header accepted", prefix, __func__);
        peer->change(In::HeaderAcked, __func__);
    }
    peer->in.message = std::move(message);
    peer->in.carried = header.carried;
    peer->in.received = 0;
    // The result is not needed: a whole message is delivered in this call, and one in several
    // chunks cannot be complete yet. If 400 of 1000 bytes came with the header, the next chunk
    // must have offset 400.
    absorbChunk(*peer, request.bytes().subspan(sizeof header, size));
}

void CLargeMsgGW::handleMessageChunk(const AaMessage& request)
{
    const TAaSysComNid nid = aaSysComNid(request.sender());
    Peer* peer = lookupPeer(nid);
    if (!peer) {
        logMessage(Wrn, request, "%s%s(): unsolicited message chunk received", prefix, __func__);
        handleUnsolicitedMessage(nid, Action_Chunk, In::ResyncChunk);
        return;
    }
    if (waitsForResync(*peer))
        return logMessage(Wrn, request, "%s%s(): waiting for resync. Chunk message is dropped", prefix,
                          __func__);
    // Only in HeaderAcked is there a message that a chunk can belong to.
    if (peer->in.state != In::HeaderAcked)
        return logMessage(Wrn, request,
                          "%s%s(): message chunk unexpected for inbound peer state %s, message dropped",
                          prefix, __func__, nameOf(peer->in.state));
    if (!sanityRequest(*peer, request, __func__))
        return;
    const SLargeMsgPayloadChunk chunk = request.as<ChunkRequest>().chunk;
    const u32 offset = chunk.offset, size = chunk.size, total = peer->in.message.size();
    // Chunks must follow each other exactly. A repeated chunk has too small an offset and a chunk
    // after a gap too large a one, so no byte is written twice or left out.
    if (offset != peer->in.received)
        return logMessage(Err, request,
                          "%s%s(): received offset %u differs from expected offset %u, message dropped",
                          prefix, __func__, offset, peer->in.received);
    // With a total of 1000, a chunk of 300 at offset 800 would end at 1100 and is dropped before
    // anything is acknowledged or written.
    if (!aaFits(total, offset, 1, size)) {
        logMessage(Err, request, "%s%s(): chunk exceeds message size %u + %u > %u", prefix, __func__, offset,
                   size, total);
        return recordDrop(request, Drop::Malformed);
    }
    logMessage(Dbg, request, "%s%s(): correct chunk", prefix, __func__);
    peer->sendResponse(Action_Chunk,
                       Code::Accepted); // first, so that the next chunk is sent while this one is copied
    if (absorbChunk(*peer, request.bytes().subspan(sizeof(ChunkRequest), size)))
        return peer->change(In::SyncAcked, __func__);
    // Each accepted chunk starts the time again, so chunkTimeout limits the pause between two
    // chunks and not the whole transfer.
    peer->in.deadline = deadlineIn(config_.chunkTimeout);
    logMessage(Dbg, request, "%s%s(): waiting for next chunk", prefix, __func__);
}

void CLargeMsgGW::handleInboundCompactMessage(AaMessage& message)
{
    const TAaSysComNid nid = aaSysComNid(message.sender());
    // Messages from this node are only expected if largeReroute is on. A sender without a node
    // number is refused in any case, since it cannot be assigned to a peer.
    if (!nid || ((nid == AASYSCOM_NODE_LOCAL || nid == config_.ownNid) && !aaSysComFlags.largeReroute)) {
        logMessage(Err, message, "%s%s(): compact message originating from local or unknown node, dropped",
                   prefix, __func__);
        return recordDrop(message, Drop::SenderNode);
    }
    // Must come before isWholeCompact, which reads the full head.
    if (message.size() < sizeof(Compact)) {
        logMessage(Err, message,
                   "%s%s(): payload of compact message less than minimum of %u, message dropped", prefix,
                   __func__, u32(sizeof(Compact)));
        return recordDrop(message, Drop::Malformed);
    }
    if (const Peer* peer = lookupPeer(nid); !peer) {
        logMessage(Wrn, message, "%s%s(): unsolicited compact message received", prefix, __func__);
        // The peer is asked to synchronise, but this message is still handled below, because it is
        // complete in itself.
        handleUnsolicitedMessage(nid, Action_Control, In::ResyncCompact);
    } else if (peer->in.state == In::ResyncChunk) {
        logMessage(Wrn, message, "%s%s(): waiting for resync. Compact message is dropped", prefix, __func__);
        return recordDrop(message, Drop::NotSynchronised);
    }
    if (!isWholeCompact(message, __func__))
        return recordDrop(message, Drop::Malformed);

    // This copy is needed because the memcpy below overwrites the head in the message, including
    // the carried header that deliverMessage needs.
    const auto compact = message.as<Compact>();
    const SAaSysComLargeMsgDescriptor descriptor{descriptorFormat, compact.size,
                                                 AaSysComLargeLocation_Inline};
    // The compact head is replaced by the head of a local inline message. Both must have the same
    // length, so that the payload behind them can stay where it is.
    static_assert(sizeof compact == aaSysComLargeInlineHead);
    std::memcpy(message.payload(), &descriptor, sizeof compact);
    // Uses the declared size, so surplus bytes at the end are cut off. It must be set before
    // deliverMessage, which keeps the length it finds.
    aaMsg::setLength(message.get(), u16(aaSysComHeaderSize + sizeof compact + compact.size));
    deliverMessage(std::move(message), compact.carried);
}

} // namespace AaLargeMsgGw
