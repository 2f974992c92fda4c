// Free bytes do not tell whether a long message fits: they may lie in small pieces between held ones.
#pragma once
#include "AaBase.h"

namespace AaRtos {
// True when more than that many bytes are free and two messages of the greatest length could be made now, and
// when there is no pool.
bool poolHasRoom(u32 reserve);
bool poolHasFree(u64 bytes); // only the first
} // namespace AaRtos
