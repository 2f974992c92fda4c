// What supervision and command execution note about the node, in shared memory. A change takes the node lock;
// single words are read without it.
#pragma once
#include "AaProSupervision.h"
#include <string>

void aaNodeStatusCreate(); // in the daemon
void aaNodeStatusMap();    // in every process
void aaNodeStatusRemove();

void aaNodeStatusAdd(i32 events); // 0 events: the node is well

// Notes a critical process that ended. Empty for the first one since the node is well, else the first one's
// name.
std::string aaNodeStatusCriticalExit(const char* name);

// The watchdog feeder's switch.
bool aaNodeStatusWatchdogOn();
void aaNodeStatusWatchdogSet(bool on);
