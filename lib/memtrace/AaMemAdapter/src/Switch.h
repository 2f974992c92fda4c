// Tracing follows its R&D parameter or, while that does not decide, its tag; the mode is chosen likewise each
// time tracing is switched on. All of it runs under the tag lock.
#pragma once
#include "Settings.h"
#include <optional>

namespace aamemadapter {

void deriveEffectiveState(std::optional<u32> tagValue = {});
void registerModeListener();
void registerStateListener();
void switchOff();

Mode effectiveMode(); // in which tracing runs, or ran last

} // namespace aamemadapter
