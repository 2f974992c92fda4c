/*
 * Defines the printers for general time messages and for BCN messages.
 */
#pragma once
#include "AaFeaturePrint.h"

constexpr AaFeaturePrint print{aaRadKey("AaSysTime")};
constexpr AaFeaturePrint bcnPrint{aaRadKey("AaSysTimeBcn")};
