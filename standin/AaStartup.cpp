// What others ask of the start-up service until it is there.
#include "AaStartup.h"

#define WEAK __attribute__((weak))

namespace {
u32 mode = EAaStartupMode_NotSet;
}

WEAK u32 AaStartupSetStartupMode(u32 value)
{
    if (value == EAaStartupMode_NotSet || mode != EAaStartupMode_NotSet)
        return 0;
    mode = value;
    return 1;
}
WEAK i32 AaStartupGetStartupMode(void) { return i32(mode); }
WEAK u32 AaStartupIsCeStartupMode(void) { return mode == EAaStartupMode_Ce; }
WEAK u32 AaStartupRatModeEnabled(void) { return 1; }
WEAK void AaStartupPrintStartupTime(u64, u32) {}
WEAK u32 AaStartupSetCpuAffinityMaskFromTag(const char*) { return 0; }
WEAK u32 AaStartupAtEeShutdown(TAaStartupAtEeShutdownFunction) { return 0; }
WEAK i32 AaStartupGetEeShutdownSignalTriggered(void) { return 0; }
WEAK u32 AaStartupFromFile(const char*) { return 1; }
