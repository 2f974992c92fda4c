#pragma once
#include "AaRadParameters.h"

// Not 0: the daemon's start leaves sshd all its algorithms.
inline constexpr AaRadParameter aaNetNoSshdHardening{0x3F0045, "AaNetSshdHardeningDisable"};
