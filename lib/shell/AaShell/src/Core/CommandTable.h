// The commands of this process. The lock prefers readers, because a command runs with it held and may run
// further commands itself. The table outlives the shell's stop while a command still runs.
#pragma once
#include "Shell.h"

void AaShellCommandInit();
void AaShellCommandsDeinit();

// Holds the table for reading.
class ShellTableReader {
public:
    ShellTableReader();
    ~ShellTableReader();
    ShellTableReader(const ShellTableReader&) = delete;
    ShellTableReader& operator=(const ShellTableReader&) = delete;
};

i32 AaShellCommandFeatureIdGet(const char* name);
// 0 set, 1 no table, 3 no such command, 4 it has one already. 0xFFFFFFFF takes the command's id away.
i32 AaShellCommandFeatureIdSet(const char* name, u32 featureId);
// Of the line's first word, -1 when that is no logged command.
i32 AaShellCommandFeatureIdParse(const char* line);
