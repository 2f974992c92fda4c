// The three EUs of the adapter.
#pragma once

namespace aamemadapter {

// The daemon's EUs do nothing before its configuration is complete.
void markAsMasterEe();
void startEus();
void stopEus();

void printTimestampOfLastValidationCycle();

} // namespace aamemadapter
