// Prints of the logging service itself.
#pragma once
#include "AaSysLogLayout.h"

constexpr auto DBG = EAaSysLogSeverityLevel_Dbg;
constexpr auto INF = EAaSysLogSeverityLevel_Inf;
constexpr auto WRN = EAaSysLogSeverityLevel_Wrn;
constexpr auto ERR = EAaSysLogSeverityLevel_Err;
constexpr auto VIP = EAaSysLogSeverityLevel_Vip;

void selfPrint(EAaSysLogSeverityLevel severity, const char* format, ...) AA_PRINTF(2, 3);
