#pragma once
#include "AaSysComGwProtocol.h"
#include "AaSysComGwValidator.h"
#include <set>

namespace AaSysComGw {

// For requesters that have the port in the upper half of its word.
constexpr u32 toUpperHalf(u32 port)
{
    return port << 16;
}

// A route. While it is in the table, only its subscribers change, and only the gateway EU uses these.
struct CAaSysComGwRouteEntry : AaSysComCommon::RouteFields {
    u32 routeId = 0;
    int connectionId = 0;         // identifies the local socket in its transport
    int socket = -1;              // its descriptor; the same number, except for TCP
    bool sixteenBitPorts = false; // its request had the ports in the upper half of their words
    std::set<TAaSysComSicad> subscribers;
    bool remoteIsHere = false; // on this machine

    // Zeros for other protocols.
    AaSysComCommon::TcpParameters tcpParameters() const
    {
        return AaSysComCommon::readTcpParameters(protocolData).value_or(AaSysComCommon::TcpParameters{});
    }
    bool leadsTo(const sockaddr_storage& local) const
    {
        const Common::Endpoint target(remoteIp), end(local);
        return target == end || (remoteIsHere && end.withoutPort().isAny() && target.port == end.port);
    }
    bool isIpOnly() const { return tcpParameters().route.clientValidation == EClientValidation_IpOnly; }
};

// A default route: the receiver of data that unknown senders send to a local socket.
struct CAaSysComGwDefRouteEntry {
    sockaddr_storage localIp{};
    EAaSysComGwProtocol protocol = EAaSysComGwProtocol_Unknown;
    TAaSysComSicad receiver = 0;
    TAaSysComMsgId msgId = 0;
    bool sixteenBitPorts = false;
    bool extended = false; // AaSysComGwUnknownSenderIndExt
    int connectionId = -1;
    int socket = -1;
};

// A local socket.
struct SInSocketKey {
    SInSocketKey(const sockaddr_storage& local, EAaSysComGwProtocol protocol)
        : endpoint(local), type(protocolOf(protocol).portSpace)
    {
    }
    bool operator<(const SInSocketKey& other) const { return order() < other.order(); }

    Common::Endpoint endpoint;
    EAaSysComGwProtocol type;

private:
    // The order in the list of default routes.
    std::tuple<bool, u16, u16, u32, std::array<u8, 16>> order() const
    {
        return {endpoint.isAny(), endpoint.port, endpoint.family, type, endpoint.address};
    }
};

} // namespace AaSysComGw
