// The three EUs of the adapter.
#pragma once

namespace aamemadapter {

// The daemon's EUs wait until its configuration is complete.
void markAsMasterEe();
void startEus();
void stopEus();

// Switches tracing according to its settings, unless the start-up delay still runs.
void deriveStateAgain();

void AaMemAdapter_RtTrace_PrintTimestampOfLastValidationCycle();

} // namespace aamemadapter
