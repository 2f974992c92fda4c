#pragma once
#include "AaShellLines.h"

// What "-t" chose for later commands of this process.
inline constinit std::atomic<bool> shellPrintsToLog{false};

i32 AaSysComPerfShellCommand(i32 argc, char** argv);
