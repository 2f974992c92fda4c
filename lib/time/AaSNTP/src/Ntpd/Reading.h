// The values of ntpd as numbers. Times are in nanoseconds unless the name says otherwise.
#pragma once
#include "Configuration.h"

namespace sntp {

constexpr i32 unknownStratum = 17;

// How good a clock is.
struct Quality {
    i32 stratum = unknownStratum;
    i64 offset = 0, rootDelay = 0, rootDispersion = 0;
    bool operator==(const Quality&) const = default;
};

struct Peer : Quality {
    bool isReachable() const { return reach & 1; }

    bool isKnown = false; // ntpd knows this server
    bool isFollowed = false;
    u16 association = 0;
    u32 reach = 0; // a bit for each of the last eight polls; the lowest is the latest
    i64 rootDistance = 0, dispersion = 0, delay = 0, jitter = 0, poll = 0;
    double latestOffsetMs = 0;
};

struct Reading {
    const Peer* followed() const;

    std::vector<Peer> peers; // in the order of the configured servers
    Quality system;
    i64 frequency = 0, jitter = 0;
    std::string refid;
};

std::optional<Reading> AaSNTPGetPeerStatus(const Configuration& configuration);

} // namespace sntp
