// Reads and answers route requests, for both gateways.
#pragma once
#include "AaMessage.h"
#include "AaSysComGwMessages.h"
#include <optional>
#include <vector>

static_assert(sizeof(SAaSysComGwIpAddressExt) == 56 && sizeof(AaSysComGwRegTcpParameters) == 20 &&
                  sizeof(AaSysComGwRegReq) == 64 && sizeof(AaSysComGwRegReply) == 76 &&
                  sizeof(AaSysComGwRegTcpReq) == 84 && sizeof(AaSysComGwRegTcpReply) == 92 &&
                  sizeof(AaSysComGwRegReqExt) == 144 && sizeof(AaSysComGwRegRespExt) == 156 &&
                  sizeof(AaSysComGwRegReqLpm) == 148 && sizeof(AaSysComGwRegRespLpm) == 160 &&
                  sizeof(AaSysComGwDefRouteRegReq) == 32 && sizeof(AaSysComGwDefRouteRegReply) == 40 &&
                  sizeof(AaSysComGwDefRouteRegReqExt) == 76 && sizeof(AaSysComGwDefRouteRegRespExt) == 84 &&
                  sizeof(AaSysComGwDefRouteSupervisionReq) == 72 && sizeof(AaSysComGwRouteInfo) == 72 &&
                  sizeof(AaSysComGwRouteInfoReply) == 92 && sizeof(AaSysComGwRouteInfoExt) == 164 &&
                  sizeof(AaSysComGwRouteInfoReplyExt) == 188,
              "applications and tools on other nodes build and read them");

namespace AaSysComCommon {

// --- Addresses with wildcards

constexpr u32 sicBits = 32;

// Returns the mask of the wildcard bits after this many valid bits. For 0 valid bits, returns 0, because such
// a route keeps the given address.
constexpr u32 createMask(u32 validBits)
{
    return (1u << (sicBits - validBits) % sicBits) - 1;
}

constexpr u32 getMaskLenFromWildcards(TAaSysComSicad sicad)
{
    for (const u32 validBits : {16u, 8u})
        if ((sicad & createMask(validBits)) != createMask(validBits))
            return 2 * validBits;
    return sicad == AASYSCOM_ADDRESS_ANY ? 0 : 8;
}

// --- TCP parameters

// The long form; the short one ends before supervision.
struct TcpParameters {
    AaSysComGwRegTcpParameters route;
    AaSysComGwRegTcpSupervisionParameters supervision;
};
static_assert(sizeof(TcpParameters) == 32);

constexpr u32 msgSizeBigEndian = 0, msgSizeLittleEndian = 1;
constexpr u32 headerSizePos = offsetof(SAaSysComMsgHeader, length);
constexpr u32 headerSizeLen = sizeof(SAaSysComMsgHeader::length);

constexpr bool isServerRouteType(EAaSysComGwTcpType type)
{
    return type == EAaSysComGwTcpType_Server || type == EAaSysComGwTcpType_ServerFirstConnected;
}

// The parameters for a request without a tail.
constexpr TcpParameters defaultTcpParameters(ERetainMsgHeader retain)
{
    return {{EAaSysComGwTcpType_Server,
             retain == ERetainMsgHeader_Yes ? headerSizePos : AASYSCOM_GW_TCP_TRANSPARENT, headerSizeLen,
             msgSizeBigEndian, EClientValidation_IpAndPort},
            {}};
}

// The tail that a TCP route stores: that of its request, or the default parameters.
inline std::vector<u8> fillTcpParameters(std::span<const u8> tail, ERetainMsgHeader retain)
{
    if (!tail.empty())
        return {tail.begin(), tail.end()};
    std::vector<u8> data(sizeof(TcpParameters));
    aaStore(data.data(), defaultTcpParameters(retain));
    return data;
}

// Returns nothing if the bytes have neither form.
inline std::optional<TcpParameters> readTcpParameters(std::span<const u8> data)
{
    if (data.size() != sizeof(AaSysComGwRegTcpParameters) && data.size() != sizeof(TcpParameters))
        return std::nullopt;
    TcpParameters parameters{};
    std::memcpy(&parameters, data.data(), data.size());
    return parameters;
}

// --- Requests with a tail

// The tail, as a part of the message. Returns nothing if the payload is shorter than the request says, or too
// long for a reply that repeats it.
template <class Request>
std::optional<std::span<const u8>> tailOf(const AaMessage& message)
{
    constexpr u32 start = offsetof(Request, protocolData);
    const u32 length = message.as<Request>().protocolDataLen;
    if (!aaFits(std::min(message.size(), AaSysComMsgGetMaxPayload()), start, 1, length))
        return std::nullopt;
    return message.bytes().subspan(start, length);
}

// A reply that begins with the fields of its request; the rest is zero.
template <class Reply, class Request>
Reply replyRepeating(const Request& request)
{
    static_assert(offsetof(Reply, status) == offsetof(Request, protocolDataLen));
    Reply reply{};
    std::memcpy(&reply, &request, offsetof(Reply, status));
    return reply;
}

// The reply to a request: a record, followed by a tail.
template <class Reply>
AaMessage createReplyWithTail(const AaMessage& request, Reply record, std::span<const u8> tail)
{
    record.protocolDataLen = u32(tail.size());
    AaMessage reply = request.createReply(TAaSysComMsgId(request.id() + 1), u32(sizeof record + tail.size()));
    if (reply) {
        aaStore(reply.payload(), record);
        std::ranges::copy(tail, reply.payload() + offsetof(Reply, protocolData));
    }
    return reply;
}

} // namespace AaSysComCommon
