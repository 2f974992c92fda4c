// The processes of the node that have a shell, and the way to each.
#pragma once
#include "Servers/Connection.h"
#include "Shell.h"
#include <functional>
#include <vector>

struct SAaShellProcess {
    u32 euId; // of its AaShellSrv, which its socket is named after; 0: a free row
    u32 eeId;
    char eeName[16];
};
static_assert(sizeof(SAaShellProcess) == 24, "shared by all processes of the node");

// The calling EU serves this process's socket from now on.
void aaShellProcessEnter(u32 euId);
void aaShellProcessLeave();
// All that live, the first come first.
std::vector<SAaShellProcess> aaShellProcesses();

// 0, -1 for an invalid argument, -4 when the name doesn't fit.
i32 AaShellProcessGetUdsName(u32 euId, char* buffer, u64 size);

// Runs the line in another process and hands on its output piece by piece. 0 once the command has finished.
i32 aaShellProcessAsk(const char* line, u32 euId, ShellDeadline deadline,
                      const std::function<void(const char* data, u32 length)>& take);

i32 AaShellProc(i32 argc, char** argv);
