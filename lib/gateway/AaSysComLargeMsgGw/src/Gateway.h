// The gateway. Only its EU uses this object. A handler may keep or send its message; otherwise, the message
// is destroyed.
#pragma once
#include "Peer.h"
#include "Rerouting.h"
#include <map>

namespace AaLargeMsgGw {

struct SLargeMsgGwConfig {
    u32 maxMsgSize; // in bytes, as the next one
    u32 chunkSize;
    u32 poolSize;        // megabytes
    u32 responseTimeout; // in microseconds, as the next one
    u32 chunkTimeout;
    u32 ownNid;

    u32 largestHeaderChunk() const
    {
        return std::min<u32>(chunkSize, aaSysComMaxPayload - sizeof(HeaderRequest));
    }
    u32 largestChunk() const { return std::min<u32>(chunkSize, aaSysComMaxPayload - sizeof(ChunkRequest)); }
};

class CLargeMsgGW {
public:
    explicit CLargeMsgGW(const SLargeMsgGwConfig& config) : config_(config) {}

    void handleMessage(AaMessage& message);
    void handleShutdownNotification();
    // Gives up what has waited too long by then. Returns the microseconds until the next time.
    u32 endOverdue(u64 now);

private:
    // Gateway.cpp
    bool isEnabled() const { return config_.poolSize > 0; }
    Peer* lookupPeer(TAaSysComNid nid);
    Peer& peerOf(TAaSysComNid nid) { return peers_.try_emplace(nid, nid).first->second; }
    void handleLmsGwReqMsg(const AaMessage& request);
    void handleLmsGwRespMsg(const AaMessage& response);
    void handleControl(const AaMessage& request);
    Sync createSync(u32 challenge) const;
    static bool sanitySync(const AaMessage& message, const char* function);
    void printPeerValues(const AaMessage& sync, const char* function) const;
    static bool sanityRequest(Peer& peer, const AaMessage& request, const char* function);

    // Outbound.cpp
    void handleOutboundMessage(AaMessage& message);
    bool sendSync(Peer& peer);
    void repeatLostSync(Peer& peer);
    bool initPeersSynchronization(Peer& peer);
    void handleReSync(Peer& peer);
    Peer* basicSanityAck(const AaMessage& response, const char* name, const char* function);
    Peer* sanityAck(const AaMessage& response, const char* name, const char* function);
    void handleSyncAck(const AaMessage& response);
    void handleMessageDataAck(const AaMessage& response);
    void sendMessages(Peer& peer);
    bool sendHeader(Peer& peer);
    void sendChunk(Peer& peer);

    // Inbound.cpp
    void handleSync(const AaMessage& request);
    Peer& handleUnsolicitedMessage(TAaSysComNid nid, Action action, In state);
    Peer* peerForHeader(const AaMessage& request);
    void handleMessageHeader(const AaMessage& request);
    void handleMessageChunk(const AaMessage& request);
    void handleInboundCompactMessage(AaMessage& message);

    const SLargeMsgGwConfig config_;
    std::map<TAaSysComNid, Peer> peers_;
    ReroutingTable reroutings_;
};

} // namespace AaLargeMsgGw
