// A node ends when its message pool is empty. What comes from other nodes, waits for them or only tells of
// their silence must not be able to do that: it leaves the last quarter to the node itself.
#pragma once
#include "AaSysCom.h"

inline bool aaSysComPoolHasRoom()
{
    constexpr u32 mostUsed = 75; // percent
    return AaSysComGetIpcMessagePoolUsage() < mostUsed;
}
