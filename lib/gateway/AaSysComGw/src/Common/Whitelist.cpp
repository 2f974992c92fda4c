#include "Whitelist.h"
#include "Print.h"
#include <algorithm>

namespace AaSysComGw::Common {

void Whitelist::addLocal(int sd)
{
    local_.insert(sd);
    print.in(__func__).dbg("Local peer added to whitelist (SD=%d).", sd);
}

void Whitelist::removeLocal(int sd)
{
    local_.erase(sd);
    print.in(__func__).dbg("Local peer removed from whitelist (SD=%d).", sd);
}

void Whitelist::addRemote(const AllowedPeer& peer)
{
    const bool isNew = std::ranges::find(remote_, peer) == remote_.end();
    if (isNew)
        remote_.push_back(peer);
    print.in(__func__, &peer.address)
        .dbg(isNew ? "Remote peer added to whitelist.%s" : "Remote peer already in whitelist.%s",
             peer.ignorePort ? " Port is ignored." : "");
}

void Whitelist::removeRemote(const AllowedPeer& peer)
{
    if (std::erase(remote_, peer))
        print.in(__func__, &peer.address)
            .dbg("Remote peer removed from whitelist.%s", peer.ignorePort ? " Port was ignored." : "");
}

void Whitelist::clear()
{
    local_.clear();
    remote_.clear();
}

bool Whitelist::isAllowed(int sd, const sockaddr_storage& peer) const
{
    return local_.contains(sd) || std::ranges::any_of(remote_, [&](const AllowedPeer& allowed) {
               return allowed.ignorePort ? Utils::compareIp(&allowed.address, &peer)
                                         : Utils::compareIpAndPort(&allowed.address, &peer);
           });
}

} // namespace AaSysComGw::Common
