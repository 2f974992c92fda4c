#include "Peer.h"
#include "ControlThreadChild.h"
#include "Print.h"

namespace AaSysComGw::Sctp {

ParentSocket::~ParentSocket()
{
    close();
    closed_.set_value();
}

Peer ParentSocket::getPeer(const sockaddr_storage& remote, const Children& children)
{
    std::unique_lock lock(mutex_);
    std::weak_ptr<PeerData>& known = peers_[remote];
    if (Peer peer = known.lock()) [[likely]]
        return peer;
    const auto chosen =
        std::ranges::min_element(children, {}, [](const auto& child) { return child->assignedPeers.load(); });
    const Peer peer = std::make_shared<PeerData>(shared_from_this(), remote, **chosen);
    known = peer;
    lock.unlock();
    print.in(__func__, &remote).dbg("Control thread %d assigned for socket %d.", int(peer->child.id), sd);
    return peer;
}

Peer ParentSocket::findPeer(const sockaddr_storage& remote)
{
    const std::lock_guard lock(mutex_);
    const auto found = peers_.find(remote);
    return found == peers_.end() ? nullptr : found->second.lock();
}

std::vector<Peer> ParentSocket::getPeers()
{
    std::vector<Peer> living;
    const std::lock_guard lock(mutex_);
    for (const auto& [remote, known] : peers_)
        if (Peer peer = known.lock())
            living.push_back(std::move(peer));
    return living;
}

bool ParentSocket::isAway(const sockaddr_storage& remote)
{
    const std::lock_guard lock(mutex_);
    return away_.contains(remote);
}

bool ParentSocket::setAway(const sockaddr_storage& remote, bool isAway)
{
    const std::lock_guard lock(mutex_);
    return isAway ? away_.insert(remote).second : away_.erase(remote) != 0;
}

void ParentSocket::forget(const sockaddr_storage& remote)
{
    const std::lock_guard lock(mutex_);
    if (const auto found = peers_.find(remote); found != peers_.end() && found->second.expired())
        peers_.erase(found); // otherwise, there is already a new one
}

PeerData::PeerData(std::shared_ptr<ParentSocket> parent, const sockaddr_storage& remote,
                   ControlThreadChild& child)
    : PeerState{child.config.msgLifeTime}, parent(std::move(parent)), remote(remote), child(child)
{
    ++child.assignedPeers;
}

PeerData::~PeerData()
{
    print.in(__func__, &remote).dbg("Control thread %d removed (socket %d).", int(child.id), parent->sd);
    --child.assignedPeers;
    parent->forget(remote);
}

} // namespace AaSysComGw::Sctp
