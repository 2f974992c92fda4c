// Prints of the tag service.
#pragma once
#include "AaConfigTagInternal.h"
#include "AaFeaturePrint.h"

constexpr AaFeaturePrint print{aaRadKey("AaConfigTag")};
