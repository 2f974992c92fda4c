/*
 * Turns the raw wait status of a finished command into a small result value with a text, and
 * prints the outcome. decodeExit sorts the status: -1 is answered at once, a normal exit goes to
 * decodeCode, which judges by exit code, and death by a signal goes to decodeSignal, which judges
 * by signal number. Both helpers choose their own severity and share
 * AaProPrintSignalNameWithSeverity, which looks the signal up in a fixed table. No state is kept
 * between calls.
 */
#include "ExitStatus.h"
#include "AaProCommand.h"
#include "AaProPrint.h"
#include <csignal>
#include <sys/wait.h>

namespace {
// Searched from the top by number. A signal without an entry, such as a real-time signal, is still
// printed, but by number alone.
constexpr struct {
    int number;
    const char* name;
    const char* description;
} signalNames[] = {
    {SIGHUP, "SIGHUP", "Hangup"},
    {SIGINT, "SIGINT", "Interrupt"},
    {SIGQUIT, "SIGQUIT", "Quit"},
    {SIGILL, "SIGILL", "Illegal instruction"},
    {SIGTRAP, "SIGTRAP", "Trace trap"},
    {SIGABRT, "SIGABRT", "Abort"},
    {SIGFPE, "SIGFPE", "Floating-point exception"},
    {SIGKILL, "SIGKILL", "Kill, unblockable"},
    {SIGBUS, "SIGBUS", "BUS error"},
    {SIGSEGV, "SIGSEGV", "Segmentation violation"},
    {SIGSYS, "SIGSYS", "Bad system call"},
    {SIGPIPE, "SIGPIPE", "Broken pipe"},
    {SIGALRM, "SIGALRM", "Alarm clock"},
    {SIGTERM, "SIGTERM", "Termination"},
    {SIGUSR1, "SIGUSR1", "User-defined signal 1"},
    {SIGUSR2, "SIGUSR2", "User-defined signal 2"},
    {SIGCHLD, "SIGCHLD", "Child status has changed"},
    {SIGPWR, "SIGPWR", "Power failure restart"},
    {SIGWINCH, "SIGWINCH", "Window size change"},
    {SIGURG, "SIGURG", "Urgent condition on socket"},
    {SIGIO, "SIGIO", "I/O now possible"},
    {SIGSTOP, "SIGSTOP", "Stop, unblockable"},
    {SIGTSTP, "SIGTSTP", "Keyboard stop"},
    {SIGCONT, "SIGCONT", "Continue"},
    {SIGTTIN, "SIGTTIN", "Background read from tty"},
    {SIGTTOU, "SIGTTOU", "Background write to tty"},
    {SIGVTALRM, "SIGVTALRM", "Virtual alarm clock"},
    {SIGPROF, "SIGPROF", "Profiling alarm clock"},
    {SIGXCPU, "SIGXCPU", "CPU limit exceeded"},
    {SIGXFSZ, "SIGXFSZ", "File size limit exceeded"},
};

SAaProEeExitValueAndStatus decodeCode(u32 flags, const char* command, const char* name, i32 status)
{
    const int code = WEXITSTATUS(status);
    // Value 2 holds for every code above 125; for 126 and 127 only the text is replaced.
    SAaProEeExitValueAndStatus result{2, "Command exited - Signal"};
    // A code up to 125 counts as a normal exit even if it is not 0: "exit 3" gives value 0, so a
    // caller that needs the 3 must take it from the wait status.
    if (code <= 125)
        result = {0, "Command exited normally"};
    else if (code == 126)
        result.text = "Command not executable";
    else if (code == 127)
        result.text = "Command not found";
    const auto severity = code <= 125 && flags == 0 ? Inf : Err;
    print(severity, "%s: %s (cmd=%s, exitStatusFromCommand=%d, WEXITSTATUS=%d).",
          "AaProCmdExitStatusHandleWIFEXITED", result.text, command, status, code);
    // A shell reports a child that died of signal n as exit code 128 + n, so 139 is printed as
    // signal 11, SIGSEGV. The result value stays 2 here, not 6.
    if (code >= 128)
        AaProPrintSignalNameWithSeverity(code - 128, Err, name);
    return result;
}

SAaProEeExitValueAndStatus decodeSignal(u32 flags, const char* command, const char* name, i32 status)
{
    const int number = WTERMSIG(status);
    const bool shutdown = AaProCeShutdownInProgressGet() != 0;
    SAaProEeExitValueAndStatus result{1, "Command killed"};
    if (number == SIGSEGV)
        result = {6, "Command crashed (SIGSEGV)"};
    else if (number == SIGTERM && shutdown)
        result = {0, "Command killed (SIGTERM) during shutdown. (SIGTERM is used by Linux init-process when "
                     "shutting down "
                     "the system to stop all running processes in that context it is NO error to see this "
                     "ERR-output)"};
    else if (number == SIGTERM)
        result.text = "Command killed (SIGTERM)";
    // With flags 0, or during a shutdown, SIGTERM and SIGKILL are printed as information. With
    // flags 1 and no shutdown, the same signals are errors. The severity does not affect the
    // result: SIGKILL during a shutdown still returns 1.
    const bool expected = (flags == 0 || shutdown) && (number == SIGTERM || number == SIGKILL);
    const auto severity = expected ? Inf : Err;
    AaProPrintSignalNameWithSeverity(number, severity, name);
    print(severity, "%s: %s (cmd=%s, exitStatusFromCommand=%d).", "AaProCmdExitStatusHandleWIFSIGNALED",
          result.text, command, status);
    return result;
}
} // namespace

void AaProPrintSignalNameWithSeverity(i32 number, u32 level, const char* name)
{
    const auto severity = EAaSysLogSeverityLevel(level);
    // Passing a null pointer for %s is undefined, so a printable text takes its place.
    if (!name)
        name = "(null)";
    for (const auto& known : signalNames)
        if (known.number == number) {
            print(severity, "Supervision: %s signalNumber=%s (%s)", name, known.name, known.description);
            return;
        }
    print(severity, "Supervision: %s signalNumber=%d (Non standard signal)", name, number);
}

SAaProEeExitValueAndStatus decodeExit(u32 flags, const char* command, const char* name, i32 status)
{
    // With the Linux macros, -1 is neither an exit nor a signal and would end as "unknown" below.
    if (status == -1) {
        // Static, because the returned result points to this text after the function has ended.
        static constexpr char text[] = "Command exited with error code -1";
        print.err("%s, %s (cmd=%s).", "AaProCmdExitStatusHandle", text, command);
        return {1, text};
    }
    if (WIFEXITED(status))
        return decodeCode(flags, command, name, status);
    if (WIFSIGNALED(status))
        return decodeSignal(flags, command, name, status);
    // Reached by the status of a stopped or continued process, which has not ended.
    return {1, "unknown"};
}
