// UDPCP's prints and counters.
#pragma once
#include "AaLightPrint.h"
#include "AaSysComGwUtils.h"
#include "AaSysComInternal.h"
#include "UDPCP.h"
#include <atomic>
#include <cerrno>
#include <cstring>

namespace AaSysComGw::Udpcp {

using Common::Endpoint;
using Common::EndpointText;

constexpr AaLightPrint print{aaRadKey("AaUdpcpGen")};
constexpr AaLightPrint txPrint{aaRadKey("AaUdpcpTx")};
constexpr AaLightPrint rxPrint{aaRadKey("AaUdpcpRx")};

// The severity of a line about a refused packet: low if repeated, because any host can cause any number.
inline EAaSysLogSeverityLevel refusal(EAaSysLogSeverityLevel severity,
                                      std::source_location line = std::source_location::current())
{
    return aaSysComShouldLogRefusal(line) ? severity : Dbg;
}

inline constinit UDPCP_Statistics statistics{}; // through atomic_ref only

inline void count(u32 UDPCP_Statistics::*counter)
{
    std::atomic_ref(statistics.*counter).fetch_add(1, std::memory_order_relaxed);
}

} // namespace AaSysComGw::Udpcp
