// Free bytes do not tell whether a long message fits: they may lie in small pieces between held ones.
#pragma once

namespace AaRtos {
// True when two messages of the greatest length could be made now, and when there is no pool.
bool poolHasLargeBlocks();
} // namespace AaRtos
