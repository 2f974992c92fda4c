// UDP. Only the parent has a socket; a child is an address, which is connected at once and never lost.
#include "Carrier.h"
#include <cerrno>
#include <sys/epoll.h>

namespace pexo {
namespace {

class UdpPeer : public Child {
public:
    UdpPeer(Carrier& carrier, Parent& parent, const IpAddress& remote, int socket)
        : Child(carrier, parent, remote), parentSocket_(socket)
    {
    }

    // Returns false if the node has no room.
    bool take(Bytes datagram)
    {
        constexpr size_t mostHeld = 16;
        const bool isHeld = !hasHadRoute && held_.size() < mostHeld;
        if (isHeld)
            held_.emplace_back(datagram.begin(), datagram.end());
        const bool isTaken = isHeld || (hasHadRoute && deliver(datagram));
        dropped_ += !isTaken;
        return isTaken;
    }

private:
    void onFirstRoute() override
    {
        for (const std::vector<u8>& datagram : std::exchange(held_, {}))
            take(datagram);
    }
    void transmit(Bytes data) override
    {
        const bool isSent =
            sendto(parentSocket_, data.data(), data.size(), 0, remote.generic(), remote.length) >= 0;
        ++(isSent ? sent_ : dropped_);
    }

    const int parentSocket_;
    std::vector<std::vector<u8>> held_;
};

class UdpGateway : public Parent {
public:
    using Parent::Parent;

private:
    const char* protocol() const override { return "UDP"; }
    int bind() override
    {
        socket_ = boundSocket(SOCK_DGRAM, IPPROTO_UDP);
        return socket_ < 0 ? socket_ : watch(EPOLLIN) ? 0 : -errno;
    }
    int listen(u32 backlog) override
    {
        backlog_ = backlog;
        return 0;
    }
    int connect(const std::string& childName, const IpAddress& remote) override
    {
        const auto child = std::make_shared<UdpPeer>(carrier_, *this, remote, socket_);
        carrier_.addChild(child, childName);
        carrier_.connected(*child);
        return 0;
    }
    void onReady(u32) override
    {
        const std::span<u8> buffer = carrier_.scratch();
        for (int turn = 0; turn < Carrier::turns; ++turn) {
            IpAddress remote;
            const ssize_t size =
                recvfrom(socket_, buffer.data(), buffer.size(), 0, remote.generic(), &remote.length);
            if (size < 0)
                return;
            if (!childAt(remote) && mayAccept())
                carrier_.accepted(std::make_shared<UdpPeer>(carrier_, *this, remote, socket_));
            if (auto* peer = static_cast<UdpPeer*>(childAt(remote));
                peer && !peer->take(buffer.first(size_t(size))))
                return;
        }
    }
};

} // namespace

std::shared_ptr<Parent> makeUdpGateway(Carrier& carrier, const IpAddress& local, bool noHeader)
{
    return std::make_shared<UdpGateway>(carrier, local, noHeader);
}

} // namespace pexo
