// The EU that turns the wheel.
#pragma once
#include "Timers.h"

namespace wcdma {

Table& table();
TAaSysComSicad euAddress(); // 0 while it does not run
// Both wait for the outcome.
bool startEu();
bool stopEu();

} // namespace wcdma
