#pragma once
#include "Print.h"

namespace AaSysComGw::Tcp {
constexpr AaFeaturePrint tcpPrint{aaRadKey("AaSysComGwTcp")};
}

// Lines of the light logger; address points to the endpoint that they are about, or is NULL.
#define TCP_DEBUG(address, ...)                                                                              \
    do {                                                                                                     \
        if (LightLoggerIsFlagActive(tcpPrint.featureId)) [[unlikely]]                                        \
            LightLoggerLogDebug(tcpPrint.featureId, __func__, address, __VA_ARGS__);                         \
    } while (false)
#define TCP_INFO(address, ...) LightLoggerLogInfo(tcpPrint.featureId, __func__, address, __VA_ARGS__)
#define TCP_WARNING(address, ...) LightLoggerLogWarning(tcpPrint.featureId, __func__, address, __VA_ARGS__)
#define TCP_ERROR(address, ...) LightLoggerLogError(tcpPrint.featureId, __func__, address, __VA_ARGS__)
