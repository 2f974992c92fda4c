#pragma once
#include "Print.h"

// Lines of the light logger about one endpoint.
#define SCTP_LINE(log, address, ...) log(::AaSysComGw::print.featureId, __func__, &(address), __VA_ARGS__)
#define SCTP_DEBUG(address, ...)                                                                             \
    do {                                                                                                     \
        if (LightLoggerIsFlagActive(::AaSysComGw::print.featureId)) [[unlikely]]                             \
            SCTP_LINE(LightLoggerLogDebug, address, __VA_ARGS__);                                            \
    } while (false)
#define SCTP_INFO(address, ...) SCTP_LINE(LightLoggerLogInfo, address, __VA_ARGS__)
#define SCTP_WARNING(address, ...) SCTP_LINE(LightLoggerLogWarning, address, __VA_ARGS__)
#define SCTP_ERROR(address, ...) SCTP_LINE(LightLoggerLogError, address, __VA_ARGS__)
