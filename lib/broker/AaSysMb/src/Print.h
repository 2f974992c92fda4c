// Prints of the client functions and the local broker.
#pragma once
#include "AaFeaturePrint.h"

constexpr AaFeaturePrint print{aaRadKey("AaSysMb")};
