// Converts, compares and checks IP endpoints and the fields of route requests. An endpoint is always a
// sockaddr_storage.
#pragma once
#include "AaLightPrint.h"
#include "AaRadParameters.h"
#include "AaSysComGwMessages.h"
#include <array>
#include <compare>
#include <netinet/in.h>
#include <string>

namespace AaSysComGw::Common {

class Utils {
public:
    static constexpr int INVALID_FD = -1;
    static constexpr AaLightPrint ipGateway{aaRadKey("AaSysComGw")}; // another component passes its own print

    static void convIpToString(int family, const void* address, char* text, unsigned length);
    // Writes the numeric address. If it is invalid or does not fit, writes defaultText, unless this is NULL.
    static void getNameInfo(const sockaddr_storage* address, char* host, unsigned length,
                            const char* defaultText);
    static bool getIp6AddrScopeId(sockaddr_in6* address); // false: no local interface has it
    // The address must be zeroed before.
    static EAaSysComGwStatus convertIpAddressToBinary(EAaSysComGwIpVer version, const char* text,
                                                      unsigned port, sockaddr_storage* address,
                                                      AaLightPrint caller = ipGateway);
    static EAaSysComGwStatus convertLocalIpAddressToBinary(EAaSysComGwIpVer version, const char* text,
                                                           unsigned port, sockaddr_storage* address,
                                                           AaLightPrint caller = ipGateway);

    // Only IPv4 and IPv6 addresses can be equal.
    static bool compareIpAndPort(const sockaddr_storage* a, const sockaddr_storage* b);
    static bool compareIp(const sockaddr_storage* a, const sockaddr_storage* b);
    static bool isOwnAddress(const sockaddr_storage& address); // of this machine, at present
    static bool compareSocketType(EAaSysComGwProtocol a, EAaSysComGwProtocol b);

    static int getOutgoingMsgDataLength(ERetainMsgHeader retain, const void* message);

    // These log a warning if the value is invalid.
    static bool isValidSubscriber(TAaSysComSicad sicad, AaLightPrint caller = ipGateway);
    static bool isValidProtocol(EAaSysComGwProtocol protocol); // refuses only Unknown and Last
    static bool isValidIPversion(EAaSysComGwIpVer version, AaLightPrint caller = ipGateway);
    static bool isValidIPversion(const SAaSysComGwIpAddressExt& address, AaLightPrint caller = ipGateway);

    static int createEventFd();
    static void closeEventFd(int fd);

    static std::string getHelpInfo(EAaSysComGwStatus status);
};

// An endpoint as a key of maps, in the order of lists: port, family, address.
struct Endpoint {
    Endpoint() = default;
    Endpoint(const sockaddr_storage& address);

    bool isIp() const { return family == AF_INET || family == AF_INET6; }
    bool isAny() const { return address == decltype(address){}; }
    Endpoint withoutPort() const;
    auto operator<=>(const Endpoint&) const = default;

    u16 port = 0; // host order
    u16 family = AF_UNSPEC;
    std::array<u8, 16> address{}; // IPv4: only the first four
};

// An endpoint for a print: print.wrn("%s:%hu", text.host, text.port).
struct EndpointText {
    explicit EndpointText(const sockaddr_storage& address);
    char host[64] = ""; // empty when it is no address
    u16 port;
};

// The endpoint as it is shown in route lists.
SAaSysComGwIpAddressExt toIpAddressExt(const sockaddr_storage& address);

// For the socket functions.
inline const sockaddr* asSockaddr(const sockaddr_storage& address)
{
    return reinterpret_cast<const sockaddr*>(&address);
}
inline sockaddr* asSockaddr(sockaddr_storage& address)
{
    return reinterpret_cast<sockaddr*>(&address);
}
inline socklen_t lengthOf(const sockaddr_storage& address)
{
    return address.ss_family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6);
}

} // namespace AaSysComGw::Common
