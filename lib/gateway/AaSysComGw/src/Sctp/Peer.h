// A local endpoint and its peers.
//
// A peer exists while somebody holds it: an order on its way, or its child thread while there is an
// association or a waiting message. So all that belongs to one peer meets in one thread, in order, and
// strangers who come and go leave nothing. Each peer holds its parent socket, which therefore is never closed
// under a connect.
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

// For any thread. Its lock is taken last.
class ParentSocket : public Common::LocalSocket, public std::enable_shared_from_this<ParentSocket> {
public:
    using LocalSocket::LocalSocket;
    ~ParentSocket();

    // A new one goes to the child that has the fewest.
    Peer getPeer(const sockaddr_storage& remote, const Children& children);
    Peer findPeer(const sockaddr_storage& remote);
    std::vector<Peer> getPeers();
    // While messages wait for a peer that is away it is called ten times a second, and lines of the log may
    // be what waits: a line for each try would go on for ever.
    bool isAway(const sockaddr_storage& remote);
    bool setAway(const sockaddr_storage& remote, bool isAway);      // true when that is news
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

    // The rest belongs to that thread.
    AaDescriptor association; // peeled off the parent socket
    PartialMsg partial;
    int connectError = 0; // of the last try
};

} // namespace AaSysComGw::Sctp
