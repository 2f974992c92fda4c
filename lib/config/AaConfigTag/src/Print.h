// Prints of the tag service.
#pragma once
#include "AaFeaturePrint.h"

constexpr AaFeaturePrint print{aaRadKey("AaConfigTag")};

// Prints a value as its type says, never more than length bytes of it.
void aaConfigTagLogData(const char* function, EAaSysLogSeverityLevel severity, const char* name,
                        const void* value, u32 length, u32 type);
