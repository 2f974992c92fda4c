// An application with commands of its own: shell [STREAM PORT] [DATAGRAM PORT]
#include "AaConfigTag.h"
#include "AaShell.h"
#include "QoxApplication.h"
#include <cstdio>
#include <cstdlib>
#include <string>
#include <unistd.h>

namespace {
i32 arguments(i32 argc, char** argv)
{
    AaShellPrint("%d:", argc);
    for (i32 i = 0; i < argc; ++i)
        AaShellPrint(" [%s]", argv[i]);
    AaShellPrint("\r\n");
    return 0;
}

i32 flood(i32, char**)
{
    const std::string line(1000, 'x');
    for (int i = 0; i < 50000; ++i)
        AaShellPrint("%s\r\n", line.c_str());
    return 0;
}

i32 hang(i32, char**)
{
    AaShellPrint("hanging\r\n");
    sleep(60);
    return 0;
}

i32 processId(i32, char**)
{
    AaShellPrint("%d\r\n", getpid());
    return 0;
}
} // namespace

int main(int argc, char** argv)
{
    AaConfigEarlyStartup();
    if (argc > 1)
        AaConfigTagSetU32("qox.service.aaconfig.shell.stream.port", u32(atoi(argv[1])));
    if (argc > 2)
        AaConfigTagSetU32("qox.service.aaconfig.shell.dgram.port", u32(atoi(argv[2])));
    QoxEarlyConfiguration();
    QoxEePreConfiguration();
    AaStartupEeStartup();
    QoxEePostConfiguration();
    AaShellAddCommand("args", "Prints its arguments", arguments);
    AaShellAddCommand("flood", "Prints 50 MB", flood);
    AaShellAddCommand("hang", "Takes a minute", hang);
    AaShellAddCommand("pid", "Prints the process id", processId);
    puts("ready");
    fflush(stdout);
    for (;;)
        pause();
}
