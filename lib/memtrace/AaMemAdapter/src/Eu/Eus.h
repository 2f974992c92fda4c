// The three EUs of the adapter.
#pragma once

namespace aamemadapter {

// The daemon's EUs do nothing before its configuration is complete.
void markAsMasterEe();
void startEus();
void stopEus();

// Lets tracing agree with its settings, unless the start-up delay still runs.
void deriveStateAgain();

void printTimestampOfLastValidationCycle();

} // namespace aamemadapter
