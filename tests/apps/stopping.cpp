// An application whose end is tested: stopping MODE, where MODE is a word that main compares. "exec" also
// takes the mode of the next program, and "caring" a command. In the modes receiving, sending and
// interrupting, main does not check for the stop.
#include "AaPro.h"
#include "AaSysLog.h"
#include "Partner.h"
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {
void say(const char* text)
{
    puts(text);
    fflush(stdout);
}

// Stops the services while other threads print in all ways, before, during and after the stop.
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

// Stops the services while threads work that main cannot join. Returns whether one still does, perhaps with
// objects of main.
bool stopDuringWork()
{
    static std::atomic<bool> isWorking{false};
    static std::atomic<u32> samples{0};
    std::thread([] {
        AaSysComMsgQueueCreate();
        for (void* message = nullptr;; AaSysComMsgDestroy(&message)) {
            isWorking = true;
            usleep(200000);
            isWorking = false;
            message = AaSysComMsgCreate(0x3000, 4, 0);
        }
    }).detach();
    std::thread([] {
        AaSysComMsgQueueCreate();
        for (;; usleep(1000)) // without calls
            ++samples;
    }).detach();
    while (!isWorking || !samples)
        usleep(1000);
    qoxApplicationStop();
    const u32 before = samples;
    usleep(100000);
    return isWorking || samples != before;
}

// Works like a usual C++ program: its threads are objects on main's stack, it catches all exceptions, and it
// does not check results.
[[noreturn]] void work(const char* mode)
{
    const auto talkNowAndThen = [] {
        for (;; usleep(1000)) {
            TAaSysComCpid cpid = 0;
            u32 queue = 0;
            if (AaSysComComunicationInit(&cpid, &queue))
                AaSysComComunicationUnInit(&cpid, &queue);
        }
    };
    std::vector<std::thread> helpers;
    for (int i = 0; i < 8; ++i)
        helpers.emplace_back(talkNowAndThen);
    const TAaSysComSicad own = newAddress();
    say("ready");
    for (;;)
        try {
            void* message = nullptr;
            if (!strcmp(mode, "sending")) {
                message = AaSysComMsgCreate(0x3000, 6, own);
                memcpy(AaSysComMsgGetPayload(message), "hello", 6);
                AaSysComMsgSendS(&message, own);
            }
            message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
            *static_cast<char*>(AaSysComMsgGetPayload(message)) = 0;
            AaSysComMsgDestroy(&message);
        } catch (...) {
            say("thrown");
        }
}

// Interrupts the threads with signals whose handler prints. The stop may come at any moment.
[[noreturn]] void interruptOthers()
{
    const auto wait = [](void*) -> u32 {
        for (;;) {
            void* message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
            AaSysComMsgDestroy(&message);
        }
    };
    signal(SIGUSR1, [](int) { AaSysLogPrintE(EAaSysLogSeverityLevel_Err, 0x23000A, "interrupted"); });
    TAaProEuId eus[8];
    for (TAaProEuId& eu : eus)
        AaSysComEuCreateAndStart(&eu, "waits", wait, 65536, 16, nullptr, 0);
    say("ready");
    for (;; usleep(100))
        for (const TAaProEuId eu : eus)
            tgkill(getpid(), pid_t(eu), SIGUSR1);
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
    if (!strcmp(mode, "working"))
        return stopDuringWork();
    if (!strcmp(mode, "again")) {
        qoxApplicationStop();
        qoxApplicationStart();
    }
    if (!strcmp(mode, "caring")) // the command starts a daemon
        (void)!system(argv[2]);
    if (!strcmp(mode, "forking")) { // after this block, only the child continues
        AaStartupAtEeShutdown([] { say("parent"); });
        int status = 0;
        if (fork() != 0) {
            wait(&status);
            qoxApplicationStop();
            return WTERMSIG(status);
        }
        qoxApplicationStop();
        printf("%d\n", getpid());
    }
    if (!strcmp(mode, "receiving") || !strcmp(mode, "sending"))
        work(mode);
    if (!strcmp(mode, "interrupting"))
        interruptOthers();
    if (!strcmp(mode, "ignore")) {
        signal(SIGTERM, SIG_IGN);
    } else if (!strcmp(mode, "chaining")) {
        static void (*former)(int);
        former = signal(SIGTERM, [](int number) { former(number); });
    } else if (!strcmp(mode, "nested")) {
        AaStartupAtEeShutdown([] { say("before"); });
        AaStartupAtEeShutdown([] { printf("nested %u\n", AaStartupEeShutdown()); });
    } else if (!strcmp(mode, "interrupted")) {
        AaStartupAtEeShutdown([] { raise(SIGTERM); });
    } else if (strcmp(mode, "late") && strcmp(mode, "hanging")) {
        AaStartupAtEeShutdown([] { say("first"); });
        AaStartupAtEeShutdown([] { say("second"); });
        AaStartupAtEeShutdown([] { say("third"); });
    }
    if (!strcmp(mode, "keep"))
        AaStartupDisableQOXShutdownInSignalHandler();
    if (!strcmp(mode, "exec")) {
        AaSysComEeEnableLargeMessageSupport();
        // The thread has no queue, so nothing destroys its message when it ends.
        std::thread([] { AaSysComLargeMsgCreate(0x3777, 100000, 0); }).join();
        AaSysComEuUserRegister(0x777); // exec keeps the thread id, but this address has to be removed
        execlp("stopping", "stopping", argv[2], nullptr);
    }
    say("ready");
    while (!strcmp(mode, "hanging") && !AaStartupGetEeShutdownSignalTriggered())
        usleep(1000);
    if (!strcmp(mode, "late") || !strcmp(mode, "hanging") || !strcmp(mode, "interrupted") ||
        !strcmp(mode, "chaining")) {
        qoxApplicationStop();
        say("stopped");
    } else if (!strcmp(mode, "explicit") || !strcmp(mode, "nested")) {
        qoxApplicationStop();
        say("stopped");
        return 3;
    }
    for (;;)
        pause();
}
