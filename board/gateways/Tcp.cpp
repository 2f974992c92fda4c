// TCP. The parent's socket listens, or only reserves the port. The length fields of the headers divide the
// stream into messages; without headers, data is passed on as it arrives.
#include "AaTcpSilence.h"
#include "Carrier.h"
#include "Connection.h"
#include <cerrno>
#include <netinet/tcp.h>
#include <sys/epoll.h>

namespace pexo {
namespace {

// Closes the connection half a minute after the peer has vanished without notice.
void supervise(int socket)
{
    constexpr int idleSeconds = 15, probeSeconds = 5, probes = 3;
    for (const auto& [option, value] :
         {std::pair{TCP_KEEPIDLE, idleSeconds}, {TCP_KEEPINTVL, probeSeconds}, {TCP_KEEPCNT, probes}})
        setsockopt(socket, IPPROTO_TCP, option, &value, sizeof value);
}

class TcpConnection : public Connection {
public:
    using Connection::Connection;

    int begin()
    {
        constexpr int synRetries = 2; // later retries have longer pauses, so a peer's return is noticed late
        setsockopt(socket_, IPPROTO_TCP, TCP_SYNCNT, &synRetries, sizeof synRetries);
        if ((::connect(socket_, remote.generic(), remote.length) == 0 || errno == EINPROGRESS) &&
            watch(EPOLLOUT))
            return -EINPROGRESS;
        return errno == EADDRNOTAVAIL ? -EAGAIN : -errno; // the previous connection is still closing
    }

    bool awaitsAnswer() override
    {
        if (!isConnected || isStalled_) // data that has already arrived is delivered first
            return isStalled_;
        const AaTcpSilence::Peer state = silence_.look(socket_);
        if (state == AaTcpSilence::Lost)
            carrier_.lost(*this);
        return state == AaTcpSilence::Awaited;
    }

private:
    void onReady(u32 events) override
    {
        if (isConnected)
            return Connection::onReady(events);
        if (events & (EPOLLERR | EPOLLHUP) || !watch(0))
            return carrier_.lost(*this);
        carrier_.connected(*this);
    }
    bool receive() override
    {
        const ssize_t size = recv(socket_, room().data(), room().size(), MSG_DONTWAIT);
        filled_ += size > 0 ? size_t(size) : 0;
        return size > 0 || (size < 0 && errno == EAGAIN);
    }
    bool cut(Bytes input, size_t& size) override
    {
        constexpr size_t lengthAt = 12;
        size = parent.noHeader ? std::min(input.size(), longestPayload) : 0;
        if (parent.noHeader || input.size() < headerSize)
            return true;
        const size_t length = bigEndian(&input[lengthAt]);
        size = length <= input.size() ? length : 0;
        return length >= headerSize;
    }

    AaTcpSilence silence_;
};

class TcpGateway : public Parent {
public:
    using Parent::Parent;

private:
    const char* protocol() const override { return "TCP"; }
    int bind() override
    {
        socket_ = boundSocket(SOCK_STREAM, IPPROTO_TCP);
        return std::min(socket_, 0);
    }
    int listen(u32 backlog) override
    {
        // backlog limits the children without a route. The kernel's queue has room for a whole station's
        // peers.
        if (::listen(socket_, SOMAXCONN) || !watch(EPOLLIN))
            return -errno;
        backlog_ = backlog;
        return 0;
    }
    int connect(const std::string& childName, const IpAddress& remote) override
    {
        const int socket = boundSocket(SOCK_STREAM, IPPROTO_TCP);
        if (socket < 0)
            return socket == -EADDRNOTAVAIL ? -ENETDOWN : socket;
        const auto child = connection(socket, remote);
        const int result = child->begin();
        if (result == -EINPROGRESS)
            carrier_.addChild(child, childName);
        return result;
    }
    void onRoomToAccept() override { carrier_.callAgain(*this); }
    void onReady(u32) override
    {
        while (mayAccept()) {
            IpAddress remote;
            const int socket =
                accept4(socket_, remote.generic(), &remote.length, SOCK_NONBLOCK | SOCK_CLOEXEC);
            if (socket < 0) {
                if (errno == EAGAIN && watch(EPOLLIN))
                    return;
                carrier_.callAgain(*this); // for example, no descriptors are left
                break;
            }
            carrier_.accepted(connection(socket, remote));
        }
        watch(0);
    }
    std::shared_ptr<TcpConnection> connection(int socket, const IpAddress& remote)
    {
        auto child = std::make_shared<TcpConnection>(carrier_, *this, remote);
        child->adopt(socket);
        supervise(socket);
        return child;
    }
};

} // namespace

std::shared_ptr<Parent> makeTcpGateway(Carrier& carrier, const IpAddress& local, bool noHeader)
{
    return std::make_shared<TcpGateway>(carrier, local, noHeader);
}

} // namespace pexo
