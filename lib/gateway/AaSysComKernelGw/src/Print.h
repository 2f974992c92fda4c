#pragma once
#include "AaFeaturePrint.h"
#include "AaPEXO.h"
#include "AaSysComLightLogger.h"
#include <cerrno>
#include <cstring>

namespace AaSysComKernelGw {
constexpr AaFeaturePrint print{aaRadKey("AaSysComKernelGw")};
} // namespace AaSysComKernelGw

// Lines of the light logger, which begin with the function's name. Those with _AT tell an IP endpoint too.
#define KGW_LINE(level, address, ...)                                                                        \
    LightLoggerLog##level(::AaSysComKernelGw::print.featureId, __func__, address, __VA_ARGS__)
#define KGW_DEBUG(...) KGW_LINE(Debug, nullptr, __VA_ARGS__)
#define KGW_INFO(...) KGW_LINE(Info, nullptr, __VA_ARGS__)
#define KGW_WARNING(...) KGW_LINE(Warning, nullptr, __VA_ARGS__)
#define KGW_ERROR(...) KGW_LINE(Error, nullptr, __VA_ARGS__)
#define KGW_DEBUG_AT(address, ...) KGW_LINE(Debug, &(address), __VA_ARGS__)
#define KGW_INFO_AT(address, ...) KGW_LINE(Info, &(address), __VA_ARGS__)
#define KGW_WARNING_AT(address, ...) KGW_LINE(Warning, &(address), __VA_ARGS__)

namespace AaSysComKernelGw {
// For what is tried eight times a second: a peer may be away for months, and only the first of equal failures
// is worth a warning.
inline auto printOfFailure(bool isRepeated)
{
    return isRepeated ? LightLoggerLogDebug : LightLoggerLogWarning;
}
} // namespace AaSysComKernelGw

// The arguments of "errno=%d (%s)": of the system, and of the device library.
#define KGW_ERRNO errno, strerror(errno)
#define KGW_BOARD_ERRNO -AaPEXOGetLastError(), strerror(-AaPEXOGetLastError())
