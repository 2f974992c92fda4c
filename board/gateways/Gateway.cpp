#include "Gateway.h"
#include "Carrier.h"
#include <arpa/inet.h>
#include <cerrno>
#include <cstring>
#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <unistd.h>

namespace pexo {

namespace {

struct Parts {
    int family;
    u16 port;
    std::array<u8, sizeof(in6_addr)> host;
    auto operator<=>(const Parts&) const = default;
};

Parts partsOf(const IpAddress& address)
{
    Parts parts{address.family()};
    if (parts.family == AF_INET) {
        sockaddr_in v4;
        memcpy(&v4, &address.storage, sizeof v4);
        parts.port = ntohs(v4.sin_port);
        memcpy(parts.host.data(), &v4.sin_addr, sizeof v4.sin_addr);
    } else {
        sockaddr_in6 v6;
        memcpy(&v6, &address.storage, sizeof v6);
        parts.port = ntohs(v6.sin6_port);
        memcpy(parts.host.data(), &v6.sin6_addr, sizeof v6.sin6_addr);
    }
    return parts;
}

Bytes payloadOf(Bytes message)
{
    constexpr size_t flagsAt = 14, trailerSize = 8;
    constexpr u16 extensionBits = 3, withTrailer = 3;
    const Bytes rest = message.subspan(headerSize);
    const bool hasTrailer = (bigEndian(&message[flagsAt]) & extensionBits) == withTrailer;
    return hasTrailer && rest.size() >= trailerSize ? rest.first(rest.size() - trailerSize) : rest;
}

} // namespace

bool IpAddress::isWhole() const
{
    return (family() == AF_INET && length == sizeof(sockaddr_in)) ||
           (family() == AF_INET6 && length == sizeof(sockaddr_in6));
}

std::string IpAddress::text() const
{
    const Parts parts = partsOf(*this);
    char host[INET6_ADDRSTRLEN] = "";
    inet_ntop(parts.family, parts.host.data(), host, sizeof host);
    return (parts.family == AF_INET ? host : '[' + std::string(host) + ']') + ':' +
           std::to_string(parts.port);
}

bool IpAddress::operator<(const IpAddress& other) const
{
    return partsOf(*this) < partsOf(other);
}

Gateway::Gateway(Carrier& carrier) : id(carrier.nextId()), carrier_(carrier) {}

Gateway::~Gateway()
{
    watch(0); // epoll keeps a closed socket while a forked process still has it
    if (socket_ >= 0)
        close(socket_);
}

bool Gateway::watch(u32 events)
{
    if (events == watched_)
        return true;
    if (!carrier_.changeWatch(!watched_ ? EPOLL_CTL_ADD
                              : events  ? EPOLL_CTL_MOD
                                        : EPOLL_CTL_DEL,
                              socket_, events, id))
        return false;
    watched_ = events;
    return true;
}

Parent::Parent(Carrier& carrier, const IpAddress& local, bool noHeader)
    : Gateway(carrier), local(local), noHeader(noHeader)
{
}

Child* Parent::childAt(const IpAddress& remote) const
{
    const auto found = children.find(remote);
    return found == children.end() ? nullptr : found->second;
}

int Parent::boundSocket(int type, int protocol) const
{
    constexpr int on = 1, buffer = 4 << 20;
    const int result = socket(local.family(), type | SOCK_NONBLOCK | SOCK_CLOEXEC, protocol);
    if (result < 0)
        return -errno;
    if (local.family() == AF_INET6)
        setsockopt(result, IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);
    if (protocol != IPPROTO_UDP) // connections that were closed keep the port for a while
        setsockopt(result, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    if (protocol == IPPROTO_TCP) { // accepted sockets inherit these options; TCP adapts its buffers itself
        setsockopt(result, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
        setsockopt(result, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    } else {
        for (const auto& [forced, plain] :
             {std::pair{SO_RCVBUFFORCE, SO_RCVBUF}, {SO_SNDBUFFORCE, SO_SNDBUF}})
            if (setsockopt(result, SOL_SOCKET, forced, &buffer, sizeof buffer))
                setsockopt(result, SOL_SOCKET, plain, &buffer, sizeof buffer);
    }
    if (::bind(result, local.generic(), local.length) == 0)
        return result;
    const int error = errno;
    close(result);
    return -error;
}

std::string Parent::describe() const
{
    return name + ' ' + protocol() + " local:" + local.text() + (noHeader ? " noheader" : "") +
           (backlog_ ? " listening" : "");
}

Child::Child(Carrier& carrier, Parent& parent, const IpAddress& remote)
    : Gateway(carrier), parent(parent), remote(remote)
{
    header = parent.header;
}

void Child::send(Bytes message)
{
    transmit(parent.noHeader ? payloadOf(message) : message);
}

bool Child::deliver(Bytes data)
{
    constexpr size_t lengthAt = 12;
    if (parent.noHeader ? data.size() > longestPayload : data.empty()) {
        ++dropped_;
        return true;
    }
    std::vector<u8> rebuilt;
    if (parent.noHeader) {
        rebuilt.reserve(headerSize + data.size());
        rebuilt.insert(rebuilt.end(), header.begin(), header.end());
        rebuilt.insert(rebuilt.end(), data.begin(), data.end());
        const u16 length = htons(u16(rebuilt.size()));
        memcpy(&rebuilt[lengthAt], &length, sizeof length);
        data = rebuilt;
    }
    const bool isTaken = carrier_.deliver(data);
    received_ += isTaken;
    return isTaken;
}

std::string Child::describe() const
{
    return name + " remote:" + remote.text() + (isConnected ? " connected" : " connecting") +
           " sent:" + std::to_string(sent_) + " received:" + std::to_string(received_) +
           " dropped:" + std::to_string(dropped_);
}

} // namespace pexo
