/*
 * Keeps a process-wide flag that selects SysLog or console for shell printouts, and flips it on
 * request, announcing the new target.
 */
#include "ShellOutput.h"

static std::atomic<bool> printMode{false};

bool shellPrintsToLog()
{
    return printMode;
}

void shellPrintsToLogToggle()
{
    constexpr AaFeaturePrint shell{aaRadKey("AaShell")};
    printMode = !printMode;
    if (!printMode) {
        shellOnly()("Printouts will be redirected to console.");
        return;
    }
    shellOnly()("Printouts will be redirected to SysLog.");
    shell.inf("Printouts will be redirected to SysLog.");
}
