#pragma once
#include "AaFeaturePrint.h"

namespace aaTrbl {
inline constexpr AaFeaturePrint print{aaRadKey("AaTrbl")};
}
