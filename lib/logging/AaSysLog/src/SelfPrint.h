// Prints of the logging service itself.
#pragma once
#include "AaSeverity.h"
#include "AaSysLog.h"
#include "AaSysLogLayout.h"

void selfPrint(EAaSysLogSeverityLevel severity, const char* format, ...) AA_PRINTF(2, 3);
