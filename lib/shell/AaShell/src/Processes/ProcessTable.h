// The processes of the node that have a shell, and how to reach them.
#pragma once
#include "Servers/Connection.h"
#include "Shell.h"
#include <functional>
#include <optional>
#include <vector>

struct SAaShellProcess {
    u32 euId; // its AaShellSrv, after which the socket is named; 0: a free row
    u32 eeId;
    char eeName[16];
};
static_assert(sizeof(SAaShellProcess) == 24, "shared by all processes of the node");

// Registers the calling EU as the one that serves this process's socket.
void AaShellProcessDataStore(u32 euId);
void AaShellProcessDataClear();
// Returns all living processes, oldest first.
std::vector<SAaShellProcess> aaShellProcesses();

// Returns 0, -1 for an invalid argument, -4 when the name doesn't fit.
i32 AaShellProcessGetUdsName(u32 euId, char* buffer, u64 size);

// Runs the line in another process and passes its output on piece by piece. Returns 0 at the command's end.
i32 aaShellProcessAsk(const char* line, u32 euId, ShellDeadline deadline,
                      const std::function<void(const char* data, u32 length)>& take);

i32 AaShellProc(i32 argc, char** argv);

// The options of "proc", "node" and "nodes".
struct ShellListOptions {
    bool withProcesses = false, verbose = false, withCommands = false, shortForm = false,
         caseInsensitive = false;
    const char *processPattern = nullptr, *commandPattern = nullptr;
};
// Returns nothing if the command's help has to be printed.
std::optional<ShellListOptions> aaShellParseListOptions(i32 argc, char** argv, bool isProcessPatternNeeded);
