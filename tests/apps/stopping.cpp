// An application whose end is tested: stopping functions|explicit|nested|ignore|keep
#include "AaPro.h"
#include "QoxApplication.h"
#include <csignal>
#include <cstdio>
#include <cstring>
#include <unistd.h>

namespace {
void say(const char* text)
{
    puts(text);
    fflush(stdout);
}
} // namespace

int main(int, char** argv)
{
    const char* mode = argv[1];
    qoxApplicationStart();
    if (!strcmp(mode, "ignore")) {
        signal(SIGTERM, SIG_IGN);
    } else if (!strcmp(mode, "nested")) {
        AaStartupAtEeShutdown([] { say("before"); });
        AaStartupAtEeShutdown([] { printf("nested %u\n", AaStartupEeShutdown()); });
    } else {
        AaStartupAtEeShutdown([] { say("first"); });
        AaStartupAtEeShutdown([] { say("second"); });
        AaStartupAtEeShutdown([] { say("third"); });
    }
    if (!strcmp(mode, "keep"))
        AaStartupDisableQOXShutdownInSignalHandler();
    say("ready");
    if (!strcmp(mode, "explicit") || !strcmp(mode, "nested")) {
        qoxApplicationStop();
        say("stopped");
        return 3;
    }
    for (;;)
        pause();
}
