// Tracing follows its R&D parameter, or its tag if the parameter doesn't decide. The mode is selected in the
// same way each time tracing is switched on. All this happens with the tag lock held.
#pragma once
#include "Settings.h"
#include <optional>

namespace aamemadapter {

void AaMemAdapter_AllocTracing_DeriveEffectiveState(std::optional<u32> tagValue = {});
void AaMemAdapter_AllocTracing_RegisterModeListener();
void AaMemAdapter_AllocTracing_RegisterTagListeners();
void switchOff();

Mode effectiveMode(); // the mode in which tracing runs or last ran

} // namespace aamemadapter
