#pragma once
#include "AaFeaturePrint.h"
#include "AaSysComInternal.h"
#include "AaSysComLightLogger.h"

constexpr AaFeaturePrint print{aaRadKey("AaSysComControl")};

// A header line under the control EU's feature id.
void controlPrintHeader(EAaSysLogSeverityLevel severity, const char* text, const void* message);
