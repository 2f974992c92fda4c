// What does it cost to create and delete a timer while 3,000 others run, and to publish to 10 subscribers?
//
// The timer is compared with a kernel timer, the publication with sending its message 10 times.
#include "AaConfigTag.h"
#include "AaMem.h"
#include "AaStartup.h"
#include "AaSysCom.h"
#include "AaSysMb.h"
#include "AaSysTimer.h"
#include "IPC.h"
#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

constexpr u16 nodeId = 0x1011;
constexpr u16 id = 0x7001;
constexpr u32 payloadSize = 100, subscribers = 10, publications = 2000, rounds = 10;

template <class Run>
double microseconds(u32 count, Run run)
{
    const auto start = std::chrono::steady_clock::now();
    run();
    return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count() /
           count;
}

void startNode()
{
    setenv("QOX_CE_NAME", ("bench" + std::to_string(getpid())).c_str(), 1);
    AaSysTimeBlockSignals();
    AaStartupSetStartupMode(0);
    AaMemCeInit();
    AaMemEeInit();
    IPC_InitCe();
    IPC_InitEe("bench");
    AaSysTimeCeStartup();
    AaSysTimeEeStartup();
    AaSysComInit();
    AaSysComInitEe();
    AaConfigTagSetU16("qox.service.aasyscom.ownnid", nodeId);
    AaConfigTagSetU32("qox.service.aasyscom.online", 1);
    AaSysMbLocalInit();
}

void* message(TAaSysComSicad to, TAaSysComSicad from)
{
    void* m = AaSysComMsgCreate(id, payloadSize, to);
    AaSysComMsgSetSender(m, from);
    return m;
}

void timers(TAaSysComSicad self)
{
    std::vector<TAaSysTimerId> running(3000);
    for (TAaSysTimerId& timer : running)
        AaSysTimermCreateLong(&timer, 1000, 0, message(self, self));
    double ours = 1e9, kernel = 1e9;
    for (u32 i = 0; i < rounds; ++i) {
        ours = std::min(ours, microseconds(2000, [self] {
                            for (u32 n = 0; n < 2000; ++n) {
                                TAaSysTimerId timer;
                                AaSysTimermCreate(&timer, 1000000, 0, message(self, self));
                                AaSysTimerDelete(timer);
                            }
                        }));
        kernel = std::min(kernel, microseconds(2000, [] {
                              for (u32 n = 0; n < 2000; ++n) {
                                  sigevent event = {};
                                  event.sigev_notify = SIGEV_SIGNAL;
                                  event.sigev_signo = SIGRTMAX;
                                  const itimerspec times = {{0, 0}, {1, 0}};
                                  timer_t timer;
                                  timer_create(CLOCK_MONOTONIC, &event, &timer);
                                  timer_settime(timer, 0, &times, nullptr);
                                  timer_delete(timer);
                              }
                          }));
    }
    for (const TAaSysTimerId timer : running)
        AaSysTimerDelete(timer);
    std::printf("timer with message, created and deleted: %.2f us (the kernel's part %.2f us)\n", ours,
                kernel);
}

std::atomic<u32> ready, arrived;
void subscriber(TAaSysComCpid cpid)
{
    AaSysComMsgQueueCreate();
    AaSysComEuUserRegister(cpid);
    ++ready;
    for (bool stop = false; !stop;) {
        void* m = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
        stop = AaSysComMsgGetId(m) != id;
        AaSysComMsgDestroy(&m);
        arrived.fetch_add(1, std::memory_order_relaxed);
    }
    AaSysComMsgQueueDelete();
}

void publishing(TAaSysComSicad self)
{
    std::vector<TAaSysComSicad> addresses;
    std::vector<std::thread> threads;
    for (u32 i = 0; i < subscribers; ++i) {
        addresses.push_back(AaSysComSicadGet(TAaSysComCpid(0x680 + i), nodeId));
        threads.emplace_back(subscriber, TAaSysComCpid(0x680 + i));
    }
    while (ready < subscribers)
        usleep(100);
    for (const TAaSysComSicad address : addresses)
        AaSysMbSubscribe(id, address, EAaSysMbSubsMode_All, EAaSysMbZone_Local);
    // Publishes in batches, so that the pool is never exhausted.
    const auto inBatches = [](auto one) {
        arrived = 0;
        for (u32 n = 1; n <= publications; ++n) {
            one();
            if (n % 50 == 0)
                while (arrived < n * subscribers)
                    std::this_thread::yield();
        }
    };
    double sent = 1e9, published = 1e9;
    for (u32 i = 0; i < rounds; ++i) {
        sent = std::min(sent, microseconds(publications, [&] {
                            inBatches([&] {
                                for (const TAaSysComSicad address : addresses) {
                                    void* m = message(address, self);
                                    AaSysComMsgSend(&m);
                                }
                            });
                        }));
        published = std::min(published, microseconds(publications, [&] {
                                 inBatches([&] {
                                     void* p = AaSysMbPrepare(payloadSize, id, self, EAaSysMbPublMode_NotKept,
                                                              EAaSysMbZone_Local);
                                     AaSysMbPublish(&p);
                                 });
                             }));
    }
    std::printf("publication to %u subscribers: %.2f us, %u sends: %.2f us\n", subscribers, published,
                subscribers, sent);
    for (u32 i = 0; i < subscribers; ++i) {
        void* stop = AaSysComMsgCreate(id + 1, 0, addresses[i]);
        AaSysComMsgSendS(&stop, self);
        threads[i].join();
    }
}

} // namespace

int main()
{
    startNode();
    const TAaSysComSicad self = AaSysComSicadGet(AaSysComEuUserRegister(0x600), nodeId);
    timers(self);
    publishing(self);

    AaSysMbLocalExit();
    AaSysTimeEeShutdown();
    AaSysComMsgQueueDelete();
    AaSysComExitEe();
    AaSysComExit();
    IPC_ExitEe();
    IPC_ExitCe();
    // Removes the files that a node keeps for its next start.
    for (const auto& entry : std::filesystem::directory_iterator("/dev/shm"))
        if (entry.path().native().ends_with(getenv("QOX_CE_NAME")))
            std::filesystem::remove(entry.path());
    return 0;
}
