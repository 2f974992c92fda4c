// Checks each message and calls its handler. Also handles control requests and expired deadlines.
#include "Gateway.h"
#include "AaSysComInternal.h"

namespace AaLargeMsgGw {

namespace {

bool hasSize(const AaMessage& message, u64 least, const char* function, const char* what)
{
    if (message.size() >= least)
        return true;
    logMessage(Wrn, message, "%s(): %spayload size %u less than minimum %u, message dropped", function, what,
               message.size(), u32(std::min<u64>(least, UINT32_MAX)));
    return false;
}

bool isWholeSync(const AaMessage& message, const char* function, const char* what)
{
    if (!hasSize(message, sizeof(Sync), function, what))
        return false;
    if (message.as<Sync>().sync.version == 0)
        logMessage(Wrn, message, "%s(): %sversion cannot be 0, message dropped", function, what);
    return message.as<Sync>().sync.version != 0;
}

template <class Request>
bool holdsItsChunk(const AaMessage& message, const char* function, const char* what)
{
    return hasSize(message, sizeof(Request), function, what) &&
           hasSize(message, sizeof(Request) + u64(message.as<Request>().chunk.size), function, what);
}

bool structureSanityRequest(const AaMessage& request)
{
    if (!hasSize(request, sizeof(SLargeMsgGwHeader), __func__, ""))
        return false;
    switch (const u32 action = request.as<SLargeMsgGwHeader>().action) {
    case Action_Sync:
        return isWholeSync(request, __func__, "sync request, ");
    case Action_Header:
        return holdsItsChunk<HeaderRequest>(request, __func__, "msg header data, ");
    case Action_Chunk:
        return holdsItsChunk<ChunkRequest>(request, __func__, "msg chunk data, ");
    case Action_Control:
        return true;
    default:
        logMessage(Wrn, request, "%s(): unsupported value AASYSCOM_LMSGW_REQ_MSG:action=%u, message dropped",
                   __func__, action);
        return false;
    }
}

bool structureSanityResponse(const AaMessage& response)
{
    if (!hasSize(response, sizeof(SLargeMsgGwHeader), __func__, ""))
        return false;
    switch (const u32 action = response.as<SLargeMsgGwHeader>().action) {
    case Action_Sync:
        return isWholeSync(response, __func__, "sync response, ");
    case Action_Header:
    case Action_Chunk:
        return true;
    default:
        logMessage(Wrn, response,
                   "%s(): unsupported value AASYSCOM_LMSGW_RESP_MSG:action=%u, message dropped", __func__,
                   action);
        return false;
    }
}

bool mayEnter(const AaMessage& message, const char* function, bool (*isWhole)(const AaMessage&))
{
    Drop reason = Drop::Malformed;
    if (aaMsg::isLarge(message.get())) {
        logMessage(Err, message, "%s%s(): Message dropped: msg id not allowed for large messages", prefix,
                   function);
    } else if (aaSysComCpid(message.sender()) != AASYSCOM_LMSGGW_CPID) {
        logMessage(Err, message, "%s%s(): Message dropped: sender CPID must be 0x%04X for this msg id",
                   prefix, function, AASYSCOM_LMSGGW_CPID);
        reason = Drop::SenderCpid;
    } else if (isWhole(message)) {
        return true;
    }
    recordDrop(message, reason);
    return false;
}

} // namespace

void CLargeMsgGW::handleMessage(AaMessage& message)
{
    logMessage(Dbg, message, "%s%s()", prefix, __func__);
    const TAaSysComMsgId id = message.id();
    if (id == AASYSCOM_LMSGW_REQ_MSG)
        return handleLmsGwReqMsg(message);
    if (id == AASYSCOM_LMSGW_RESP_MSG)
        return handleLmsGwRespMsg(message);
    if (aaMsg::isLarge(message.get()))
        return handleOutboundMessage(message);
    switch (id) {
    case AASYSCOM_LMSGW_COMPACT_MSG:
        return handleInboundCompactMessage(message);
    case AASYSCOM_LMSGW_ADD_REROUTING_REQ_MSG:
        return reroutings_.handleAddRequest(message);
    case AASYSCOM_LMSGW_REMOVE_REROUTING_REQ_MSG:
        return reroutings_.handleRemoveRequest(message);
    }
    if (aaSysComShouldLogRefusal(message.get()))
        logMessage(Wrn, message, "%s%s(): neither large nor other recognizable message, dropped", prefix,
                   __func__);
    recordDrop(message, Drop::Malformed);
}

void CLargeMsgGW::handleLmsGwReqMsg(const AaMessage& request)
{
    if (!mayEnter(request, __func__, structureSanityRequest))
        return;
    switch (request.as<SLargeMsgGwHeader>().action) {
    case Action_Sync:
        return handleSync(request);
    case Action_Header:
        return handleMessageHeader(request);
    case Action_Chunk:
        return handleMessageChunk(request);
    case Action_Control:
        return handleControl(request);
    }
}

void CLargeMsgGW::handleLmsGwRespMsg(const AaMessage& response)
{
    if (!mayEnter(response, __func__, structureSanityResponse))
        return;
    if (response.as<SLargeMsgGwHeader>().action == Action_Sync)
        handleSyncAck(response);
    else
        handleMessageDataAck(response);
}

Peer* CLargeMsgGW::lookupPeer(TAaSysComNid nid)
{
    const auto found = peers_.find(nid);
    if (found == peers_.end()) {
        print.wrn("%s%s(): peer not found, nid=0x%04X", prefix, __func__, nid);
        return nullptr;
    }
    Peer& peer = found->second;
    print.in(__func__).dbg("nid=0x%04X peer=%p status %s/%s", nid, static_cast<void*>(&peer),
                           nameOf(peer.out.state), nameOf(peer.in.state));
    return &peer;
}

bool CLargeMsgGW::sanityRequest(Peer& peer, const AaMessage& request, const char* function)
{
    const u32 seqNo = request.as<SLargeMsgGwHeader>().seqNo;
    if (seqNo != peer.in.seqNo + 1) {
        logMessage(Wrn, request, "%s%s%s: Unexpected request sequence number (%u!=%u+1), message dropped",
                   prefix, function, "()", seqNo, peer.in.seqNo);
        return false;
    }
    peer.in.seqNo = seqNo;
    return true;
}

Sync CLargeMsgGW::createSync(u32 challenge) const
{
    return {{Action_Sync}, {protocolVersion, challenge, config_.maxMsgSize, config_.largestChunk()}};
}

bool CLargeMsgGW::sanitySync(const AaMessage& message, const char* function)
{
    const auto [header, sync] = message.as<Sync>();
    if (header.seqNo != 0)
        print.wrn("%s%s: initial seqNo size should be 0 but is %u, dropping sync message, sender=0x%08X",
                  prefix, function, u32(header.seqNo), message.sender());
    else if (sync.maxMsgSize == 0)
        print.wrn("%s%s: peer maxMsgSize should not be 0, dropping sync message, sender=0x%08X", prefix,
                  function, message.sender());
    else if (sync.maxChunkSize == 0)
        print.wrn("%s%s: peer maxChunkSize should not be 0, dropping sync message, sender=0x%08X", prefix,
                  function, message.sender());
    else
        return true;
    return false;
}

void CLargeMsgGW::printPeerValues(const AaMessage& message, const char* function) const
{
    const SLargeMsgSync sync = message.as<Sync>().sync;
    const u32 peer = message.sender(), version = sync.version, maxMsgSize = sync.maxMsgSize;
    print.inf("%s%s(): peer 0x%08X maxMsgSize: %u maxChunkSize: %u version: %u", prefix, function, peer,
              maxMsgSize, u32(sync.maxChunkSize), version);
    if (version != protocolVersion)
        print.wrn("%s%s(): peer 0x%08X version %u different from local version %u", prefix, function, peer,
                  version, protocolVersion);
    if (maxMsgSize != config_.maxMsgSize)
        print.wrn("%s%s(): peer 0x%08X maxMsgSize %u different from local maxMsgSize %u", prefix, function,
                  peer, maxMsgSize, config_.maxMsgSize);
}

void CLargeMsgGW::handleControl(const AaMessage& request)
{
    const TAaSysComNid nid = aaSysComNid(request.sender());
    Peer* peer = lookupPeer(nid);
    if (!peer)
        return logMessage(Wrn, request, "%s%s(): unsolicited control message, dropped", prefix, __func__);
    const auto [header, control] = request.as<ControlRequest>();
    if (control == Control_Resync && header.seqNo == 1) // from a restarted peer, which counts from 1 again
        peer->in.seqNo = 0;
    if (!sanityRequest(*peer, request, __func__))
        return;
    if (control == Control_Shutdown) {
        print.inf("%s%s(): received shutdown notification from peer 0x%08X", prefix, __func__, peer->address);
        peer->outboundPeerOffline(__func__, "(): peer shutdown", Drop::NotSynchronised);
        peer->inboundPeerOffline(__func__, "(): peer shutdown");
        peers_.erase(nid);
    } else if (control == Control_Resync) {
        handleReSync(*peer);
    } else {
        logMessage(Wrn, request, "%s%s(): unsupported control action %u, ignored", prefix, __func__,
                   u32(control));
    }
}

u32 CLargeMsgGW::endOverdue(u64 now)
{
    u64 next = never;
    for (auto& [nid, peer] : peers_) {
        if (peer.out.deadline <= now) {
            // The peer may have come back since it was asked, so later messages are tried again.
            std::list<AaMessage> later;
            later.splice(later.end(), peer.out.queue, std::next(peer.out.queue.begin(), peer.out.asked),
                         peer.out.queue.end());
            peer.outboundPeerOffline("handleOutboundTimerMessage",
                                     peer.out.state == Out::HeaderSent  ? "(): header ack timeout"
                                     : peer.out.state == Out::ChunkSent ? "(): chunk ack timeout"
                                                                        : "(): sync timeout",
                                     Drop::Timeout);
            peer.out.queue.swap(later);
            if (!peer.out.queue.empty())
                initPeersSynchronization(peer);
        }
        if (peer.out.nextLook <= now)
            repeatLostSync(peer);
        if (peer.in.deadline <= now)
            peer.inboundPeerOffline("handleInboundTimerMessage", "(): chunk timeout");
        next = std::min({next, peer.out.deadline, peer.out.nextLook, peer.in.deadline});
    }
    return next == never ? AASYSCOM_WAIT_FOREVER : u32((next - now) / 1000 + 1);
}

void CLargeMsgGW::handleShutdownNotification()
{
    for (auto& [nid, peer] : peers_) {
        if (!peer.sendControl(Control_Shutdown))
            print.wrn("%s%s(): failed to create ctrl message for peer=0x%08X", prefix, __func__,
                      peer.address);
        peer.outboundPeerOffline(__func__, "(): shutdown", Drop::NotSynchronised);
        peer.inboundPeerOffline(__func__, "(): shutdown");
    }
}

} // namespace AaLargeMsgGw
