#pragma once
#include "AaFeaturePrint.h"

constexpr AaFeaturePrint print{aaRadKey("AaConfigRad")};
constexpr AaFeaturePrint slavePrint{aaRadKey("AaConfigRadSlave")};
