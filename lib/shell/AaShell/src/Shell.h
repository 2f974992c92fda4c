// Shared by all parts of the shell.
#pragma once
#include "AaFeaturePrint.h"
#include "AaShellSteps.h"

constexpr AaFeaturePrint print{aaRadKey("AaShell")};

constexpr u32 maxShellArguments = 49;
constexpr u64 shellLineSize = 255; // the longest command line, with its terminator
constexpr i32 shellQuit = -2;      // the result of a command that ends its connection

inline bool aaShellIsStarted()
{
    return __atomic_load_n(&aaShellEeInitialized, __ATOMIC_ACQUIRE) != 0;
}

void AaShellAddAaShellCommands();
// Deletes the calling thread's unread messages, unless it still has an address. Called after each line: a
// command may have got an address to which others still send messages for an ended application.
void aaShellDropUnread();
bool aaShellContains(const char* text, const char* pattern, bool caseInsensitive); // true without a pattern
