/* The debug shell of a process: services add commands and print their output. */
#ifndef AA_SHELL_H
#define AA_SHELL_H

#include "AaBase.h"

/* A command's function. argv[0] is the command's name; argv[argc] is NULL; argc is at most 49. Commands of
   several connections run at the same time, so don't use getopt, which isn't thread-safe. End lines with
   "\r\n". A command must not add or delete commands, because the command table is locked while it runs. */
typedef i32 (*TAaShellCommandCallback)(i32 argc, char** argv);

typedef struct SAaShellCommand {
    char* name;
    char* description;
    i32 featureId; /* the feature id of the command's execution log; -1: not logged */
    TAaShellCommandCallback callback;
} SAaShellCommand;

/* Returns 0: added; -1: invalid argument or known name; -2: the table is full; -3: no shell or no memory. */
AA_API i32 AaShellAddCommand(const char* name, const char* description, TAaShellCommandCallback callback);
/* Returns 0: removed; -1: invalid name; -2: no such command; -3: the shell is not started. */
AA_API i32 AaShellDeleteCommand(const char* name);

/* Prints to the sender of the command that the calling thread runs; does nothing in other threads. */
AA_API void AaShellPrint(const char* format, ...) AA_PRINTF(1, 2);
AA_API void AaShellPrintData(const char* data, u32 length);

/* Records each execution of a command and its output in a ring buffer of the feature, which is part of the
   node's snapshots. Returns 0: on; 1: the shell is not started; 2: invalid argument or no buffer; 3: no such
   command; 4: the command already has a feature id. */
AA_API i32 AaShellEnableCommandLogging(const char* name, u32 featureId, u32 logBufferSize);
/* Returns 0: off; 1: the shell is not started; 2: no name; 3: the command is not logged. */
AA_API i32 AaShellDisableCommandLogging(const char* name);
/* Returns -1 when the command is unknown or not logged. */
AA_API i32 AaShellGetFeatureIdForCommand(const char* name);

/* Start and stop; only the start-up service calls these. A port of 0 is not served. AaShellApplicationStartup
   returns the number of servers that failed to start. */
AA_API void AaShellCeStartup(void);
AA_API void AaShellCeShutdown(void);
AA_API void AaShellEeStartup(void);
AA_API u32 AaShellApplicationStartup(u16 streamPort, u16 datagramPort);
AA_API void AaShellEeShutdown(void);

/* aaShellEeInitialized is 1 while this process's shell runs. The others are its servers' EUs, or
   0xFFFFFFFF. */
AA_API u32 aaShellEeInitialized;
AA_API u32 aaShellSrvEuId;
AA_API u32 aaShellRouterStreamSrvEuId;
AA_API u32 aaShellRouterDgramSrvEuId;

#endif
