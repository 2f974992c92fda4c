// One datagram: a header of 12 big-endian bytes and at most one fragment. All fragments of a message have the
// same size, except the last one. A sender begins with a sync (id 0, no data) and counts its messages from 1.
#pragma once
#include "UDPCP.h"
#include <span>

namespace AaSysComGw::Udpcp {

constexpr u32 protocolVersion = 2;
constexpr u16 syncId = 0;
constexpr u32 mostFragments = 255;

enum class PacketType { Data = 1, Ack = 2 };

namespace Flag {
constexpr u16 typeShift = 14, typeMask = 0xC000, versionShift = 11, versionMask = 0x3800;
constexpr u16 noAck = 0x0400, checksum = 0x0200, singleAck = 0x0100, duplicate = 0x0080;
constexpr u16 data = u16(PacketType::Data) << typeShift | protocolVersion << versionShift;
constexpr u16 ack = u16(PacketType::Ack) << typeShift | noAck | singleAck;
} // namespace Flag

// In host order, except in load and sendPacket.
struct UDPCP_PacketHeader {
    u32 checksum = 0;
    u16 flags = Flag::data;
    u8 fragmentAmount = 1;
    u8 fragmentNumber = 0;
    u16 messageId = syncId;
    u16 dataLength = 0; // of the whole message

    static UDPCP_PacketHeader load(const u8* packet);

    bool has(u16 flag) const { return flags & flag; }
    PacketType type() const { return PacketType(flags >> Flag::typeShift); }
    u32 version() const { return (flags & Flag::versionMask) >> Flag::versionShift; }
    bool isFragmented() const { return fragmentAmount > 1; }
    bool isLast() const { return fragmentNumber + 1 >= fragmentAmount; }
    UDPCP_PacketHeader ack() const
    {
        return {0, u16((flags & ~Flag::typeMask) | Flag::ack), fragmentAmount, fragmentNumber, messageId, 0};
    }
};
using Header = UDPCP_PacketHeader;
static_assert(sizeof(Header) == 12);

// The part of the MTU for the headers of IP, UDP and UDPCP.
constexpr u32 overheadOf(int family)
{
    return (family == AF_INET ? 20 : 40) + 8 + sizeof(Header);
}
constexpr u32 leastMtu = (UDPCP_MAX_DATA_LENGTH + mostFragments - 1) / mostFragments + overheadOf(AF_INET6);
constexpr u32 largestMtu = 16384; // no peer needs to take more

// These print and count refused packets. Call isIntact first.
bool isIntact(std::span<const u8> packet);
bool isValidAck(const Header& header, size_t packetSize);
bool isValidData(const Header& header, u32 size, const sockaddr_storage& sender); // size: of the fragment

// The size of the message's other fragments, derived from a valid fragment.
u32 fragmentSizeOf(const Header& header, u32 size);
// For a print: "fragment (ID=1 ...), sender ...".
std::string describeFragment(const Header& header, const sockaddr_storage& sender);

// A failure is only printed, because the protocol handles it like a lost packet.
void sendPacket(int socket, const sockaddr_storage& peer, Header header, std::span<const u8> data = {});

} // namespace AaSysComGw::Udpcp
