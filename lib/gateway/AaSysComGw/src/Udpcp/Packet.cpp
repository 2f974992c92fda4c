#include "Packet.h"
#include "AaClock.h"
#include "AaFormat.h"
#include "AaRarely.h"
#include "AaWire.h"
#include "UdpcpPrint.h"
#include <zlib.h>

namespace AaSysComGw::Udpcp {

namespace {

// Converts between host order and the order in datagrams.
Header swapped(const Header& h)
{
    return {aaBig(h.checksum), aaBig(h.flags),     h.fragmentAmount,
            h.fragmentNumber,  aaBig(h.messageId), aaBig(h.dataLength)};
}

u32 checksumOf(Header header, std::span<const u8> data)
{
    header.checksum = 0;
    const Header wire = swapped(header);
    const u32 sum = UDPCP_checksum(reinterpret_cast<const u8*>(&wire), sizeof wire);
    return data.empty() ? sum : u32(adler32(sum, data.data(), uInt(data.size())));
}

bool hasValidFields(const Header& h, u32 size)
{
    const int packetSize = int(size + sizeof h);
    if (h.version() != protocolVersion)
        rxPrint(refusal(Err), "Received protocol version %d in fragment is not compatible with ours %d",
                h.version(), protocolVersion);
    else if (!h.isFragmented() && h.fragmentNumber)
        rxPrint(refusal(Wrn), "FragmentNumber %d is not valid (expected zero) cause fragmentAmount is %d",
                h.fragmentNumber, h.fragmentAmount);
    else if (h.fragmentNumber > h.fragmentAmount)
        rxPrint(refusal(Wrn), "Fragment is not valid (fragmentNumber(%d) > fragmentAmount(%d))",
                h.fragmentNumber, h.fragmentAmount);
    else if (h.isFragmented() && h.fragmentNumber == h.fragmentAmount)
        rxPrint(refusal(Err), "fragment number %d is bigger or equal than fragmentAmount %d",
                h.fragmentNumber, h.fragmentAmount);
    else if (h.dataLength > UDPCP_MAX_DATA_LENGTH)
        rxPrint(refusal(Wrn), "Fragment length in header(%d) exceeds the maximum(%d)", h.dataLength,
                UDPCP_MAX_DATA_LENGTH);
    else if (!h.isLast() && h.fragmentAmount * packetSize < h.dataLength)
        rxPrint(
            refusal(Wrn),
            "Fragment amount (%d * receivedlen %d = %d) in header too small to carry packet data length (%d)",
            h.fragmentAmount, packetSize, h.fragmentAmount * packetSize, h.dataLength);
    else if (size > h.dataLength)
        rxPrint(refusal(Wrn), "Received len (%d) is larger than the length in header(%d) ", size,
                h.dataLength);
    else
        return true;
    return false;
}

bool isValidSync(const Header& h)
{
    if (h.dataLength)
        rxPrint(refusal(Wrn), "sync msg data length %d is not zero as it should be", h.dataLength);
    else if (h.has(Flag::noAck))
        rxPrint(refusal(Wrn), "sync msg N-bit is not zero as it should be");
    else if (h.has(Flag::singleAck))
        rxPrint(refusal(Wrn), "sync msg S-bit is not zero as it should be");
    else
        return true;
    return false;
}

// A message has no gaps if all its fragments pass this check and have the same size.
bool fillsItsPlace(const Header& h, u32 size, const sockaddr_storage& sender)
{
    const u32 amount = std::max<u32>(h.fragmentAmount, 1), usual = fragmentSizeOf(h, size);
    const u32 beforeLast = (amount - 1) * usual;
    if (h.isFragmented() ? beforeLast < h.dataLength && h.dataLength <= amount * usual &&
                               (!h.isLast() || beforeLast + size == h.dataLength)
                         : size == h.dataLength)
        return true;
    rxPrint(refusal(Err),
            "DROPPED: malformed packet data len in %s - there is %u, should be (calculated as %u*%u) "
            "between %u and %u ",
            describeFragment(h, sender).c_str(), h.dataLength, amount, usual, beforeLast, amount * usual);
    return false;
}

// Enlarges a full send buffer. Packets for a neighbour that is switched off stay in it for seconds, so a few
// such peers fill the default buffer and block all others. False: the buffer cannot get larger.
bool widenSendBuffer(int socket)
{
    constexpr int widest = 2 << 20; // fewer full packets than a device's queue holds
    const auto size = [socket] {
        int bytes = widest;
        socklen_t length = sizeof bytes;
        getsockopt(socket, SOL_SOCKET, SO_SNDBUF, &bytes, &length);
        return bytes;
    };
    const int before = size(); // the kernel doubles what it is given
    if (before > widest / 2)
        return false;
    // Without the privilege to force it, the system's limit applies.
    if (setsockopt(socket, SOL_SOCKET, SO_SNDBUFFORCE, &before, sizeof before) != 0)
        setsockopt(socket, SOL_SOCKET, SO_SNDBUF, &before, sizeof before);
    const int now = size();
    if (now > before)
        txPrint.inf("Send buffer of socket %d is full, widened to %d bytes", socket, now);
    return now > before;
}

ssize_t transmit(int socket, const msghdr& packet, bool mayWait)
{
    for (int flags = MSG_DONTWAIT;;) {
        const ssize_t sent = sendmsg(socket, &packet, flags);
        if (sent >= 0 || (errno != EINTR && errno != EAGAIN))
            return sent;
        if (errno == EINTR || widenSendBuffer(socket))
            continue;
        errno = EAGAIN;
        if (!mayWait || !flags)
            return sent;
        flags = 0;
    }
}

void tracePacket(const sockaddr_storage& peer, const Header& header, u64 began)
{
    constexpr unsigned long long slowUs = 5000;
    const unsigned long long tookUs = (aaNow() - began) / 1000;
    const char* kind = header.type() == PacketType::Ack ? "ACK" : "DATA";
    const EndpointText text(peer);
    if (tookUs > slowUs)
        txPrint.dbg("system function sendto consumed %llu us when sending %s messageID[%d] "
                    "fragmentNumber[%d] to <QOXMCU_65>%s</QOXMCU_65> port %d !",
                    tookUs, kind, header.messageId, header.fragmentNumber, text.host, text.port);
    txPrint.dbg("UDPCP_TX: sent %s messageID[%d] fragmentNumber[%d] to <QOXMCU_65>%s</QOXMCU_65> port %d",
                kind, header.messageId, header.fragmentNumber, text.host, text.port);
}

} // namespace

Header Header::load(const u8* packet)
{
    Header wire;
    std::memcpy(static_cast<void*>(&wire), packet, sizeof wire);
    return swapped(wire);
}

bool isIntact(std::span<const u8> packet)
{
    if (packet.size() < sizeof(Header)) {
        rxPrint(refusal(Err),
                "Error, not enough data received (%d)! Smallest possible fragment length is %d.",
                int(packet.size()), int(sizeof(Header)));
        return false;
    }
    const Header header = Header::load(packet.data());
    if (!header.has(Flag::checksum))
        return true;
    const u32 expected = checksumOf(header, packet.subspan(sizeof header));
    if (header.checksum == expected)
        return true;
    rxPrint(refusal(Wrn), "CRC32 in msg [0x%x], expected [0x%x]", header.checksum, expected);
    count(&UDPCP_Statistics::checksumErrors);
    rxPrint(refusal(Err), "CRC32 is invalid, discarding datagram !!!");
    return false;
}

bool isValidAck(const Header& header, size_t packetSize)
{
    if (header.dataLength)
        rxPrint(refusal(Wrn), "ACK packet with payload received, discarding!!!");
    else if (packetSize != sizeof header)
        rxPrint(refusal(Wrn),
                "ACK packet with incorrect size received (expected size %d, received size %d), discarding!!!",
                int(sizeof header), int(packetSize));
    else
        return true;
    return false;
}

bool isValidData(const Header& header, u32 size, const sockaddr_storage& sender)
{
    if (hasValidFields(header, size) &&
        (header.messageId == syncId ? isValidSync(header) : fillsItsPlace(header, size, sender)))
        return true;
    count(&UDPCP_Statistics::invalidPackets);
    return false;
}

u32 fragmentSizeOf(const Header& header, u32 size)
{
    return header.isFragmented() && header.isLast()
               ? (header.dataLength - size) / (header.fragmentAmount - 1u)
               : size;
}

std::string describeFragment(const Header& header, const sockaddr_storage& sender)
{
    const EndpointText text(sender);
    return aaFormat("fragment (ID=%d FA=%d FN=%d SingleAckMode=%s), sender <QOXMCU_65>%s</QOXMCU_65>:%d",
                    header.messageId, header.fragmentAmount, header.fragmentNumber,
                    header.has(Flag::singleAck) ? "TRUE" : "FALSE", text.host, text.port);
}

void sendPacket(int socket, const sockaddr_storage& peer, Header header, std::span<const u8> data)
{
    header.checksum = header.has(Flag::checksum) ? checksumOf(header, data) : 0;
    Header wire = swapped(header);
    iovec pieces[] = {{&wire, sizeof wire}, {const_cast<u8*>(data.data()), data.size()}};
    msghdr packet{};
    packet.msg_name = const_cast<sockaddr_storage*>(&peer);
    packet.msg_namelen = Common::lengthOf(peer);
    packet.msg_iov = pieces;
    packet.msg_iovlen = std::size(pieces);
    const bool mayWait = header.type() != PacketType::Ack; // the receive EU must continue to read
    const u64 began = txPrint.isOn() ? aaNow() : 0;
    static constinit AaRarely failures; // without a route to the peer, every packet fails
    if (const ssize_t sent = transmit(socket, packet, mayWait); sent < 0 && failures.count())
        txPrint.wrn("UDPCP_TX: Could not send all data at the time sentData=%d, dataToSend=%u, errno=%d",
                    int(sent), u32(sizeof wire + data.size()), errno);
    if (began)
        tracePacket(peer, header, began);
}

} // namespace AaSysComGw::Udpcp

u32 UDPCP_checksum(const u8* data, u32 length)
{
    return u32(adler32(1, data, length));
}
