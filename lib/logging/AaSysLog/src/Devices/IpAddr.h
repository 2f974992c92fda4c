// An IPv4 or IPv6 address, stored in 16 bytes. An IPv4 address is stored as IPv4-mapped IPv6.
#pragma once
#include "AaBase.h"
#include <array>
#include <string>

class IpAddr {
public:
    enum Type : u32 { None = 0, IPv4 = 1, IPv6 = 2 };
    using Bytes = std::array<u8, 16>;

    IpAddr() = default;
    explicit IpAddr(u32 ipv4); // 0 is not valid
    explicit IpAddr(const Bytes& ipv6);
    explicit IpAddr(const char* text);

    Type getAddrType() const { return type_; }
    const Bytes& getAddr() const { return bytes_; }
    u32 getSize() const { return type_ == None ? 0 : u32(bytes_.size()); }
    bool isValid() const { return valid_; }
    u32 ipv4() const;              // 0xFFFFFFFF for other addresses
    std::string getString() const; // as IPv6 text: ::ffff:192.0.2.1
    bool operator==(const IpAddr& other) const
    {
        return valid_ == other.valid_ && getSize() == other.getSize() && bytes_ == other.bytes_;
    }

private:
    Bytes bytes_{};
    Type type_ = None;
    bool valid_ = false;
};

// These convert an IPv4 address to and from four bytes, most significant first.
void CSysLogIpAddr_u32ToU8Tab(u8* bytes, u32 value);
u32 CSysLogIpAddr_u8TabToU32(const u8* bytes);
