// The steps of the shell, from a command line to its output. Callers go through the exported variable that
// each step has beside it, named like the function with a lower-case initial: whoever puts a function of his
// own there replaces the step.
#pragma once
#include "AaFeaturePrint.h"
#include "AaShell.h"
#include <cstdarg>

#define AA_SHELL_STEP(Result, Name, ...)                                                                     \
    Result AaShell##Name(__VA_ARGS__);                                                                       \
    AA_CLASS inline Result (*aaShell##Name)(__VA_ARGS__) = AaShell##Name;

constexpr AaFeaturePrint print{aaRadKey("AaShell")};

constexpr u32 maxShellArguments = 49;
constexpr i32 shellQuit = -2; // a command's result that ends its connection

inline bool aaShellIsStarted()
{
    return __atomic_load_n(&aaShellEeInitialized, __ATOMIC_ACQUIRE) != 0;
}

// Where a command's output goes. A concrete output adds its own members.
struct SAaShellOutput {
    void (*vprint)(SAaShellOutput* output, const char* format, va_list arguments);
    void (*dprint)(SAaShellOutput* output, const char* data, u32 length);
};

// The calling thread's output, NULL when it has none.
AA_SHELL_STEP(SAaShellOutput*, OutputGet)
AA_SHELL_STEP(void, OutputSet, SAaShellOutput* output)
AA_SHELL_STEP(void, OutputClear)
// vprint of outputs that only write bytes.
AA_SHELL_STEP(void, OutputVPrint, SAaShellOutput* output, const char* format, va_list arguments)

// Cuts the line into at most maxShellArguments words; argv has room for one more pointer.
void AaShellGetCommandArgs(char* line, char** argv, u32* argc);
// Runs the command named by argv[0] here: its result, -1 when there is none, -3 without a table.
i32 AaShellCommandDetectAndExecute(i32 argc, char** argv);
AA_SHELL_STEP(i32, CommandExecute, char* line)

// A router takes over the lines that hold its punctuation character: it gets the text before and behind the
// last one.
using TAaShellRouter = i32 (*)(char* command, char* target);
AA_SHELL_STEP(i32, RouterSet, char token, TAaShellRouter router)
AA_SHELL_STEP(i32, RouterClear, char token)
AA_SHELL_STEP(i32, RouterRouteCmd, char* line)
// The same with an execution log around it, for lines that come from an operator.
i32 AaShellCommandRoute(char* line);

// The list that "help" prints, here or by a command line for another process.
AA_SHELL_STEP(void, HelpExec, u32 shortForm, const char* pattern, u32 caseInsensitive)
// The end of the text written; NULL without a buffer.
AA_SHELL_STEP(char*, HelpPrepare, char* buffer, u64 size, u32 shortForm, const char* pattern,
              u32 caseInsensitive)
void AaShellAddAaShellCommands();

// Cuts white space at both ends, in place.
AA_SHELL_STEP(char*, UtilsTrimWhitespaces, char* text)
// Appends the text when it fits and gives the new end.
AA_SHELL_STEP(char*, UtilsCopyStringAtPosition, char* position, u64* remaining, const char* text)
bool aaShellContains(const char* text, const char* pattern, bool caseInsensitive); // without a pattern: true
