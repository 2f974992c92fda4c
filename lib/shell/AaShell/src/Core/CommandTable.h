// The commands of this process. The lock prefers readers, because a command runs with the lock held and may
// run other commands itself. If a command still runs when the shell stops, the table is kept.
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
// Returns 0: set, 1: no table, 3: no such command, 4: it already has an id. 0xFFFFFFFF removes the id.
i32 AaShellCommandFeatureIdSet(const char* name, u32 featureId);
// Returns the feature id of the line's first word, or -1 when that is not a logged command.
i32 AaShellCommandFeatureIdParse(const char* line);
