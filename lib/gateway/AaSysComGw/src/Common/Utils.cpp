#include "AaDescriptor.h"
#include "AaFormat.h"
#include "AaSysCom.h"
#include "AaSysComGw.h"
#include "AaSysComGwProtocol.h"
#include "AaSysComGwUtils.h"
#include "AaWire.h"
#include "Print.h"
#include <arpa/inet.h>
#include <ifaddrs.h>
#include <memory>
#include <net/if.h>
#include <netdb.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace AaSysComGw::Common {

Endpoint::Endpoint(const sockaddr_storage& storage) : family(storage.ss_family)
{
    if (family == AF_INET) {
        const auto v4 = aaLoad<sockaddr_in>(&storage);
        port = ntohs(v4.sin_port);
        aaStore(address.data(), v4.sin_addr);
    } else if (family == AF_INET6) {
        const auto v6 = aaLoad<sockaddr_in6>(&storage);
        port = ntohs(v6.sin6_port);
        aaStore(address.data(), v6.sin6_addr);
    }
}

Endpoint Endpoint::withoutPort() const
{
    Endpoint host = *this;
    host.port = 0;
    return host;
}

EndpointText::EndpointText(const sockaddr_storage& address) : port(Endpoint(address).port)
{
    Utils::getNameInfo(&address, host, sizeof host, "");
}

SAaSysComGwIpAddressExt toIpAddressExt(const sockaddr_storage& address)
{
    SAaSysComGwIpAddressExt record{};
    Utils::getNameInfo(&address, record.address, sizeof record.address, "");
    record.port = Endpoint(address).port;
    record.ipVersion = address.ss_family == AF_INET ? EAaSysComGwIpVer_IPv4 : EAaSysComGwIpVer_IPv6;
    return record;
}

void Utils::convIpToString(int family, const void* address, char* text, unsigned length)
{
    if (text && length && !inet_ntop(family, address, text, length))
        aaCopyText(text, length, "ERR");
}

void Utils::getNameInfo(const sockaddr_storage* address, char* host, unsigned length, const char* defaultText)
{
    if (!host || !length)
        return;
    char text[NI_MAXHOST]; // a failed call may have written a part of it
    if (address && Endpoint(*address).isIp() &&
        getnameinfo(asSockaddr(*address), sizeof *address, text, sizeof text, nullptr, 0, NI_NUMERICHOST) ==
            0 &&
        aaTextEnds(text, length))
        aaCopyText(host, length, text);
    else if (defaultText)
        aaCopyText(host, length, defaultText);
}

bool Utils::getIp6AddrScopeId(sockaddr_in6* address)
{
    if (IN6_IS_ADDR_UNSPECIFIED(&address->sin6_addr)) {
        address->sin6_scope_id = 0;
        return true;
    }
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0) {
        print.wrn("%s: getifaddrs failed (errno %d)", __func__, errno);
        return false;
    }
    const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> list(first, freeifaddrs);
    for (const ifaddrs* each = first; each; each = each->ifa_next) {
        if (!each->ifa_addr || !(each->ifa_flags & IFF_UP) || each->ifa_addr->sa_family != AF_INET6)
            continue;
        const auto own = aaLoad<sockaddr_in6>(each->ifa_addr);
        if (IN6_ARE_ADDR_EQUAL(&own.sin6_addr, &address->sin6_addr)) {
            address->sin6_scope_id = own.sin6_scope_id;
            return true;
        }
    }
    return false;
}

EAaSysComGwStatus Utils::convertIpAddressToBinary(EAaSysComGwIpVer version, const char* text, unsigned port,
                                                  sockaddr_storage* address, AaLightPrint caller)
{
    if (port > UINT16_MAX) {
        caller.wrn("%s(): IP port (%u) is not valid!", __func__, port);
        return EAaSysComGwStatus_InvalidParameter;
    }
    if (version == EAaSysComGwIpVer_IPv4) {
        sockaddr_in v4{AF_INET, htons(u16(port))};
        if (inet_pton(AF_INET, text, &v4.sin_addr) == 1)
            return aaStore(address, v4), EAaSysComGwStatus_Ok;
    } else if (version == EAaSysComGwIpVer_IPv6) {
        sockaddr_in6 v6{AF_INET6, htons(u16(port))};
        if (inet_pton(AF_INET6, text, &v6.sin6_addr) == 1)
            return aaStore(address, v6), EAaSysComGwStatus_Ok;
    } else {
        caller.wrn("%s(): IP version (%d) is not valid!", __func__, int(version));
        return EAaSysComGwStatus_InvalidIpVersion;
    }
    caller.wrn("%s(): IP address (<QOXMCU_65>%s</QOXMCU_65>) is not valid!", __func__, text);
    return EAaSysComGwStatus_InvalidIpAddress;
}

EAaSysComGwStatus Utils::convertLocalIpAddressToBinary(EAaSysComGwIpVer version, const char* text,
                                                       unsigned port, sockaddr_storage* address,
                                                       AaLightPrint caller)
{
    const EAaSysComGwStatus status = convertIpAddressToBinary(version, text, port, address, caller);
    if (status || version != EAaSysComGwIpVer_IPv6)
        return status;
    auto v6 = aaLoad<sockaddr_in6>(address);
    if (!getIp6AddrScopeId(&v6)) {
        caller.wrn("%s: IP: %s not found on local interfaces\n", __func__, text);
        return EAaSysComGwStatus_InvalidIpAddress;
    }
    aaStore(address, v6);
    return EAaSysComGwStatus_Ok;
}

bool Utils::compareIpAndPort(const sockaddr_storage* a, const sockaddr_storage* b)
{
    return compareIp(a, b) && Endpoint(*a).port == Endpoint(*b).port;
}

bool Utils::compareIp(const sockaddr_storage* a, const sockaddr_storage* b)
{
    return a && b && Endpoint(*a).isIp() && Endpoint(*a).withoutPort() == Endpoint(*b).withoutPort();
}

// A packet to one of the machine's own addresses also has this address as its source.
bool Utils::isOwnAddress(const sockaddr_storage& address)
{
    const AaDescriptor probe(socket(address.ss_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    sockaddr_storage source{};
    socklen_t length = sizeof source;
    return connect(probe.get(), asSockaddr(address), lengthOf(address)) == 0 &&
           getsockname(probe.get(), asSockaddr(source), &length) == 0 && compareIp(&source, &address);
}

bool Utils::compareSocketType(EAaSysComGwProtocol a, EAaSysComGwProtocol b)
{
    return protocolOf(a).portSpace == protocolOf(b).portSpace;
}

int Utils::getOutgoingMsgDataLength(ERetainMsgHeader retain, const void* message)
{
    if (!message)
        return 0;
    return int(retain == ERetainMsgHeader_Yes ? AaSysComMsgGetBulkMsgLength(message)
                                              : AaSysComMsgGetPayloadSize(message));
}

bool Utils::isValidSubscriber(TAaSysComSicad sicad, AaLightPrint caller)
{
    if (sicad != AASYSCOM_ADDRESS_INVALID && sicad != AASYSCOM_ADDRESS_ANY && sicad != AASYSCOM_ADDRESS_NONE)
        return true;
    caller.in(__func__).wrn("Invalid subscriber SICAD %#x.", sicad);
    return false;
}

bool Utils::isValidProtocol(EAaSysComGwProtocol protocol)
{
    if (protocol != EAaSysComGwProtocol_Unknown && protocol != EAaSysComGwProtocol_Last)
        return true;
    print.in(__func__).wrn("Invalid protocol %d.", int(protocol));
    return false;
}

bool Utils::isValidIPversion(EAaSysComGwIpVer version, AaLightPrint caller)
{
    if (version == EAaSysComGwIpVer_IPv4 || version == EAaSysComGwIpVer_IPv6)
        return true;
    caller.in(__func__).wrn("Invalid IP version %d.", int(version));
    return false;
}

bool Utils::isValidIPversion(const SAaSysComGwIpAddressExt& address, AaLightPrint caller)
{
    return isValidIPversion(address.ipVersion, caller);
}

int Utils::createEventFd()
{
    const int fd = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (fd < 0) {
        print.wrn("%s(): Failed to create event descriptor, errno=%d (%s)!", __func__, errno,
                  strerror(errno));
        return INVALID_FD;
    }
    print.in(__func__).dbg("Event descriptor %d created.", fd);
    return fd;
}

void Utils::closeEventFd(int fd)
{
    if (fd == INVALID_FD)
        return;
    print.in(__func__).dbg("Closing %d event descriptor.", fd);
    close(fd);
}

static const char* helpText(EAaSysComGwStatus status)
{
    switch (status) {
    case EAaSysComGwStatus_RouteNotFound:
        return " Contact upper layers to check why syscomgw route was not created.";
    case EAaSysComGwStatus_TransportError:
    case EAaSysComGwStatus_SocketError:
        return " Check errors from transport.";
    case EAaSysComGwStatus_InvalidProtocol:
        return " Refer to AaSysComGw's specification.";
    case EAaSysComGwStatus_AlreadyExists:
        return " Contact upper layers to check doubled request.";
    case EAaSysComGwStatus_TcpRouteLimit:
        return " Limit can be readjusted by upper layers (qox.service.aasyscom.gw.tcp.max_routes).";
    default:
        return "";
    }
}

std::string Utils::getHelpInfo(EAaSysComGwStatus status)
{
    return aaFormat("(%d)%s", int(status), helpText(status));
}

} // namespace AaSysComGw::Common

const char* scgw_protocol_to_str(u32 protocol)
{
    return protocol < EAaSysComGwProtocol_Last ? AaSysComGw::protocolOf(protocol).name : "INVALID";
}

const char* DecodeProtocol(EAaSysComGwProtocol protocol)
{
    return AaSysComGw::protocolOf(protocol).name;
}

bool AaSysComGwIsGwRouteId(u32 routeId)
{
    constexpr u32 firstOfKernelGateway = 0xFF000000;
    return routeId < firstOfKernelGateway;
}
