/*
 * Fills the transport settings from tags and one rad key, on top of the defaults in the class
 * definitions. Config takes its values as they are. ThreadConfig also derives the reconnect
 * latency from the message life time, limits the buffer size and shortens the life time when the
 * pool fills up.
 */
#include "Config.h"
#include "AaConfigRad.h"
#include "AaTagValues.h"
#include "Print.h"
#include <algorithm>

namespace AaSysComGw::Sctp {

namespace {

void update(u32& setting, const char* tag)
{
    // A missing tag keeps the default, but a tag with the value 0 replaces it.
    if (const auto value = aaTagU32(tag))
        setting = *value;
    else
        print.in(__func__).dbg("Could not get the tag value for %s", tag);
}

} // namespace

Config::Config()
{
    update(rtoInitial, "qox.service.aasyscom.gw.sctp.rto_initial");
    update(rtoMin, "qox.service.aasyscom.gw.sctp.rto_min");
    update(rtoMax, "qox.service.aasyscom.gw.sctp.rto_max");
    update(maxInitRetransmission, "qox.service.aasyscom.gw.sctp.max_init_retransmisions"); // sic
    update(associationMaxRetrans, "qox.service.aasyscom.gw.sctp.association_max_retrans");
    update(hbInterval, "qox.service.aasyscom.gw.sctp.hb_interval");
    update(sackTimeout, "qox.service.aasyscom.gw.sctp.sack_timeout");
    update(maxSeg, "qox.service.aasyscom.gw.sctp.maxseg");
    update(pathMtu, "qox.service.aasyscom.gw.sctp.pathmtu");
    update(sndBufSize, "qox.service.aasyscom.gw.sctp.sndbufsize");
    update(rcvBufSize, "qox.service.aasyscom.gw.sctp.rcvbufsize");
    update(dscp, dscpTag);
    // update needs a u32, so the flag takes a detour. Without the tag it stays false.
    u32 disable = 0;
    update(disable, "qox.service.aasyscom.gw.sctp.pmtud_disable");
    pmtudDisable = disable != 0;
}

ThreadConfig::ThreadConfig()
{
    constexpr const char* lifeTimeTag = "qox.service.aasyscom.gw.sctp.msg_lifetime";
    constexpr u32 triesInALifeTime = 4;
    constexpr u32 smallestRxBuffer = 148; // enough for all subscribed notifications without a peer's text
    if (const auto lifeTime = aaTagU32(lifeTimeTag)) {
        msgLifeTime = *lifeTime;
        // A life time of 500 ms gives 125 ms, so 125000 us. With 300 ms the result of 75000 is
        // raised to the default of 100000, which is the lower limit here. The u64 keeps the
        // product from overflowing before it is clamped.
        reconnectLatency =
            u32(std::clamp<u64>(u64(msgLifeTime / triesInALifeTime) * 1000, reconnectLatency, UINT32_MAX));
        print.in(__func__).dbg("Message life time set to %u ms. Reconnect timer latency set to %u us",
                               msgLifeTime, reconnectLatency);
    } else {
        print.in(__func__).dbg(
            "Could not get the tag value for %s. Default value %u ms will be used. Reconnect timer latency "
            "is set to %u us.",
            lifeTimeTag, msgLifeTime, reconnectLatency);
    }
    // A value of 0 keeps the largest size, while 64 is raised to 148.
    if (const u32 size = AaConfigRadGetValue(aaRadKey("AaSysComSctpRxBufferSize")))
        rxBufferSize = std::clamp(size, smallestRxBuffer, largestRxBuffer);
    print.in(__func__).dbg("internal rx buffer size %u.", rxBufferSize);
}

u32 ThreadConfig::calcMsgLifeTime(u32 poolUsage) const
{
    // Has to stay in descending order, since the first match wins. At 92 percent the pair with 90
    // applies, and 500 ms become 83. Below 80 percent the full life time holds.
    constexpr std::pair<u32, u32> divisors[] = {{95, 8}, {90, 6}, {85, 4}, {80, 2}};
    for (const auto& [usage, divisor] : divisors)
        if (poolUsage >= usage)
            return msgLifeTime / divisor;
    return msgLifeTime;
}

} // namespace AaSysComGw::Sctp
