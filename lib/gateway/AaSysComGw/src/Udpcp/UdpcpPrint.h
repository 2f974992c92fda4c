// UDPCP's prints and counters.
#pragma once
#include "AaConfigRad.h"
#include "AaFeaturePrint.h"
#include "AaSysComGwUtils.h"
#include "UDPCP.h"
#include <atomic>
#include <cerrno>
#include <cstring>

namespace AaSysComGw::Udpcp {

using Common::Endpoint;
using Common::EndpointText;

constexpr AaFeaturePrint print{aaRadKey("AaUdpcpGen")};
constexpr AaFeaturePrint txPrint{aaRadKey("AaUdpcpTx")};
constexpr AaFeaturePrint rxPrint{aaRadKey("AaUdpcpRx")};

inline bool isOn(AaFeaturePrint feature)
{
    return AaConfigRadGetValue(feature.featureId) != 0;
}

inline constinit UDPCP_Statistics statistics{}; // through atomic_ref only

inline void count(u32 UDPCP_Statistics::*counter)
{
    std::atomic_ref(statistics.*counter).fetch_add(1, std::memory_order_relaxed);
}

} // namespace AaSysComGw::Udpcp

// The arguments are not evaluated while the feature is off.
#define UDPCP_DEBUG(feature, ...)                                                                            \
    do {                                                                                                     \
        if (isOn(feature)) [[unlikely]]                                                                      \
            (feature).dbg(__VA_ARGS__);                                                                      \
    } while (false)
