// The node-wide mark that the daemon is shutting down, in shared memory.
#pragma once

void shutdownFlagCreate(); // in the daemon
void shutdownFlagMap();    // in every process, unless it is mapped already
void shutdownFlagRemove();
