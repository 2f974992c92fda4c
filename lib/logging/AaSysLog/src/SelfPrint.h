// Prints about the logging service itself, as opposed to the prints that it handles.
#pragma once
#include "AaFeaturePrint.h"
#include "Storage/Layout.h"

inline constexpr AaFeaturePrint selfPrint{ownFeature};
