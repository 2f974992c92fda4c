// Definitions that wait until a tag has a value.
//
// Tag observers run with the tag lock held, which the registration of a definition may need. So the observer
// only stores the tag, and an EU registers the definitions. One mutex protects both lists.
#pragma once
#include "AaBase.h"
#include <functional>
#include <string>

namespace AaRouteCfg {

enum class Kind { Link, Hop, Bind, Route, LMRerouting, UdsRoute }; // in the order of their registration

u32 triggerIdOf(const std::string& tag); // never 0
void holdBack(u32 triggerId, Kind kind, std::function<void()> registration);
// Registers the definitions whose tags already have a value, and starts an EU for the others.
void watchTriggers();

} // namespace AaRouteCfg
