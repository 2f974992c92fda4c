// The peers that may connect to a server route. Only one thread uses it.
#pragma once
#include "AaSysComGwUtils.h"
#include <set>
#include <vector>

namespace AaSysComGw::Common {

struct AllowedPeer {
    sockaddr_storage address;
    bool ignorePort;

    bool operator==(const AllowedPeer& other) const
    {
        return ignorePort == other.ignorePort && Utils::compareIpAndPort(&address, &other.address);
    }
};

class Whitelist {
public:
    void addLocal(int sd); // any peer may connect to this socket
    void removeLocal(int sd);
    void addRemote(const AllowedPeer& peer);
    void removeRemote(const AllowedPeer& peer);
    void clear();
    size_t getLocalSize() const { return local_.size(); }
    size_t getRemoteSize() const { return remote_.size(); }
    bool isAllowed(int sd, const sockaddr_storage& peer) const;

private:
    std::set<int> local_;
    std::vector<AllowedPeer> remote_;
};

} // namespace AaSysComGw::Common
