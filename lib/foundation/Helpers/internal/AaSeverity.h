// The severities of prints by their short names, for the library's own files.
#pragma once
#include "AaSysLog.h"

constexpr auto Dbg = EAaSysLogSeverityLevel_Dbg;
constexpr auto Inf = EAaSysLogSeverityLevel_Inf;
constexpr auto Wrn = EAaSysLogSeverityLevel_Wrn;
constexpr auto Err = EAaSysLogSeverityLevel_Err;
constexpr auto Vip = EAaSysLogSeverityLevel_Vip;
