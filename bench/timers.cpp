// What does it cost to create and delete a timer while 3,000 others run, and to publish to 10 subscribers?
// The timer is compared with a kernel timer, the publication with sending its message 10 times. Run it in a
// node: ./run build/bench/timers
#include "../node/QoxApplication.h"
#include "AaSysCom.h"
#include "AaSysMb.h"
#include "AaSysTimer.h"
#include "Measure.h"
#include <atomic>
#include <csignal>
#include <thread>
#include <vector>

namespace {

// Subscriber i registers firstCpid + 1 + i, here 0x701 to 0x70A; main's own thread has 0x700.
constexpr u16 id = 0x3001, firstCpid = 0x700;
constexpr u32 payloadSize = 100, subscribers = 10;
constexpr int rounds = 10;

// Sets the sender here because neither the timer calls nor AaSysComMsgSend are given one.
void* message(TAaSysComSicad to, TAaSysComSicad from)
{
    void* m = AaSysComMsgCreate(id, payloadSize, to);
    AaSysComMsgSetSender(m, from);
    return m;
}

void timers(TAaSysComSicad self)
{
    std::vector<TAaSysTimerId> running(3000);
    // These stay pending during both measurements, so that the library's timer and the kernel's
    // are timed under the same load.
    for (TAaSysTimerId& timer : running)
        AaSysTimermCreateLong(&timer, 1000, 0, message(self, self));
    const double ours = nanoseconds(rounds, 2000, [self](int) {
        TAaSysTimerId timer;
        AaSysTimermCreate(&timer, 1000000, 0, message(self, self));
        AaSysTimerDelete(timer);
    });
    // The counterpart is a one-shot timer of one second. It is deleted right after it is armed,
    // because the default action of SIGRTMAX would end the process.
    const double kernel = nanoseconds(rounds, 2000, [](int) {
        sigevent event = {};
        event.sigev_notify = SIGEV_SIGNAL;
        event.sigev_signo = SIGRTMAX;
        const itimerspec times = {{0, 0}, {1, 0}};
        timer_t timer;
        timer_create(CLOCK_MONOTONIC, &event, &timer);
        timer_settime(timer, 0, &times, nullptr);
        timer_delete(timer);
    });
    for (const TAaSysTimerId timer : running)
        AaSysTimerDelete(timer);
    std::printf("timer with message, created and deleted: %.2f us (the kernel's part %.2f us)\n", ours / 1000,
                kernel / 1000);
}

std::atomic<u32> ready, arrived;
// Takes messages until one has another id than the published one. The stop message is counted in
// arrived too, which does no harm because nobody waits for the count by then.
void subscriber(TAaSysComCpid cpid)
{
    AaSysComMsgQueueCreate();
    AaSysComEuUserRegister(cpid);
    ++ready;
    for (bool stop = false; !stop;) {
        void* m = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
        // The id must be read before the message is destroyed.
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
        const TAaSysComCpid cpid = firstCpid + 1 + i;
        addresses.push_back(AaSysComSicadGet(cpid, AaSysComGetOwnNid()));
        threads.emplace_back(subscriber, cpid);
    }
    // No address is used before its thread has a queue and has registered its cpid.
    while (ready < subscribers)
        usleep(100);
    for (const TAaSysComSicad address : addresses)
        AaSysMbSubscribe(id, address, EAaSysMbSubsMode_All, EAaSysMbZone_Local);
    // Publishes in batches, so that the pool is never exhausted.
    const auto inBatches = [](auto one) {
        arrived = 0;
        // The wait is part of the timed work, so the figure includes delivery to the subscribers
        // and not just the sender's calls. After the 50th call, it lasts until arrived is 500;
        // thus at most 50 publications, or 500 deliveries, are outstanding. Both variants deliver
        // 10 messages for each call, so the same count fits both.
        return nanoseconds(rounds, 2000,
                           [=, published = 0u](int) mutable {
                               one();
                               if (++published % 50 == 0)
                                   while (arrived < published * subscribers)
                                       std::this_thread::yield();
                           }) /
               1000;
    };
    const double sent = inBatches([&] {
        for (const TAaSysComSicad address : addresses) {
            void* m = message(address, self);
            AaSysComMsgSend(&m);
        }
    });
    const double published = inBatches([=] {
        void* p = AaSysMbPrepare(payloadSize, id, self, EAaSysMbPublMode_NotKept, EAaSysMbZone_Local);
        AaSysMbPublish(&p);
    });
    std::printf("publication to %u subscribers: %.2f us, %u sends: %.2f us\n", subscribers, published,
                subscribers, sent);
    // Any id other than the published one ends a subscriber's loop. Each thread must be joined
    // before the vector is destroyed, since destroying a joinable std::thread terminates the
    // process.
    for (u32 i = 0; i < subscribers; ++i) {
        void* stop = AaSysComMsgCreate(id + 1, 0, addresses[i]);
        AaSysComMsgSendS(&stop, self);
        threads[i].join();
    }
}

} // namespace

int main()
{
    qoxApplicationStart();
    AaSysComMsgQueueCreate();
    // This thread needs its queue and address first: they are the target of the timers' messages
    // and the sender of the publications.
    const TAaSysComSicad self = AaSysComSicadGet(AaSysComEuUserRegister(firstCpid), AaSysComGetOwnNid());
    timers(self);
    publishing(self);
    qoxApplicationStop();
}
