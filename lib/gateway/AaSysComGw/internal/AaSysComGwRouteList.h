// The route lists of both gateways: making them, collecting them, showing them.
#pragma once
#include "AaMessage.h"
#include "AaSysComGwMessages.h"
#include "AaSysComMsg.h"
#include "AaSysComPoolRoom.h"
#include <string>
#include <vector>

namespace AaSysComCommon {

// --- The gateway's side

// A request of 8 bytes, which any peer may repeat, brings 64 KB and more into the pool.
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

// --- The asker's side

constexpr u32 listCookie = 0xF00F;

// The frames of a list, joined.
struct RouteList {
    static constexpr u32 start = offsetof(AaSysComGwRouteInfoReplyExt, entries);

    // Receives them; what came before a silence counts as the list. Answers what went wrong, or nothing.
    std::string collect();

    AaSysComGwRouteInfoReplyExt head{};
    std::vector<AaSysComGwRouteInfoExt> entries;
    u32 frames = 0;
};

// --- Tables for people

int widthOf(std::span<const AaSysComGwRouteInfoExt> routes,
            SAaSysComGwIpAddressExt AaSysComGwRouteInfoExt::*endpoint);
const char* retainText(const AaSysComGwRouteInfoExt& route);
void pace(); // after each row: a long table must not overrun the log or the shell's connection

} // namespace AaSysComCommon
