#pragma once
#include "AaLightPrint.h"
#include "AaSysComInternal.h"

constexpr AaLightPrint print{aaRadKey("AaSysComControl")};

// Prints a message's header with the control EU's feature id.
void controlPrintHeader(EAaSysLogSeverityLevel severity, const char* text, const void* message);
