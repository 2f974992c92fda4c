// The settings of the SCTP transport. They are read when the object is created.
#pragma once
#include "AaBase.h"

namespace AaSysComGw::Sctp {

constexpr const char* threadsAmountTag = "qox.service.aasyscom.gw.sctp.threads_amount";
constexpr const char* dscpTag = "qox.service.aasyscom.gw.sctp.dscp";

// For sockets and associations. Times in milliseconds. Size or DSCP 0: the system's default.
struct Config {
    Config();

    u32 rtoInitial = 50;
    u32 rtoMin = 50;
    u32 rtoMax = 250;
    u32 maxInitRetransmission = 8;
    u32 associationMaxRetrans = 5;
    u32 hbInterval = 3500;
    u32 sackTimeout = 5;
    u32 maxSeg = 0;
    u32 pathMtu = 0;
    u32 sndBufSize = 0;
    u32 rcvBufSize = 0;
    u32 dscp = 0;
    bool pmtudDisable = false;
};

// For the threads.
struct ThreadConfig {
    static constexpr u32 largestRxBuffer = 131072;

    ThreadConfig();
    u32 calcMsgLifeTime(u32 poolUsage) const; // the fuller the pool, in percent, the shorter

    u32 msgLifeTime = 500;          // ms
    u32 reconnectLatency = 100'000; // us
    u32 rxBufferSize = largestRxBuffer;
};

} // namespace AaSysComGw::Sctp
