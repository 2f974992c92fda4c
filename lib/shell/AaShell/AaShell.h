/* The debug shell of a process: services add commands and print their output. */
#ifndef AA_SHELL_H
#define AA_SHELL_H

#include "AaBase.h"

/* A command. argv[0] is its name, argv[argc] NULL, argc at most 49. Commands of several connections run at
   once, and getopt is not fit for that. Lines end with "\r\n". While it runs, the table of commands is
   locked for reading: it must neither add nor delete commands. */
typedef i32 (*TAaShellCommandCallback)(i32 argc, char** argv);

typedef struct SAaShellCommand {
    char* name;
    char* description;
    i32 featureId; /* of the command's execution log, -1 when it is not logged */
    TAaShellCommandCallback callback;
} SAaShellCommand;

/* 0 added; -1 invalid argument or known name; -2 table full; -3 shell not started or out of memory. */
AA_API i32 AaShellAddCommand(const char* name, const char* description, TAaShellCommandCallback callback);
/* 0 removed; -1 invalid name; -2 no such command; -3 shell not started. */
AA_API i32 AaShellDeleteCommand(const char* name);

/* To whoever sent the command that this thread runs; nothing when the thread runs none. */
AA_API void AaShellPrint(const char* format, ...) AA_PRINTF(1, 2);
AA_API void AaShellPrintData(const char* data, u32 length);

/* Records every execution of a command, with all that it prints, in a ring buffer of the feature; the buffer
   is part of the node's snapshots. 0 on; 1 shell not started; 2 invalid argument or no buffer; 3 no such
   command; 4 it has a feature id already. */
AA_API i32 AaShellEnableCommandLogging(const char* name, u32 featureId, u32 logBufferSize);
/* 0 off; 1 shell not started; 2 no name; 3 the command is not logged. */
AA_API i32 AaShellDisableCommandLogging(const char* name);
/* -1 when the command is not logged or not known. */
AA_API i32 AaShellGetFeatureIdForCommand(const char* name);

/* Start and stop, called by the start-up service only. A port of 0 is not served; the result is the number of
   failed starts. */
AA_API void AaShellCeStartup(void);
AA_API void AaShellCeShutdown(void);
AA_API void AaShellEeStartup(void);
AA_API u32 AaShellApplicationStartup(u16 streamPort, u16 datagramPort);
AA_API void AaShellEeShutdown(void);

/* 1 while the shell of this process is started, and its servers' EUs, 0xFFFFFFFF when not running. */
AA_API u32 aaShellEeInitialized;
AA_API u32 aaShellSrvEuId;
AA_API u32 aaShellRouterStreamSrvEuId;
AA_API u32 aaShellRouterDgramSrvEuId;

#endif
