/* The steps of the debug shell, from a command line to its output. With them a program can run command lines
   itself, redirect their output, add a way to route them, or serve them on its own socket. */
#ifndef AA_SHELL_STEPS_H
#define AA_SHELL_STEPS_H

#include "AaShell.h"
#include <stdarg.h>
#include <sys/socket.h>

/* Declares the function AaShellName and the variable aaShellName through which the shell calls it. To replace
   the step, assign another function to the variable. */
#define AA_SHELL_STEP(Result, Name, ...)                                                                     \
    AA_API Result AaShell##Name(__VA_ARGS__);                                                                \
    AA_API Result (*aaShell##Name)(__VA_ARGS__);

/* The destination of a command's output. A concrete output adds its own members after these. */
typedef struct SAaShellOutput SAaShellOutput;
struct SAaShellOutput {
    void (*vprint)(SAaShellOutput* output, const char* format, va_list arguments);
    void (*dprint)(SAaShellOutput* output, const char* data, u32 length);
};

/* The calling thread's output; NULL when it has none. */
AA_SHELL_STEP(SAaShellOutput*, OutputGet, void)
AA_SHELL_STEP(void, OutputSet, SAaShellOutput* output)
AA_SHELL_STEP(void, OutputClear, void)
/* A vprint for outputs that only write bytes. */
AA_SHELL_STEP(void, OutputVPrint, SAaShellOutput* output, const char* format, va_list arguments)

/* Sends the calling thread's output to a descriptor. 1: set, 0: failed. OutputFileClear closes fd. */
typedef struct SAaShellOutputFile {
    SAaShellOutput output;
    i32 fd;
} SAaShellOutputFile;
AA_SHELL_STEP(u32, OutputFileSet, SAaShellOutputFile* output, i32 fd)
AA_SHELL_STEP(void, OutputFileClear, void)

/* Sends each print as one datagram. Fill the object with zeros first. Socket and address stay the
   caller's. */
typedef struct SAaShellOutputUdp {
    SAaShellOutput output;
    i32 socket;
    const struct sockaddr* peer;
    u32 peerLength;
} SAaShellOutputUdp;
AA_SHELL_STEP(u32, OutputUdpSet, SAaShellOutputUdp* output, i32 socket, const struct sockaddr* peer,
              u32 peerLength)
AA_SHELL_STEP(void, OutputUdpClear, void)

/* Splits the line into at most 49 words. argv must have room for 50 pointers. */
AA_API void AaShellGetCommandArgs(char* line, char** argv, u32* argc);
/* Runs the command argv[0] here. Returns its result; -1: no such command; -3: no command table. */
AA_API i32 AaShellCommandDetectAndExecute(i32 argc, char** argv);
AA_SHELL_STEP(i32, CommandExecute, char* line)
/* Calls the function for every command, oldest first. Call it only from a command. */
AA_SHELL_STEP(void, CommandForEachUnsafe, void (*function)(const SAaShellCommand* row, void* argument),
              void* argument)

/* A router handles the lines that contain its punctuation character. It gets the text before and after the
   last one. Besides the routers of '@' and '#', there can be one more. Returns 0: done, -1: invalid argument,
   -2: no room, -3: not set. */
typedef i32 (*TAaShellRouter)(char* command, char* target);
AA_SHELL_STEP(i32, RouterSet, char token, TAaShellRouter router)
AA_SHELL_STEP(i32, RouterClear, char token)
AA_SHELL_STEP(i32, RouterRouteCmd, char* line)
/* Like RouterRouteCmd, but also writes the command's execution log. For lines that come from an operator. */
AA_API i32 AaShellCommandRoute(char* line);

/* HelpExec prints the list of the command "help". HelpPrepare writes the command line that prints this list
   in another process; it returns the end of that line, or NULL without a buffer. */
AA_SHELL_STEP(void, HelpExec, u32 shortForm, const char* pattern, u32 caseInsensitive)
AA_SHELL_STEP(char*, HelpPrepare, char* buffer, u64 size, u32 shortForm, const char* pattern,
              u32 caseInsensitive)

/* Removes white space at both ends, in place. */
AA_SHELL_STEP(char*, UtilsTrimWhitespaces, char* text)
/* Appends the text if it fits. Returns the new end. */
AA_SHELL_STEP(char*, UtilsCopyStringAtPosition, char* position, u64* remaining, const char* text)

/* The EUs that receive command lines: from other processes of the node, and from operators by TCP and UDP
   (port points to a u16). Each returns 0 when the shell stops, and a negative value when it can't serve. */
AA_API u32 AaShellSrv(void* unused);
AA_API u32 AaShellRouterStreamSrv(void* port);
AA_API u32 AaShellRouterDgramSrv(void* port);
/* Returns a bound socket, or -1. Address NULL means all addresses. */
AA_SHELL_STEP(i32, InitInetSocket, i32 family, i32 type, i32 protocol, const char* address, const char* port)
/* Returns 0 when fd can be read, -6 when the shell stops, -7 after a failure. */
AA_SHELL_STEP(i32, InitWaitFdOrShutdown, i32 fd)
/* Reads one line with its terminator (NUL, LF or CR). Returns its length; 0 when the peer has closed; -1
   after an error or when the line doesn't fit; or the result of InitWaitFdOrShutdown. */
AA_SHELL_STEP(i32, GetCmd, i32 socket, char* buffer, u64 size)
/* Reads one line from the connection, runs it in this process, and closes the connection. */
AA_SHELL_STEP(void, HandleCmd, i32 socket)

/* The other processes of the node: "command@process" and the list that "proc" prints. */
AA_SHELL_STEP(void, ProcessInitCe, void)
AA_SHELL_STEP(void, ProcessInitEe, void)
AA_SHELL_STEP(void, ProcessUninitEe, void)
AA_SHELL_STEP(i32, ProcessRouteCmd, char* command, char* target)
AA_SHELL_STEP(i32, ProcessRouteToEuIdUnsafe, const char* line, u32 euId)
AA_SHELL_STEP(void, ProcExec, u32 verbose, const char* processPattern, u32 caseInsensitive, u32 withCommands,
              u32 shortForm, const char* commandPattern)

/* Other nodes: "command#node", 0xFFFF for all. Returns -1: invalid node or line, -4: bad answer, -5: no
   answer. */
AA_SHELL_STEP(void, ServerSicInitCe, void)
AA_SHELL_STEP(void, ServerSicInitEe, void)
AA_SHELL_STEP(void, ServerSicUninitEe, void)
AA_SHELL_STEP(i32, ServerSicRouteCmd, char* command, char* target)
AA_SHELL_STEP(i32, ServerSicRouteToTarget, const char* command, u16 node)

#endif
