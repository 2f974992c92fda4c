// Runs a command and waits for its end.
#include "AaAssert.h"
#include "AaProCommand.h"
#include "AaProPrint.h"
#include "AaRunProgram.h"
#include "CommandWords.h"
#include "Logger.h"
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

namespace {
constexpr i32 notRun = -1;
constexpr i32 notFound = 127 << 8;

i32 waitStatus(const char* command, pid_t pid)
{
    if (pid == -EAGAIN || pid == -ENOMEM || pid == -EMFILE || pid == -ENFILE) {
        print.err("%s: Command: %s - failed to fork\r\n", "AaProSystemRaw", command);
        return notRun;
    }
    if (pid < 0)
        return notFound;
    return std::max(aaProgramWait(pid), notRun);
}

pid_t startInShell(const char* command, const char* arguments, std::string name)
{
    std::erase_if(name, [](char c) { return std::strchr("'\"`$&|;<>()[]{}*?\\\n", c); }); // for the shell
    // A line break also ends a command whose last character is & or a semicolon, and a comment.
    const std::string line = "set -o pipefail; { " + std::string(command) + " " +
                             (arguments ? arguments : "") + "\n} > >(logger -t BTS_SW/" + name + ") 2>&1";
    print.dbg("%s: Command composed (cmd=%s).", "AaProComposeCommand", line.c_str());
    return aaProgramStart({"/bin/bash", "-c", line});
}

pid_t startDirectly(const char* command, const char* arguments)
{
    static constexpr char step[] = "AaProSystemRawPrintCommandAndArgs";
    RawCommand raw = parseRawCommand(command);
    std::vector<std::string> words = splitWords(arguments);
    words.insert(words.begin(), raw.program);
    print.dbg("%s: Command: '%s'", step, raw.program.c_str());
    for (size_t i = 0; i < words.size(); ++i)
        print.dbg("%s: args[%zu] = '%s'", step, i, words[i].c_str());
    AaRunOptions options;
    options.environment = std::move(raw.environment);
    options.output = loggerPipe();
    options.error = 1;
    options.searchPath = false;
    return aaProgramStart(words, options);
}

u32 execute(const char* command, const char* arguments, u32 flags, u32* status, bool raw)
{
    AA_ASSERT(GLO_NULL != command);
    print.inf("AaProCmdExecImpl(): (command=%s, args=%s, flags=%d Raw=%d).", command,
              arguments ? arguments : "", flags, raw);
    const std::string name = commandName(command);
    const pid_t pid = raw ? startDirectly(command, arguments) : startInShell(command, arguments, name);
    const i32 result = waitStatus(command, pid);
    const u32 value =
        AaProCmdExecHandleAppExit(flags, status, command, name.c_str(), u32(std::max(pid, 0)), result);
    print.dbg("%s: Command exited (command=%s).", "AaProCmdExecImpl", command);
    return value;
}
} // namespace

u32 AaProCmdExec(const char* command, const char* arguments, u32 flags, u32* status)
{
    return execute(command, arguments, flags, status, false);
}

u32 AaProCmdExecRaw(const char* command, const char* arguments, u32 flags, u32* status)
{
    return execute(command, arguments, flags, status, true);
}

i32 AaProCloseAllFileDescriptors(i32 keep)
{
    i32 next = STDERR_FILENO + 1;
    if (fcntl(keep, F_GETFD) >= 0)
        for (; next <= keep; ++next)
            if (next != keep)
                close(next);
    closefrom(next); // unlike close_range(), it needs no Linux 5.9
    return 0;
}
