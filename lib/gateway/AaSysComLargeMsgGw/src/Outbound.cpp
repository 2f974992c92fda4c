// Sends large messages. The messages for a peer wait in its queue and are sent in order, one chunk at a time.
#include "AaRTOSAccounts.h"
#include "AaReport.h"
#include "AaSysComLarge.h"
#include "Gateway.h"

namespace AaLargeMsgGw {

namespace {

// In microseconds, as deadlineIn expects. The time between two looks at a sync request that is
// still unanswered.
constexpr u32 halfSecond = 500'000;

// Sends the message itself, with a new header.
void sendCompactMessage(const Peer& peer, AaMessage message)
{
    void* header = message.get();
    // Size and header are read before the store replaces the start of the payload. This must also
    // precede the setters below, or the peer would get the gateway's id and receiver as those of
    // the original message.
    aaStore(aaMsg::payload(header), Compact{descriptorFormat, message.size(), AaSysComLargeLocation_Inline, 0,
                                            aaLoad<SAaSysComMsgHeader>(header)});
    aaMsg::setId(header, AASYSCOM_LMSGW_COMPACT_MSG);
    aaMsg::setReceiver(header, peer.address);
    aaMsg::setFlags(header, 0);
    aaMsg::setApf(header, AaSysComApf_Big);
    // The message has already left the queue and no acknowledgement follows, so the result changes
    // nothing here.
    peer.send(std::move(message));
}

// Also maps the payload.
bool canBeSent(const AaMessage& message, TAaSysComNid target, const char* function)
{
    // Such a message would come back here again and again.
    if (target == AaSysComGetOwnNid() || target == AASYSCOM_NODE_LOCAL ||
        aaSysComCpid(message.receiver()) == AASYSCOM_LMSGGW_CPID) {
        logMessage(Err, message, "%s%s(): large message for a gateway or the own node, dropped", prefix,
                   function);
        return false;
    }
    // The payload is only mapped after the sanity check has passed. A null payload is accepted for
    // an empty message, but otherwise means that there is nothing to read the chunks from.
    return AaSysComLargeMsgSanityCheck(message.get(), Err, print.featureId, function) ==
               AaSysComLargeResult_Ok &&
           (message.payload() || !message.size());
}

} // namespace

void CLargeMsgGW::handleOutboundMessage(AaMessage& message)
{
    // A result of 0 means that no rerouting applies, and the receiver's own node is the target.
    const TAaSysComNid rerouted = reroutings_.checkRerouting(message.receiver());
    const TAaSysComNid target = rerouted ? rerouted : aaSysComNid(message.receiver());
    if (!canBeSent(message, target, __func__))
        return recordDrop(message, Drop::Malformed);
    Peer& peer = peerOf(target);
    // Queued before the state is looked at, so that the message shares the fate of the others if
    // the synchronisation fails. In SyncSent, HeaderSent and ChunkSent it simply waits: the
    // handler of the awaited answer goes on with the queue.
    peer.out.queue.push_back(std::move(message));
    if (peer.out.state == Out::Offline)
        initPeersSynchronization(peer);
    else if (peer.out.state == Out::SyncAcked)
        sendMessages(peer);
}

bool CLargeMsgGW::sendSync(Peer& peer)
{
    // Neither the state nor the deadline of the answer is changed here, so repeatLostSync can send
    // the request again without giving the peer more time.
    const Sync request = createSync(peer.out.challenge);
    print.in(__func__).dbg("target=0x%08X sender=0x%08X maxMsgSize=%u maxChunkSize=%u, challenge=0x%X",
                           peer.address, gatewayOf(u16(config_.ownNid)), config_.maxMsgSize,
                           config_.largestChunk(), peer.out.challenge);
    return peer.send(createMessage(AASYSCOM_LMSGW_REQ_MSG, peer.address, request));
}

// Sends the sync request again if a link has given it up, because the peer may be back before the deadline,
// or if the peer's node has sent something since, because some links report no loss. Without such a sign, the
// request is not repeated: this would look like life, and senders would wait for a dead node.
void CLargeMsgGW::repeatLostSync(Peer& peer)
{
    const AaRtos::Account& node = AaRtos::accountOf(aaSysComNid(peer.address));
    // Once set, this stays set until handleSyncAck clears it. So after a loss the request is
    // repeated at every look, even if the node takes messages again.
    peer.out.isUnreachable |= !node.takes;
    if (peer.out.isUnreachable || node.isHeard)
        sendSync(peer);
    peer.out.nextLook = deadlineIn(halfSecond);
}

bool CLargeMsgGW::initPeersSynchronization(Peer& peer)
{
    // The receiving side sets its number to 0 in handleSync as well, so both count the next
    // request as 1.
    peer.out.seqNo = 0;
    if (!sendSync(peer)) {
        // The queue can be empty if a resynchronisation was asked for while nothing was waiting.
        // The report then shows zeros instead of reading a first message that does not exist.
        const bool waits = !peer.out.queue.empty();
        AaSysComRaiseNonFatal(
            aaCodeSysComInvalid,
            "%s%s(): failed to create sync message, message dropped msgId=0x%04X rcv=0x%08X", prefix,
            __func__, waits ? peer.out.queue.front().id() : 0, waits ? peer.out.queue.front().receiver() : 0);
    } else {
        // Counts the messages that wait now, so the one that caused the synchronisation must
        // already be in the queue.
        peer.awaitAnswer(config_.responseTimeout);
        peer.out.nextLook = deadlineIn(halfSecond);
        peer.change(Out::SyncSent, __func__);
        return true;
    }
    // This drops the whole queue and returns to Offline, so the next outbound message tries to
    // synchronise again.
    peer.outboundPeerOffline(__func__, "(): synchronization failed", Drop::NotSynchronised);
    return false;
}

// The message that was being sent stays the first one, and is sent again from its beginning.
void CLargeMsgGW::handleReSync(Peer& peer)
{
    print.in(__func__).dbg("AASYSCOM_LMSGW_ACTION_RESYNC received from 0x%x", peer.address);
    // Don't synchronise twice: the answer to the first request is enough.
    if (peer.out.state != Out::SyncSent && !initPeersSynchronization(peer))
        AaSysComRaiseNonFatal(aaCodeSysComInvalid, "Resynchronization failed, node id 0x%x",
                              aaSysComNid(peer.address));
}

Peer* CLargeMsgGW::basicSanityAck(const AaMessage& response, const char* name, const char* function)
{
    if (!isEnabled()) {
        logMessage(Wrn, response, "%s%s%s: large messages disabled, unexpected %s, message dropped", prefix,
                   function, "()", name);
        return nullptr;
    }
    // Uses lookupPeer and not peerOf, so an unsolicited answer does not create a peer.
    Peer* peer = lookupPeer(aaSysComNid(response.sender()));
    if (!peer)
        logMessage(Wrn, response, "%s%s%s: unsolicited %s, message dropped", prefix, function, "()", name);
    return peer;
}

Peer* CLargeMsgGW::sanityAck(const AaMessage& response, const char* name, const char* function)
{
    Peer* peer = basicSanityAck(response, name, function);
    if (!peer)
        return nullptr;
    const auto header = response.as<SLargeMsgGwHeader>();
    // An acknowledgement is only awaited in these two states, and it must have the number of the
    // latest request. If that is 7, an answer with 6 is late and is dropped. The exception is
    // UnknownPeer with 0, sent by a gateway that has lost its count, for example in a restart.
    if (peer->out.state != Out::HeaderSent && peer->out.state != Out::ChunkSent)
        logMessage(Wrn, response,
                   "%s%s%s: unexpected %s for peer state %s, expected state %s or %s, message dropped",
                   prefix, function, "()", name, nameOf(peer->out.state), nameOf(Out::HeaderSent),
                   nameOf(Out::ChunkSent));
    else if (header.seqNo != peer->out.seqNo &&
             (header.seqNo != 0 || header.status.code != Code::UnknownPeer))
        logMessage(Wrn, response, "%s%s%s: %s: unexpected seqNo  %u!=%u, message dropped", prefix, function,
                   "()", name, u32(header.seqNo), peer->out.seqNo);
    else
        return peer;
    return nullptr;
}

void CLargeMsgGW::handleSyncAck(const AaMessage& response)
{
    Peer* peer = basicSanityAck(response, "sync ack", __func__);
    if (!peer)
        return;
    // A repeated sync request can be answered twice. The first answer leads out of SyncSent, and
    // the second one ends here.
    if (peer->out.state != Out::SyncSent)
        return logMessage(Wrn, response, "%s%s(): unexpected sync ack for peer state %s, message dropped",
                          prefix, __func__, nameOf(peer->out.state));
    const u32 challenge = response.as<Sync>().sync.challenge;
    if (challenge != peer->out.challenge)
        print.wrn("%s(): peer peer must response with same challenge value (%u!=%u), sync message dropped",
                  "sanitySyncResponse", challenge, peer->out.challenge);
    // A wrong challenge is only logged above. Here it has the same result as other invalid values:
    // the queue is dropped and the peer is offline.
    if (challenge != peer->out.challenge || !sanitySync(response, "sanitySyncResponse"))
        return peer->outboundPeerOffline(__func__, "(): Invalid sync ack received", Drop::NotSynchronised);
    printPeerValues(response, __func__);
    // The request has been answered, so repeatLostSync has nothing more to look for.
    peer->out.nextLook = never;
    peer->out.isUnreachable = false;
    // The state is still SyncSent here. sendMessages sets the next one: SyncAcked if the queue
    // could be emptied, HeaderSent if a message needs more chunks, or Offline after a failure.
    sendMessages(*peer);
}

void CLargeMsgGW::sendMessages(Peer& peer)
{
    // Compact messages and those that fit into the header request need no answer, so the loop
    // sends them one after another. It stops at the first message in several chunks, and
    // handleMessageDataAck calls this again when that one is done.
    while (!peer.out.queue.empty()) {
        // A compact message is itself sent and leaves the queue first. In the other case the
        // message must stay the first one during sendHeader, because sendRequest copies the bytes
        // from there.
        if (isInline(peer.out.queue.front()))
            sendCompactMessage(peer, peer.takeFirst());
        else if (sendHeader(peer))
            peer.takeFirst();
        else
            return;
    }
    peer.out.deadline = never;
    peer.change(Out::SyncAcked, __func__, "no chunk pending");
}

// Returns true if this has sent the whole message.
bool CLargeMsgGW::sendHeader(Peer& peer)
{
    constexpr const char* function = "sendMessages";
    const AaMessage& message = peer.out.queue.front();
    // If the header can take 400 bytes, a message of 1000 starts with 400 and asks for an
    // acknowledgement. One of 300 goes out whole without asking, and so does an empty one with
    // size 0.
    const u32 total = message.size(), size = std::min(total, config_.largestHeaderChunk());
    const HeaderRequest request{{Action_Header, 0, {size < total ? wantsAck : u16(0)}},
                                aaLoad<SAaSysComMsgHeader>(message.get()),
                                total,
                                {0, size}};
    // Set anew for each header, so a message that is repeated after a resynchronisation starts
    // from its beginning.
    peer.out.sent = size;
    if (!peer.sendRequest(request, request.chunk)) {
        AaSysComRaiseNonFatal(
            aaCodeSysComInvalid,
            "Failed to create large header message, id=%0x04X receiver=0x%08X sender=0x%08X", message.id(),
            message.receiver(), message.sender());
        // Must come after the report above, because it clears the queue and message refers to its
        // first element.
        peer.outboundPeerOffline(function, "(): Failed to create large header message",
                                 Drop::NotSynchronised);
    } else if (size == total) {
        return true;
    } else {
        peer.awaitAnswer(config_.responseTimeout);
        peer.change(Out::HeaderSent, function, "chunk pending");
    }
    return false;
}

void CLargeMsgGW::sendChunk(Peer& peer)
{
    const AaMessage& message = peer.out.queue.front();
    // handleMessageDataAck only calls this while bytes are left, so the difference cannot fall
    // below 0. With 1000 bytes, 800 sent and chunks of up to 400, the last chunk has 200.
    const u32 offset = peer.out.sent, size = std::min(message.size() - offset, config_.largestChunk());
    peer.awaitAnswer(config_.responseTimeout);
    const ChunkRequest request{{Action_Chunk, 0, {wantsAck}}, {offset, size}};
    if (!peer.sendRequest(request, request.chunk)) {
        AaSysComRaiseNonFatal(aaCodeSysComInvalid, "%s%s%s: failed to create chunk message to peer 0x%08X",
                              prefix, __func__, "()", peer.address);
        return peer.outboundPeerOffline(__func__, "(): failed to send chunk.", Drop::NotSynchronised);
    }
    print.in(__func__).dbg("%s%s%s: chunk msgId=0x%04X rcv=0x%08X snd=0x%08X", prefix, __func__, "()",
                           message.id(), message.receiver(), message.sender());
    // Increased only after the request was sent. This counts bytes sent, not bytes acknowledged,
    // and the next acknowledgement decides how to go on.
    peer.out.sent += size;
    peer.change(Out::ChunkSent, __func__);
}

void CLargeMsgGW::handleMessageDataAck(const AaMessage& response)
{
    const auto header = response.as<SLargeMsgGwHeader>();
    const char* name = header.action == Action_Header ? "hdr ack" : "chunk ack";
    logMessage(Dbg, response, "%s%s(): %s", prefix, __func__, name);
    Peer* peer = sanityAck(response, name, __func__);
    if (!peer)
        return;
    // In HeaderSent and ChunkSent, which sanityAck has made sure of, the message being sent is
    // still the first in the queue.
    const AaMessage& message = peer->out.queue.front();
    // Tested before the other negative codes, because here the message is kept and sent again,
    // while they drop it.
    if (header.status.code == Code::UnknownPeer)
        return handleReSync(*peer);
    if (header.status.code != Code::Accepted) {
        logMessage(Wrn, message, "%s%s(): Received negative ACK code=%u from peer, message dropped", prefix,
                   __func__, u32(header.status.code));
        recordDrop(message, Drop::Rejected);
    } else if (peer->out.sent < message.size()) {
        return sendChunk(*peer);
    } else {
        logMessage(Dbg, message, "%s%s(): message transfer complete, payloadSize=%u", prefix, __func__,
                   message.size());
    }
    // Reached when the message is complete or rejected. It is removed only now, since the lines
    // above still use the reference to it. A rejection affects this message alone, and the next
    // one is tried.
    peer->takeFirst();
    sendMessages(*peer);
}

} // namespace AaLargeMsgGw
