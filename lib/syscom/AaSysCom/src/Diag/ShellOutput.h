#pragma once
#include "AaShellLines.h"

// The option "-t" sets this for later commands of the process.
inline constinit std::atomic<bool> shellPrintsToLog{false};

i32 AaSysComPerfShellCommand(i32 argc, char** argv);
