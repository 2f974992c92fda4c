// Prints of clients and local brokers.
#pragma once
#include "AaFeaturePrint.h"

constexpr AaFeaturePrint print{aaRadKey("AaSysMb")};
