// SCTP routes. One record is one message, or its payload. Neither side is client or server: each listens on
// its local endpoint, and a side that has a message but no association starts one.
//
// The gateway EU opens the listening socket here and gives it to the ControlThreadParent, which gives each
// association to a ControlThreadChild. A message goes from the gateway EU directly to its peer's child
// thread. Peer.h explains how long the objects exist.
#pragma once
#include "ControlThreadParent.h"

namespace AaSysComGw::Sctp {

class Communication : public CNMapGwAbstractTransport {
public:
    explicit Communication(Receiver& receiver) : receiver_(receiver) {}
    static void setControlThreadsAmount(u32 amount); // child threads; call this before the first route

    bool startControlProcess() override;
    bool isCtrlProcessRunning() const override { return parent_ != nullptr; }
    void terminate() override;

    int addConnection(sockaddr_storage& local, ERetainMsgHeader retain, int& sd) override;
    EAaSysComGwStatus removeConnection(int sd) override;
    EAaSysComGwStatus removeAllConnections() override;
    u32 getNumberOfConnections() const override { return u32(sockets_.size()); }
    EAaSysComGwStatus removePeer(const CAaSysComGwRouteEntry& route) override;

    EAaSysComGwStatus sendData(const CAaSysComGwRouteEntry& route, AaMessage& message,
                               std::span<const u8> data) override;

    bool subscribeForLinkEvents(const CAaSysComGwRouteEntry& route, TAaSysComSicad subscriber) override;
    bool unsubscribeFromLinkEvents(const CAaSysComGwRouteEntry& route, TAaSysComSicad subscriber) override;

private:
    void controlIpcQueue();

    static inline u32 m_ctrlThreadsAmount = 1;

    Receiver& receiver_;
    std::unique_ptr<ControlThreadParent> parent_;
    std::optional<Config> config_; // for listening sockets; read for the first one
    std::map<int, std::shared_ptr<ParentSocket>> sockets_;
    u64 nextCleaningAt_ = 0;
};

} // namespace AaSysComGw::Sctp
