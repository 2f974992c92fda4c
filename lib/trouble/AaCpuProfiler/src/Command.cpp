// The command "prof".
#include "AaCpuProfiler.h"
#include "AaOptions.h"
#include "AaShell.h"
#include "AaShellLines.h"
#include <charconv>
#include <cstring>

using namespace aaCpuProfiler;

namespace {

void printHelp(const char* command)
{
    aaShellUsage(
        command, "QOX AaCpuProfiler Shell Command",
        {"    %s [option]", " ", "options:", "", "    -h  Prints this help message.",
         "    -p  Collect the cpu profiler statistics for all threads in the current process.",
         "    -t  <threadId> Collect the cpu profiler statistics for defined thread in current process.",
         "    -l  list all threads in the process.", ""});
}

bool parseId(const char* text, int& id)
{
    const char* const end = text + strlen(text);
    const auto [stop, error] = std::from_chars(text, end, id);
    return error == std::errc() && stop == end;
}

i32 profCommand(i32 argc, char** argv)
{
    if (argc == 1) {
        printHelp(argv[0]);
        return -1;
    }
    AaOptions options(argc, argv, ":hpt:l");
    for (int option, id; (option = options.next()) != -1;)
        if (option == 'l')
            AaCpuProfilerListThreads();
        else if (option == 'p' && argc <= 3)
            AaCpuProfiler(0, argv[2], nullptr);
        else if (option == 't' && parseId(options.argument, id))
            AaCpuProfiler(id, nullptr, nullptr);
        else
            printHelp(argv[0]);
    return 0;
}

} // namespace

i32 AaCpuProfilerAddShellCommands(void)
{
    return AaShellAddCommand("prof", "QOX AaCpuProfiler Service Command", profCommand);
}
