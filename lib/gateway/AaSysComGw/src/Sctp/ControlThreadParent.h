// The EU "syscom_sctp": it watches the listening sockets, where every association begins, whichever side
// started it. It gives each association its own socket and hands this to the peer's child thread.
#pragma once
#include "ControlThreadChild.h"

namespace AaSysComGw::Sctp {

class ControlThreadParent final : public Common::SocketThread<ParentSocket> {
public:
    static constexpr const char* name = "syscom_sctp";
    explicit ControlThreadParent(Receiver& receiver) : receiver_(receiver) {}

    // For the gateway EU, which also creates this object. So this EU owns the address that notifications come
    // from, and destroys messages to it.
    u32 startWithChildren(u32 amount); // returns 0, or an error
    bool shutdownChildThreads();       // false: one may still run

    // For any thread.
    const Children& children() const { return children_; }
    Common::LinkNotification::SubscribersQueue subscribers;

private:
    bool createChildControlThreads(u32 amount); // true: at least one runs
    void obey(Common::SocketOrder<ParentSocket>& order) override;
    void handleSocketEvent(u32 events, const std::shared_ptr<ParentSocket>& socket) override;
    int finishRound() override { return -1; }
    void processNotificationAssocChange(const AssocChange& change, ParentSocket& socket,
                                        const sockaddr_storage& peer);
    bool processNewAssoc(ParentSocket& socket, sctp_assoc_t assocId);
    bool hasRoomFor(int sd, const sockaddr_storage& peer) const;

    Receiver& receiver_;
    Children children_;
    // Large enough for every notification. Otherwise, the rest of a longer one, which may contain text of the
    // peer, would be taken for a new notification.
    std::vector<u8> rxBuffer_ = std::vector<u8>(ThreadConfig::largestRxBuffer);
};

} // namespace AaSysComGw::Sctp
