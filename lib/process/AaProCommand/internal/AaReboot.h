#pragma once
#include "AaFeaturePrint.h"
#include "AaPEXO.h"

// Asks for the board's reboot until it is granted: a node that needs one would stay as it is for good. Returns at
// once where the board has none.
EAaPEXORet aaReboot(const AaFeaturePrint& print, const char* step);
