// A node ends when its message pool is empty. What comes from other nodes, or waits for them, must not be able
// to do that: the links leave the last quarter to the node itself.
#pragma once
#include "AaSysCom.h"

inline bool poolHasRoom()
{
    constexpr u32 mostUsed = 75; // percent
    return AaSysComGetIpcMessagePoolUsage() < mostUsed;
}
