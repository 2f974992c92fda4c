// The node's status in shared memory. A change takes the node lock; single words are read without it.
#pragma once
#include "AaProSupervision.h"
#include <string>

void aaNodeStatusCreate(); // in the daemon
void aaNodeStatusMap();    // in every process
void aaNodeStatusRemove();

void aaNodeStatusAdd(i32 events); // the node is healthy while the sum is 0

// Records that a critical process has ended. Returns an empty string for the first one, otherwise the name of
// the first one.
std::string aaNodeStatusCriticalExit(const char* name);

// Whether this node pings the board's watchdog.
bool aaNodeStatusWatchdogOn();
void aaNodeStatusWatchdogSet(bool on);
