/* The debug shell of a process: services add commands and print their output. */
#ifndef AA_SHELL_H
#define AA_SHELL_H

#include "AaBase.h"

/* A command. argv[0] is its name, argv[argc] NULL, argc at most 49. Commands of several connections run at
   once: parse options with AaOptions, not with getopt. Lines end with "\r\n". */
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

AA_API i32 AaShellEnableCommandLogging(const char* name, u32 featureId, u32 logBufferSize);
AA_API i32 AaShellDisableCommandLogging(const char* name);
AA_API i32 AaShellGetFeatureIdForCommand(const char* name);

/* Start and stop, called by the start-up service only. */
AA_API void AaShellCeStartup(void);
AA_API void AaShellEeStartup(void);
AA_API void AaShellApplicationStartup(u16 streamPort, u16 datagramPort);
AA_API void AaShellEeShutdown(void);

#endif
