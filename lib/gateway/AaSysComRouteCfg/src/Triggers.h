// Definitions that wait until a tag has a value.
//
// Observers run under the tag lock, which the EUs that register a definition may need. So the observer only
// notes the tag, and an EU does the work. One mutex guards what waits and what was noted.
#pragma once
#include "AaBase.h"
#include <functional>
#include <string>

namespace AaRouteCfg {

enum class Kind { Link, Hop, Bind, Route, LMRerouting, UdsRoute }; // in the order of their registration

u32 triggerIdOf(const std::string& tag); // never 0
void holdBack(u32 triggerId, Kind kind, std::function<void()> registration);
// Registers what waits for tags that have a value, and leaves an EU behind for the others.
void watchTriggers();

} // namespace AaRouteCfg
