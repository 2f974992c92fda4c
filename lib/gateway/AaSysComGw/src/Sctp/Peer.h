// A local endpoint and its peers.
//
// A peer exists while an order contains it, or while its child thread has an association or a waiting message
// for it. So one thread does all work for a peer, in order, and unknown peers leave nothing behind. Each peer
// keeps its parent socket open, so this is never closed during a connect.
#pragma once
#include "AaDescriptor.h"
#include "Common/PeerThread.h"
#include "Records.h"
#include <future>
#include <map>
#include <set>

namespace AaSysComGw::Sctp {

class ControlThreadChild;
struct PeerData;
using Peer = std::shared_ptr<PeerData>;
using Children = std::vector<std::unique_ptr<ControlThreadChild>>;

using Common::never;

// For any thread. No other lock is taken while its lock is held.
class ParentSocket : public Common::LocalSocket, public std::enable_shared_from_this<ParentSocket> {
public:
    using LocalSocket::LocalSocket;
    ~ParentSocket();

    // A new peer is assigned to the child thread with the fewest peers.
    Peer getPeer(const sockaddr_storage& remote, const Children& children);
    Peer findPeer(const sockaddr_storage& remote);
    std::vector<Peer> getPeers();
    // True if the last connection failed. While messages wait, the gateway tries ten times a second, and must
    // not log each attempt, because the log itself may be sent to this peer.
    bool isAway(const sockaddr_storage& remote);
    bool setAway(const sockaddr_storage& remote, bool isAway);      // true: this has changed
    std::future<void> whenClosed() { return closed_.get_future(); } // once

private:
    friend PeerData;
    void forget(const sockaddr_storage& remote);

    std::promise<void> closed_;
    std::mutex mutex_;
    std::map<Common::Endpoint, std::weak_ptr<PeerData>> peers_;
    std::set<Common::Endpoint> away_;
};

struct PeerData : Common::PeerState {
    PeerData(std::shared_ptr<ParentSocket> parent, const sockaddr_storage& remote, ControlThreadChild& child);
    ~PeerData();

    const std::shared_ptr<ParentSocket> parent;
    const sockaddr_storage remote;
    ControlThreadChild& child;

    // Only the child thread uses the rest.
    AaDescriptor association; // separated from the parent socket
    PartialMsg partial;
    int connectError = 0; // of the last try
};

} // namespace AaSysComGw::Sctp
