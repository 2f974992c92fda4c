#pragma once
#include "AaLightPrint.h"
#include "AaSysComInternal.h"

constexpr AaLightPrint print{aaRadKey("AaSysComControl")};

// A header line under the control EU's feature id.
void controlPrintHeader(EAaSysLogSeverityLevel severity, const char* text, const void* message);
