#pragma once
#include "AaLightPrint.h"
#include "AaPEXO.h"
#include <cerrno>
#include <cstring>

namespace AaSysComKernelGw {

constexpr AaLightPrint print{aaRadKey("AaSysComKernelGw")};

// For connection attempts, which are made eight times a second. A peer may be away for months, so only the
// first of several equal failures is logged as a warning.
constexpr EAaSysLogSeverityLevel severityOfFailure(bool isRepeated)
{
    return isRepeated ? Dbg : Wrn;
}

// The device library's last error, as an errno.
inline int boardErrno()
{
    return -AaPEXOGetLastError();
}

} // namespace AaSysComKernelGw
