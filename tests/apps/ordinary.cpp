// A C++ program that has to stop while its threads are busy: ordinary WORK MAIN
// WORK is what the threads do, MAIN what the main thread does.
#pragma push_macro("__EXCEPTIONS")
#undef __EXCEPTIONS // pthread_cleanup_push as in a C program
#include <pthread.h>
#pragma pop_macro("__EXCEPTIONS")

#include "AaPro.h"
#include "AaSysCom.h"
#include "AaSysLog.h"
#include "AaThread.h"
#include "QoxApplication.h"
#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <fstream>
#include <functional>
#include <future>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace {
constexpr int workers = 4;
std::atomic<int> working{0};
std::atomic<bool> done{false};
pthread_mutex_t jobs = PTHREAD_MUTEX_INITIALIZER;
pthread_cond_t changed = PTHREAD_COND_INITIALIZER;

void say(const char* text)
{
    puts(text);
    fflush(stdout);
}

void receive()
{
    void* message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
    AaSysComMsgDestroy(&message);
}

void talk()
{
    const TAaSysComSicad nobody = AaSysComSicadGet(0x700, AaSysComGetOwnNid());
    void* message = AaSysComMsgCreate(0x3000, 4, nobody);
    *static_cast<int*>(AaSysComMsgGetPayload(message)) = 1;
    AaSysComMsgDestroy(&message);
}

struct Farewell {
    void wave() {}
    ~Farewell()
    {
        void* message = AaSysComMsgCreate(0x3000, 4, 0);
        AaSysComMsgDestroy(&message);
    }
};

const std::map<std::string, std::function<void()>> works{
    {"receives", receive},
    {"catches",
     [] {
         try {
             throw 1;
         } catch (int) {
             try {
                 receive();
             } catch (...) {
             }
         }
     }},
    {"cleans up",
     [] {
         pthread_cleanup_push([](void*) {}, nullptr);
         receive();
         pthread_cleanup_pop(0);
     }},
    {"joins",
     [] {
         talk();
         const std::jthread helper([] { usleep(20000); });
     }},
    {"awaits",
     [] {
         talk();
         const auto result = std::async(std::launch::async, [] { usleep(20000); });
     }},
    {"writes",
     [] {
         talk();
         std::ofstream("/dev/null") << std::string(1 << 12, 'x');
     }},
    {"is interrupted", receive},
    {"serves",
     [] {
         TAaProEuId eu;
         const auto serve = [](void*) -> u32 {
             AaSysComEuUserRegister(0);
             for (;;)
                 receive();
         };
         AaSysComEuCreateAndStartExternalJoin(&eu, "serves", serve, 65536,
                                              EAaProEuSchedulingPolicy_Background, 12, 0, nullptr, 0);
         AaProEuWaitForEu(eu, ~0u);
     }},
    {"awaits jobs", // like a C program: a thread that is cancelled never releases the mutex
     [] {
         pthread_mutex_lock(&jobs);
         while (!done)
             pthread_cond_wait(&changed, &jobs);
         pthread_mutex_unlock(&jobs);
     }},
    {"sleeps", [] { sleep(1000); }},
    {"computes", [] {}},
};

std::atomic<pid_t> ids[workers];
std::mutex results[workers];

void work(const std::function<void()>& once)
{
    const int own = working++;
    AaSysComMsgQueueCreate();
    for (ids[own] = gettid(); !done;) {
        const std::lock_guard changing(results[own]);
        once();
    }
}

// Interrupts the threads with signals whose handler prints. The stop may come at any moment.
void interrupt()
{
    signal(SIGUSR1, [](int) { AaSysLogPrintE(EAaSysLogSeverityLevel_Err, 0x23000A, "interrupted"); });
    for (;; usleep(100))
        for (const pid_t id : ids)
            tgkill(getpid(), id, SIGUSR1);
}
} // namespace

int main(int, char** argv)
{
    const std::string doing = argv[1], main = argv[2];
    qoxApplicationStart();
    static Farewell farewell;
    std::vector<std::thread> threads;
    for (int i = 0; i < workers; ++i)
        threads.emplace_back(work, works.at(doing));
    while (!std::ranges::all_of(ids, [](pid_t id) { return id != 0; }))
        usleep(1000);
    if (doing == "is interrupted")
        std::thread(interrupt).detach();
    say("ready");

    if (main == "receives") {
        std::thread(qoxApplicationStop).detach();
        while (void* message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER))
            AaSysComMsgDestroy(&message);
    } else {
        while (main == "works")
            talk();
        while (main == "polls" && !AaStartupGetEeShutdownSignalTriggered())
            usleep(1000);
        qoxApplicationStop();
    }
    pthread_mutex_lock(&jobs);
    done = true;
    pthread_cond_broadcast(&changed);
    pthread_mutex_unlock(&jobs);
    for (std::thread& thread : threads)
        thread.join();
    if (doing != "catches") // such a thread ends inside its catch block, and never releases its lock
        for (std::mutex& result : results)
            result.lock();
    std::thread(talk).join(); // a thread's first call may also come after the stop
    for (int i = 0; i < 1000; ++i)
        receive();
    helpers::ThreadRT(&farewell, &Farewell::wave, "late", 65536, 5).join();
    say("saved");
    if (main == "stops") {
        std::thread(exit, 7).join();
        return 1; // the thread did not reach the end of exit()
    }
    return 7;
}
