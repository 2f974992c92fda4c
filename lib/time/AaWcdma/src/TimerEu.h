// The EU that runs the frame timers.
#pragma once
#include "Timers.h"

namespace wcdma {

Table& table();
TAaSysComSicad euAddress(); // 0 while it doesn't run
// Both return after the EU has started or ended.
bool startEu();
bool stopEu();

} // namespace wcdma
