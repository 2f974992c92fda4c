/*
 * Gives these sources one print object with the key "AaConfigTag".
 */
#pragma once
#include "AaFeaturePrint.h"

constexpr AaFeaturePrint print{aaRadKey("AaConfigTag")};
