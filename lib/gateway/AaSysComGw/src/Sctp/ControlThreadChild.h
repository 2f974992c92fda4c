// An EU "syscom_sctp_N": it connects to its peers, and reads, writes and closes their associations, without a
// lock. It never waits for another thread, and sleeps without a time-out while no message waits.
#pragma once
#include "Common/LinkNotification.h"
#include "Config.h"
#include "Peer.h"
#include "Transport/Transport.h"
#include <variant>

namespace AaSysComGw::Sctp {

struct SendData {
    Peer peer;
    Common::OutgoingMessage outgoing;
};
struct AddChildSocket {
    Peer peer;
    AaDescriptor association;
};
struct RemoveChildSocket {
    Peer peer;
};
struct CleanIpcQueue {
    u32 poolUsage;
};
using ChildOrder = std::variant<SendData, AddChildSocket, RemoveChildSocket, CleanIpcQueue>;

// A base class, so that it still exists when the peers in orders and in the epoll set are destroyed.
struct ChildControlThreadLabel {
    const u32 id;
    std::atomic<u32> assignedPeers{0};
};

class ControlThreadChild final : public ChildControlThreadLabel,
                                 public Common::PeerThread<PeerData, ChildOrder> {
public:
    ControlThreadChild(u32 id, Receiver& receiver, Common::LinkNotification::SubscribersQueue& subscribers,
                       const ThreadConfig& config)
        : ChildControlThreadLabel{id}, config(config), receiver_(receiver), subscribers_(subscribers)
    {
    }

    using PeerThread::post; // for any thread
    const ThreadConfig config;

private:
    // ControlThreadChild.cpp: orders, events and timers
    void obey(ChildOrder& order) override;
    void process(SendData& order);
    void process(AddChildSocket& order);
    void process(RemoveChildSocket& order);
    void process(CleanIpcQueue& order);
    void handleSocketEvent(u32 events, const Peer& peer) override;
    void handleTimer(const Peer& peer) override;
    void awaitNext(const Peer& peer);
    bool modifySdEvents(const Peer& peer, u32 events);

    // ChildOutgoing.cpp
    void addDataToQueue(PeerData& peer, Common::OutgoingMessage outgoing);
    void reconnect(PeerData& peer);
    bool controlMessageQueue(PeerData& peer, u32 lifeTime, u64 now); // true: it logged a loss
    void processOutgoingData(PeerData& peer, u64 now);

    // ChildIncoming.cpp
    bool processIncomingData(const Peer& peer, bool mayBeDropped = false);
    void handleData(PeerData& peer, std::span<const u8> piece, bool isLast, bool mayBeDropped);
    void deliver(const PeerData& peer, std::span<const u8> kept, size_t received, bool mayBeDropped);
    void handleNotification(const Peer& peer, std::span<const u8> notification);
    void processAssocFailure(const Peer& peer, EAaSysComGwRouteStatus status);
    void closeAssociation(const Peer& peer);
    void dropPartial(PeerData& peer);

    Receiver& receiver_;
    Common::LinkNotification::SubscribersQueue& subscribers_;
    std::set<Peer> peers_; // that have an association or waiting messages
    std::vector<u8> staticBuffer_ = std::vector<u8>(config.rxBufferSize);
};

} // namespace AaSysComGw::Sctp
