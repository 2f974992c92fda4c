// Prints of the logging service itself. Here a "print" is what the service handles, hence the name.
#pragma once
#include "AaFeaturePrint.h"
#include "Storage/Layout.h"

inline constexpr AaFeaturePrint selfPrint{ownFeature};
