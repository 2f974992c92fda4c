#pragma once
#include "AaSysComInternal.h"
#include "AaSysComLightLogger.h"

constexpr u32 controlFeature = 0x10039;

// A header line under the control EU's feature id.
void controlPrintHeader(EAaSysLogSeverityLevel severity, const char* text, const void* message);
