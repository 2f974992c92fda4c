// The EU "syscom_sctp": it watches the listening sockets, where every association begins, whoever started it.
// It peels each off into a socket of its own and hands that to the peer's child thread. It carries no data.
#pragma once
#include "ControlThreadChild.h"

namespace AaSysComGw::Sctp {

struct ParentOrder {
    std::shared_ptr<ParentSocket> socket;
    std::optional<std::promise<bool>> added; // none: it is removed
};

class ControlThreadParent final : public Common::EventThread<ParentSocket, ParentOrder> {
public:
    static constexpr const char* name = "syscom_sctp";
    explicit ControlThreadParent(Receiver& receiver) : receiver_(receiver) {}

    // For the gateway EU, which gets the subscribers' address and so clears away what is sent to it.
    u32 startWithChildren(u32 amount); // 0, or why not
    bool shutdownChildThreads();       // false: one may still run
    std::future<bool> addParentSocket(std::shared_ptr<ParentSocket> socket);
    // With its peers.
    void removeParentSocket(std::shared_ptr<ParentSocket> socket) { post({std::move(socket)}); }

    // For any thread.
    const Children& children() const { return children_; }
    Common::LinkNotification::SubscribersQueue subscribers;

private:
    bool createChildControlThreads(u32 amount); // true: at least one runs
    void obey(ParentOrder& order) override;
    void handleSocketEvent(u32 events, const std::shared_ptr<ParentSocket>& socket) override;
    int finishRound() override { return -1; }
    void processNotificationAssocChange(const AssocChange& change, ParentSocket& socket,
                                        const sockaddr_storage& peer);
    bool processNewAssoc(ParentSocket& socket, sctp_assoc_t assocId);
    bool hasRoomFor(int sd, const sockaddr_storage& peer) const;

    Receiver& receiver_;
    Children children_;
    // Always whole: the rest of a notification, which a peer may have written, would pass for a new one.
    std::vector<u8> rxBuffer_ = std::vector<u8>(ThreadConfig::largestRxBuffer);
};

} // namespace AaSysComGw::Sctp
