#include "IpAddr.h"
#include "AaWire.h"
#include <arpa/inet.h>

static constexpr IpAddr::Bytes mappedIpv4{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};

void CSysLogIpAddr_u32ToU8Tab(u8* bytes, u32 value)
{
    aaStoreBig(bytes, value);
}
u32 CSysLogIpAddr_u8TabToU32(const u8* bytes)
{
    return aaLoadBig<u32>(bytes);
}

IpAddr::IpAddr(u32 ipv4) : bytes_(mappedIpv4), type_(IPv4), valid_(ipv4 != 0)
{
    aaStoreBig(bytes_.data() + 12, ipv4);
}

IpAddr::IpAddr(const Bytes& ipv6) : bytes_(ipv6), type_(IPv6), valid_(ipv6 != Bytes{}) {}

IpAddr::IpAddr(const char* text)
{
    Bytes ipv4 = mappedIpv4;
    valid_ = inet_pton(AF_INET, text, ipv4.data() + 12) == 1;
    // Short forms such as "0" count as IPv4, but not as valid addresses.
    if (valid_ || inet_network(text) != INADDR_NONE) {
        type_ = IPv4;
        bytes_ = ipv4;
    } else {
        type_ = IPv6;
        valid_ = inet_pton(AF_INET6, text, bytes_.data()) == 1;
    }
}

u32 IpAddr::ipv4() const
{
    return type_ == IPv4 ? aaLoadBig<u32>(bytes_.data() + 12) : 0xFFFFFFFF;
}

std::string IpAddr::getString() const
{
    char text[INET6_ADDRSTRLEN];
    if (inet_ntop(AF_INET6, bytes_.data(), text, sizeof text))
        return text;
    return "IpAddr::getString error: " + std::to_string(errno);
}
