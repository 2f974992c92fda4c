// An application whose end is tested: stopping functions|explicit|nested|ignore|keep|busy
#include "AaPro.h"
#include "AaSysLog.h"
#include "QoxApplication.h"
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {
void say(const char* text)
{
    puts(text);
    fflush(stdout);
}

// Threads that know nothing of the stop print in every way before, during and after it.
void stopAmongPrinters()
{
    constexpr auto severity = EAaSysLogSeverityLevel_Err;
    constexpr u32 feature = 0x23000A;
    void (*const prints[])() = {
        [] { AaSysLogPrintE(severity, feature, "stored"); },
        [] { AaSysLogPrintI(severity, "through a message"); },
        [] { AaSysLogSystemPrint(EAaSysLogSystemSeverity_Err, feature, "for the master"); },
    };
    std::atomic<size_t> printing{0};
    std::vector<std::jthread> printers;
    for (auto print : prints)
        printers.emplace_back([&printing, print](std::stop_token end) {
            print();
            ++printing;
            while (!end.stop_requested())
                print();
        });
    while (printing < printers.size())
        std::this_thread::yield();
    qoxApplicationStop();
}
} // namespace

int main(int, char** argv)
{
    const char* mode = argv[1];
    qoxApplicationStart();
    if (!strcmp(mode, "busy")) {
        stopAmongPrinters();
        say("stopped");
        return 3;
    }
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
