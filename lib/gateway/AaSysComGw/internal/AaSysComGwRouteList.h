// Creates, receives and prints the route lists of both gateways.
#pragma once
#include "AaMessage.h"
#include "AaSysComGwMessages.h"
#include "AaSysComMsg.h"
#include "AaSysComPoolRoom.h"
#include <string>
#include <vector>

namespace AaSysComCommon {

// --- The gateway's side

// False if the pool has no room for another reply. Any peer may send many requests of 8 bytes, and each reply
// takes 64 KB or more.
inline bool hasRoomForList(const AaMessage& request, TAaSysComCpid gateway)
{
    return aaSysComPoolHasRoomFor(request.get(), aaSysComHeaderSize + aaSysComMaxPayload, gateway);
}

template <class Reply, class Entry>
AaMessage createList(const AaMessage& request, const Reply& head, std::span<const Entry> entries,
                     size_t places)
{
    constexpr size_t start = offsetof(Reply, entries);
    AaMessage reply =
        request.createReply(TAaSysComMsgId(request.id() + 1), u32(start + places * sizeof(Entry)));
    if (reply) {
        std::memcpy(reply.payload(), &head, start);
        std::ranges::copy(std::as_bytes(entries), reinterpret_cast<std::byte*>(reply.payload() + start));
    }
    return reply;
}

// --- The requester's side

constexpr u32 listCookie = 0xF00F;

// The frames of a list, joined.
struct RouteList {
    static constexpr u32 start = offsetof(AaSysComGwRouteInfoReplyExt, entries);

    // Receives the frames, until all have arrived or no more come. Returns an error text, or an empty one.
    std::string collect();

    AaSysComGwRouteInfoReplyExt head{};
    std::vector<AaSysComGwRouteInfoExt> entries;
    u32 frames = 0;
};

// --- Printed tables

int widthOf(std::span<const AaSysComGwRouteInfoExt> routes,
            SAaSysComGwIpAddressExt AaSysComGwRouteInfoExt::*endpoint);
const char* retainText(const AaSysComGwRouteInfoExt& route);
void pace(); // waits after a row, so that a long table does not overrun the log or the shell

} // namespace AaSysComCommon
