#pragma once
#include "AaFeaturePrint.h"
#include "AaSysComLightLogger.h"
#include <cerrno>
#include <cstring>

namespace AaSysComGw {
constexpr AaFeaturePrint print{aaRadKey("AaSysComGw")};
constexpr AaFeaturePrint routePrint{aaRadKey("AaSysComGwRoute")};
} // namespace AaSysComGw

// Lines of the light logger, which begin with the function's name. The arguments of a debug line are not even
// evaluated while its feature is off.
#define GW_DEBUG_OF(feature, ...)                                                                            \
    do {                                                                                                     \
        if (LightLoggerIsFlagActive((feature).featureId)) [[unlikely]]                                       \
            LightLoggerLogDebug((feature).featureId, __func__, nullptr, __VA_ARGS__);                        \
    } while (false)
#define GW_DEBUG(...) GW_DEBUG_OF(::AaSysComGw::print, __VA_ARGS__)
#define GW_WARNING(...) LightLoggerLogWarning(::AaSysComGw::print.featureId, __func__, nullptr, __VA_ARGS__)
