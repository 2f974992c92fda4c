/* The steps of the debug shell from a command line to its output, for whoever runs lines himself, gives them
   an output of his own, adds a way to route them or serves them on a socket of his own. */
#ifndef AA_SHELL_STEPS_H
#define AA_SHELL_STEPS_H

#include "AaShell.h"
#include <stdarg.h>
#include <sys/socket.h>

/* A function AaShellName, and the variable aaShellName through which the shell calls it: whoever puts a
   function of his own there replaces the step. */
#define AA_SHELL_STEP(Result, Name, ...)                                                                     \
    AA_API Result AaShell##Name(__VA_ARGS__);                                                                \
    AA_API Result (*aaShell##Name)(__VA_ARGS__);

/* Where a command's output goes. A concrete output adds its own members behind these. */
typedef struct SAaShellOutput SAaShellOutput;
struct SAaShellOutput {
    void (*vprint)(SAaShellOutput* output, const char* format, va_list arguments);
    void (*dprint)(SAaShellOutput* output, const char* data, u32 length);
};

/* The calling thread's output, NULL when it has none. */
AA_SHELL_STEP(SAaShellOutput*, OutputGet, void)
AA_SHELL_STEP(void, OutputSet, SAaShellOutput* output)
AA_SHELL_STEP(void, OutputClear, void)
/* vprint of outputs that only write bytes. */
AA_SHELL_STEP(void, OutputVPrint, SAaShellOutput* output, const char* format, va_list arguments)

/* A descriptor as the calling thread's output: 1 set, 0 failed. Clearing closes it. */
typedef struct SAaShellOutputFile {
    SAaShellOutput output;
    i32 fd;
} SAaShellOutputFile;
AA_SHELL_STEP(u32, OutputFileSet, SAaShellOutputFile* output, i32 fd)
AA_SHELL_STEP(void, OutputFileClear, void)

/* One datagram for each print. The object starts as zeros; socket and address stay the caller's. */
typedef struct SAaShellOutputUdp {
    SAaShellOutput output;
    i32 socket;
    const struct sockaddr* peer;
    u32 peerLength;
} SAaShellOutputUdp;
AA_SHELL_STEP(u32, OutputUdpSet, SAaShellOutputUdp* output, i32 socket, const struct sockaddr* peer,
              u32 peerLength)
AA_SHELL_STEP(void, OutputUdpClear, void)

/* Cuts the line into at most 49 words; argv has room for 50 pointers. */
AA_API void AaShellGetCommandArgs(char* line, char** argv, u32* argc);
/* Runs the command named by argv[0] here: its result, -1 when there is none, -3 without a table. */
AA_API i32 AaShellCommandDetectAndExecute(i32 argc, char** argv);
AA_SHELL_STEP(i32, CommandExecute, char* line)
/* Calls the function for every command in the order of their adding. Only from inside a command. */
AA_SHELL_STEP(void, CommandForEachUnsafe, void (*function)(const SAaShellCommand* row, void* argument),
              void* argument)

/* A router takes over the lines that hold its punctuation character: it gets the text before and behind the
   last one. There is room for one beside '@' and '#'. 0 done, -1 invalid argument, -2 no room, -3 not set. */
typedef i32 (*TAaShellRouter)(char* command, char* target);
AA_SHELL_STEP(i32, RouterSet, char token, TAaShellRouter router)
AA_SHELL_STEP(i32, RouterClear, char token)
AA_SHELL_STEP(i32, RouterRouteCmd, char* line)
/* The same with an execution log around it, for lines that come from an operator. */
AA_API i32 AaShellCommandRoute(char* line);

/* The list that "help" prints, and the command line that prints it elsewhere (its end; NULL without a
 * buffer). */
AA_SHELL_STEP(void, HelpExec, u32 shortForm, const char* pattern, u32 caseInsensitive)
AA_SHELL_STEP(char*, HelpPrepare, char* buffer, u64 size, u32 shortForm, const char* pattern,
              u32 caseInsensitive)

/* Cuts white space at both ends, in place. */
AA_SHELL_STEP(char*, UtilsTrimWhitespaces, char* text)
/* Appends the text when it fits and gives the new end. */
AA_SHELL_STEP(char*, UtilsCopyStringAtPosition, char* position, u64* remaining, const char* text)

/* The EUs through which lines enter: from the node's other processes, and from operators by TCP and UDP (port
   points to a u16). Each gives 0 when the shell has stopped, and a negative result when it can't serve. */
AA_API u32 AaShellSrv(void* unused);
AA_API u32 AaShellRouterStreamSrv(void* port);
AA_API u32 AaShellRouterDgramSrv(void* port);
/* A bound socket, or -1. Address NULL stands for all. */
AA_SHELL_STEP(i32, InitInetSocket, i32 family, i32 type, i32 protocol, const char* address, const char* port)
/* 0 when fd can be read, -6 when the shell stops, -7 after a failure. */
AA_SHELL_STEP(i32, InitWaitFdOrShutdown, i32 fd)
/* Reads one line with its terminator (NUL, LF or CR): its length, 0 when the peer has closed, -1 for an error
   or a line that doesn't fit, or what the wait gave. */
AA_SHELL_STEP(i32, GetCmd, i32 socket, char* buffer, u64 size)
/* Runs the one line of a connection here, and closes it. */
AA_SHELL_STEP(void, HandleCmd, i32 socket)

/* The other processes of the node: "command@process" and the list that "proc" prints. */
AA_SHELL_STEP(void, ProcessInitCe, void)
AA_SHELL_STEP(void, ProcessInitEe, void)
AA_SHELL_STEP(void, ProcessUninitEe, void)
AA_SHELL_STEP(i32, ProcessRouteCmd, char* command, char* target)
AA_SHELL_STEP(i32, ProcessRouteToEuIdUnsafe, const char* line, u32 euId)
AA_SHELL_STEP(void, ProcExec, u32 verbose, const char* processPattern, u32 caseInsensitive, u32 withCommands,
              u32 shortForm, const char* commandPattern)

/* Other nodes: "command#node", 0xFFFF for all. -1 invalid node or line, -4 bad answer, -5 no answer. */
AA_SHELL_STEP(void, ServerSicInitCe, void)
AA_SHELL_STEP(void, ServerSicInitEe, void)
AA_SHELL_STEP(void, ServerSicUninitEe, void)
AA_SHELL_STEP(i32, ServerSicRouteCmd, char* command, char* target)
AA_SHELL_STEP(i32, ServerSicRouteToTarget, const char* command, u16 node)

#endif
