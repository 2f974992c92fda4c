// What all parts of the shell share.
#pragma once
#include "AaFeaturePrint.h"
#include "AaShellSteps.h"

constexpr AaFeaturePrint print{aaRadKey("AaShell")};

constexpr u32 maxShellArguments = 49;
constexpr u64 shellLineSize = 255; // of a command with its end
constexpr i32 shellQuit = -2; // a command's result that ends its connection

inline bool aaShellIsStarted()
{
    return __atomic_load_n(&aaShellEeInitialized, __ATOMIC_ACQUIRE) != 0;
}

void AaShellAddAaShellCommands();
// After each line of a server's thread, which reads no messages itself: away with what came to addresses that the
// line had for a while. A dead application often had them before, and others still sent to it.
void aaShellDropUnread();
bool aaShellContains(const char* text, const char* pattern, bool caseInsensitive); // without a pattern: true
