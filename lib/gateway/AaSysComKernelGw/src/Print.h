#pragma once
#include "AaLightPrint.h"
#include "AaPEXO.h"
#include <cerrno>
#include <cstring>

namespace AaSysComKernelGw {

constexpr AaLightPrint print{aaRadKey("AaSysComKernelGw")};

// For what is tried eight times a second: a peer may be away for months, and only the first of equal failures
// is worth a warning.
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
