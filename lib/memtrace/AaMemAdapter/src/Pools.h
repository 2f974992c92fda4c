// The adapter as the listener of pooled memory, and the pools that it knows through that.
#pragma once
#include "Sinks.h"
#include <vector>

namespace aamemadapter {

void startPoolWatch();
void stopPoolWatch();
bool isListenerEnabled();
// Whether blocks are of interest. While they are not, pooled memory does not call the listener for them.
void listenToBlocks(bool isWanted);

std::vector<i32> attachedPools(); // ascending

} // namespace aamemadapter
