#pragma once
#include "AaFeaturePrint.h"
#include "AaPEXO.h"

// Requests a reboot of the board until it is accepted; otherwise a node that needs it would stay broken
// forever. Returns at once if the board does not support it.
EAaPEXORet aaReboot(const AaFeaturePrint& print, const char* step);
