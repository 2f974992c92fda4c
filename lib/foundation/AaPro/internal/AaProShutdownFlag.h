// The node-wide flag that says that the daemon is shutting down, in shared memory.
#pragma once

void shutdownFlagCreate(); // called by the daemon
void shutdownFlagMap();    // called by every process; does nothing if already mapped
void shutdownFlagRemove();
