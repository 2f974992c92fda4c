/*
 * Defines the constant print object, constructed with 0x10004, for including files.
 */
#pragma once
#include "AaFeaturePrint.h"

constexpr AaFeaturePrint print{0x10004};
