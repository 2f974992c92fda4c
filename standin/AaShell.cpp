// The debug shell until its service is there: commands are not kept, output goes nowhere.
#include "AaShell.h"

#define WEAK __attribute__((weak))

WEAK i32 AaShellAddCommand(const char*, const char*, TAaShellCommandCallback) { return 0; }
WEAK i32 AaShellDeleteCommand(const char*) { return 0; }
WEAK void AaShellPrint(const char*, ...) {}
WEAK void AaShellPrintData(const char*, u32) {}
WEAK i32 AaShellEnableCommandLogging(const char*, u32, u32) { return 0; }
WEAK i32 AaShellDisableCommandLogging(const char*) { return 0; }
WEAK i32 AaShellGetFeatureIdForCommand(const char*) { return -1; }
WEAK void AaShellCeStartup(void) {}
WEAK void AaShellEeStartup(void) {}
WEAK void AaShellApplicationStartup(u16, u16) {}
WEAK void AaShellEeShutdown(void) {}
