// Where SysCom's shell commands print: the shell, or the system log under a feature id.
#pragma once
#include "AaBase.h"

class ShellOutput {
public:
    ShellOutput(bool toLog, u32 feature) : toLog_(toLog), feature_(feature) {}
    // One line, cut to 255 characters.
    void operator()(const char* format, ...) const AA_PRINTF(2, 3);
    bool toLog() const { return toLog_; }

private:
    bool toLog_;
    u32 feature_;
};

inline ShellOutput shellOnly()
{
    return {false, 0};
}

// What "-t" chose for later commands of this process.
bool shellPrintsToLog();
void shellPrintsToLogToggle();

i32 AaSysComPerfShellCommand(i32 argc, char** argv);
