/*
 * Gathers a route list that arrives in one or more reply frames, and provides the column width,
 * retain text and pause for showing it. collect() appends the routes of each frame to entries and
 * adds up the counts in head; a non-empty result is the text of an error.
 */
#include "AaFormat.h"
#include "AaSysComAsk.h"
#include "AaSysComGwRouteList.h"
#include "AaSysTime.h"

namespace AaSysComCommon {

std::string RouteList::collect()
{
    constexpr u32 frameTimeoutUs = 1'000'000, mostFrames = 10;
    constexpr TAaSysComMsgId frameId[] = {AASYSCOM_GW_ROUTE_INFO_EXT_REPLY_MSG};
    while (const AaMessage message{aaSysComReceiveOnly(frameTimeoutUs, frameId)}) {
        const auto frame = message.as<AaSysComGwRouteInfoReplyExt>();
        // Added in 64 bits, so that two huge counts cannot wrap to a small sum and pass the size
        // check below.
        const u64 count = u64(frame.routeCount) + frame.defaultRouteCount;
        if (frame.status || !aaFits(message.size(), start, sizeof frame.entries, count))
            return aaFormat("Unexpected status %#x in route info reply.", frame.status);
        for (u32 i = 0; i < count; ++i)
            entries.push_back(message.as<AaSysComGwRouteInfoExt>(u32(start + i * sizeof frame.entries)));
        head.routeCount += frame.routeCount;
        head.defaultRouteCount += frame.defaultRouteCount;
        ++frames;
        if (frame.lastFrame)
            break;
        // Checked after lastFrame, so a list of exactly 10 frames is still accepted.
        if (frames == mostFrames)
            return "Too many response frames.";
    }
    return frames ? "" : "Route info reply not received in expected timeframe.";
}

int widthOf(std::span<const AaSysComGwRouteInfoExt> routes,
            SAaSysComGwIpAddressExt AaSysComGwRouteInfoExt::*endpoint)
{
    // An empty list or short addresses give 10; a longest address of 15 characters gives 15.
    size_t width = 10;
    for (const AaSysComGwRouteInfoExt& route : routes)
        width = std::max(width, aaTextLength((route.*endpoint).address, sizeof route.localIp.address));
    return int(width);
}

const char* retainText(const AaSysComGwRouteInfoExt& route)
{
    return route.retainMsgHeader == ERetainMsgHeader_Yes ? "YES" : "NO";
}

void pace()
{
    AaSysTimeSleep(1, EAaSysTimeScale_Milliseconds);
}

} // namespace AaSysComCommon
