// Listens to the events of pooled memory, and keeps the list of pools that it learns from them.
#pragma once
#include "Sinks.h"
#include <vector>

namespace aamemadapter {

void AaMemAdapter_TracePool_aamem_EE_Init();
void AaMemAdapter_TracePool_aamem_EE_Uninit();
bool AaMemAdapter_TracePool_aamem_IsListenerEnabled();
// Switches block events on or off. While they are off, pooled memory doesn't call the listener for blocks.
void listenToBlocks(bool isWanted);

std::vector<i32> attachedPools(); // in ascending order

} // namespace aamemadapter
