// Prints of the error service. They never raise a report themselves.
#pragma once
#include "AaFeaturePrint.h"

constexpr AaFeaturePrint print{aaRadKey("AaError")};
