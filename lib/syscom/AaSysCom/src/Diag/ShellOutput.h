// Where SysCom's shell commands print.
#pragma once
#include "AaShellLines.h"
#include "Print.h"

inline AaShellLines shellOnly()
{
    return AaShellLines(print);
}

// What "-t" chose for later commands of this process.
bool shellPrintsToLog();
void shellPrintsToLogToggle();

i32 AaSysComPerfShellCommand(i32 argc, char** argv);
