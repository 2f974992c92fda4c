// The library's own report codes (AaReport.h) are printed relative to the first one.
#pragma once
#include "AaBase.h"

constexpr i32 aaErrorFirstCode = 0x10000, aaErrorEndCode = 0x1005F;
