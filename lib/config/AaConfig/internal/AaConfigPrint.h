// Feature ids under which the configuration services print.
#pragma once
#include "AaSysLog.h"

constexpr auto DBG = EAaSysLogSeverityLevel_Dbg;
constexpr auto INF = EAaSysLogSeverityLevel_Inf;
constexpr auto WRN = EAaSysLogSeverityLevel_Wrn;
constexpr auto ERR = EAaSysLogSeverityLevel_Err;

constexpr u32 aaFeatureRadSlave = 0x10017;
constexpr u32 aaFeatureRad = 0x10019;
constexpr u32 aaFeatureTag = 0x1001A;
constexpr u32 aaFeatureConfig = 0x1009F;
