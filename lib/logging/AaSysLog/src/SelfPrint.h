// Prints of the logging service itself.
#pragma once
#include "AaSysLog.h"
#include "AaSeverity.h"
#include "AaSysLogLayout.h"

void selfPrint(EAaSysLogSeverityLevel severity, const char* format, ...) AA_PRINTF(2, 3);
