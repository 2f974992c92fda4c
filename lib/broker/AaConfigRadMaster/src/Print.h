#pragma once
#include "AaFeaturePrint.h"

constexpr AaFeaturePrint print{aaRadKey("AaConfigRadMaster")};
constexpr AaFeaturePrint changeLog{aaRadKey("AaConfigRadMasterChange")};
constexpr AaFeaturePrint startPrint{aaRadKey("AaConfigRad")};
