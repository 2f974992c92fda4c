#include "TimerThreads.h"
#include "AaAssert.h"
#include "AaAtFork.h"
#include "AaClock.h"
#include "AaPro.h"
#include "AaReport.h"
#include "AaSysCom.h"
#include "AaSysComPacing.h"
#include "AaSysTimePrint.h"
#include "AaSysTimeState.h"
#include "AaSysTimer.h"
#include "TimerTable.h"
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <unistd.h>

namespace {

constexpr u32 pollUs = 100;
constexpr u32 stopPolls = 20000; // at least 2 s
constexpr u32 launchRetries = 50;
constexpr u32 launchRetryUs = 200000;

std::atomic<bool> stopping;

std::atomic<u32> threads[2]; // one for each kind
std::atomic<u32>& threadOf(EAaTimerType kind)
{
    return threads[int(kind)];
}

// A forked child has neither these threads nor the timers.
void forgetInChild()
{
    threads[0] = threads[1] = 0;
    new (&aaTimerTable.lock) std::mutex; // another thread may have held it
}
[[maybe_unused]] const int atFork = aaAtFork(nullptr, nullptr, forgetInChild);

// Records the thread's id while the thread runs. Also clears it if the thread is cancelled.
class Running {
public:
    explicit Running(EAaTimerType kind) : thread_(threadOf(kind)) { thread_ = u32(gettid()); }
    ~Running() { thread_ = 0; }
    Running(const Running&) = delete;
    Running& operator=(const Running&) = delete;

private:
    std::atomic<u32>& thread_;
};

void report(const char* format, const char* function, u32 timerId, int error)
{
    char text[128];
    snprintf(text, sizeof text, format, function, timerId);
    AaErrorExceptionRaise(EAaErrorFatality_NonFatal, aaCodeTime, &error, sizeof error, text, __FILE__,
                          __LINE__);
}

bool isEarly(const SAaTimer& timer)
{
    return aaNow() < timer.notBefore;
}

// Deletes a list of timers that were removed from the table.
void destroy(std::unique_ptr<SAaTimer> timers, const char* function)
{
    while (timers) {
        const auto timer = std::exchange(timers, std::move(timers->next));
        if (timer_delete(timer->posixTimer) != 0)
            report("%s: timer_delete failed (id=%d): ", function, timer->id, errno);
    }
}

void tellRemoved(const SAaTimer* timers, const char* function)
{
    for (; timers; timers = timers->next.get())
        print.inf("%s: Deleting timer: %d", function, timers->id);
}

void serveMessage(TAaSysTimerId id)
{
    constexpr auto* function = "AaTimerMessageSender";
    std::unique_ptr<SAaTimer> done;
    void* message = nullptr;
    u32 owner = 0, creator = 0;
    {
        std::lock_guard lock(aaTimerTable.lock);
        SAaTimer* timer = aaTimerTable.find(id);
        if (!timer || isEarly(*timer))
            return;
        const auto& work = std::get<AaTimerMessage>(timer->work);
        owner = AaSysComMsgGetOwner(work.message);
        creator = work.owner;
        if (owner == creator && !timer->oneShot()) {
            // A stuck EU must not fill the message pool with periodic messages. But all timers of an EU may
            // expire together, so any number may be unread while less than a quarter of the pool is in use.
            if (aaSysComKeepsUp(AaSysComMsgGetReceiver(work.message),
                                AaSysComMsgGetPayloadSize(work.message)) ||
                AaSysComGetIpcMessagePoolUsage() < 25)
                message = AaSysComMsgCreateCopy(work.message);
        } else {
            done = aaTimerTable.remove(timer);
            message = aaTimerTakeMessage(work);
        }
    }
    if (owner != creator)
        print.inf("%s Invalid timer message: owner changed from 0x%x to 0x%x. Deleting timer!", function,
                  creator, owner);
    destroy(std::move(done), function);
    if (!message)
        return;
    print.dbg("%s: TimerID:%u, MsgID:0x%x, Msg ptr: %p, message owner euId = 0x%x, timer owner euId = 0x%x",
              function, id, AaSysComMsgGetId(message), message, owner, creator);
    AaSysComMsgSend(&message);
}

void serveCallback(TAaSysTimerId id)
{
    constexpr auto* function = "AaTimerCallback";
    std::unique_ptr<SAaTimer> done;
    AaTimerCallback work;
    {
        std::unique_lock lock(aaTimerTable.lock);
        SAaTimer* timer = aaTimerTable.find(id);
        if (!timer) {
            lock.unlock();
            print.wrn("%s: timer %d not found", function, id);
            return;
        }
        if (isEarly(*timer))
            return;
        // Shares the parameter block, because the timer may be deleted meanwhile.
        work = std::get<AaTimerCallback>(timer->work);
        if (timer->oneShot())
            done = aaTimerTable.remove(timer);
    }
    destroy(std::move(done), function);
    char name[40];
    snprintf(name, sizeof name, "%s_CbTimer_%i", work.creator, i32(id));
    // If the process can't create threads, wait and try again: a one-shot timer must not be lost.
    const auto launch = [&] {
        TAaProEuId eu;
        return AaProEuCreateAndStart(&eu, name, work.function, 8000, work.priority, work.parameter,
                                     work.parameterSize);
    };
    EAaProEuRetVal result = launch();
    for (u32 retry = 0; retry < launchRetries && result == EAaProEuRetVal_Error && !stopping; ++retry) {
        usleep(launchRetryUs);
        result = launch();
    }
    if (result != EAaProEuRetVal_NoError)
        print.wrn("%s: Failed to launch callback timer task!", function);
}

template <class Fits>
void removeTimers(const char* function, Fits fits)
{
    std::unique_ptr<SAaTimer> removed;
    {
        std::lock_guard lock(aaTimerTable.lock);
        removed = aaTimerTable.removeAll([fits](const SAaTimer& timer) {
            if (!fits(timer))
                return false;
            if (const auto* work = std::get_if<AaTimerMessage>(&timer.work))
                if (void* message = aaTimerTakeMessage(*work))
                    AaSysComMsgDestroy(&message);
            return true;
        });
    }
    tellRemoved(removed.get(), function);
    destroy(std::move(removed), function);
}

template <EAaTimerType kind>
u32 serve(void*)
{
    constexpr auto* function = kind == EAaTimerType_Message ? "AaTimerMessageSender" : "AaTimerCallback";
    Running running(kind);
    print.inf("%s: thread started with pid %d", function, gettid());
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, aaTimerSignal(kind));
    while (!stopping) {
        siginfo_t info;
        const int signal = sigwaitinfo(&signals, &info);
        if (kind == EAaTimerType_Callback && signal >= 0)
            print.dbg("%s: signal info: signo:%d code:%d, value:%d, errno:%d, pid:%d, uid:%d, addr:%p, "
                      "status:%d, band:%ld\n",
                      function, info.si_signo, info.si_code, info.si_value.sival_int, info.si_errno,
                      info.si_pid, info.si_uid, info.si_addr, info.si_status, info.si_band);
        if (signal < 0 || info.si_code != SI_TIMER || stopping)
            continue;
        const auto id = TAaSysTimerId(info.si_value.sival_int);
        if constexpr (kind == EAaTimerType_Message)
            serveMessage(id);
        else
            serveCallback(id);
    }
    removeTimers(function, [](const SAaTimer& timer) { return timer.work.index() == size_t(kind); });
    print.inf("%s: thread closed without errors", function);
    return 0;
}

void stop(EAaTimerType kind)
{
    const u32 thread = threadOf(kind);
    if (thread == 0)
        return;
    print.dbg(kind == EAaTimerType_Message ? "%s: Signal for message timer sent to pid %d\n"
                                           : "%s: Signal for callback timer sent to pid %d\n",
              "AaSysTimeEeShutdown", thread);
    // Signal this thread directly: the process has threads that may not block the signal.
    tgkill(getpid(), pid_t(thread), aaTimerSignal(kind));
    for (u32 i = 0; i < stopPolls && threadOf(kind) != 0; ++i)
        usleep(pollUs);
    if (threadOf(kind) != 0)
        print.wrn("%s: threads not yet terminated; abort waiting and continue with shutdown!",
                  "AaSysTimeEeShutdown");
}

} // namespace

u32 aaTimerThread(EAaTimerType kind)
{
    return threadOf(kind);
}

void* aaTimerTakeMessage(const AaTimerMessage& work)
{
    if (AaSysComMsgGetOwner(work.message) != work.owner)
        return nullptr;
    if (AaSysComMsgQueueExists() && work.owner != AaProEuCurrent())
        AaSysComMsgTake(work.message);
    return work.message;
}

void aaTimerThreadsStart()
{
    stopping = false;
    TAaProEuId eu;
    u32 ret =
        AaSysComEuCreateAndStart(&eu, "timerMessageSender", serve<EAaTimerType_Message>, 4000, 3, nullptr, 0);
    AA_ASSERT(ret == EAaProEuRetVal_NoError);
    ret = AaProEuCreateAndStart(&eu, "AaTimerCallback", serve<EAaTimerType_Callback>, 4000, 3, nullptr, 0);
    AA_ASSERT(ret == EAaProEuRetVal_NoError);
    constexpr auto* function = "AaSysTimeEeStartup";
    print.dbg("%s: waiting for thread", function);
    u32 polls = 0;
    for (const auto& thread : threads)
        for (; thread == 0; ++polls)
            usleep(pollUs);
    print.dbg("%s: thread started, i = %d", function, polls);
}

void aaTimerThreadsStop()
{
    stopping = true;
    stop(EAaTimerType_Message);
    stop(EAaTimerType_Callback);
}

void AaSysTimeDeleteEUsMTimers(void)
{
    removeTimers(__func__, [caller = AaProEuCurrent()](const SAaTimer& timer) {
        const auto* work = std::get_if<AaTimerMessage>(&timer.work);
        return work && work->owner == caller;
    });
}

void AaSysTimeBlockSignals(void)
{
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, aaTimerSignal(EAaTimerType_Message));
    sigaddset(&signals, aaTimerSignal(EAaTimerType_Callback));
    if (const int result = pthread_sigmask(SIG_BLOCK, &signals, nullptr); result != 0) {
        char text[80];
        snprintf(text, sizeof text, "%s: pthread_sigmask failed with result=%d", __func__, result);
        aaReport(aaCodeTime, text);
    }
}

bool aaSysTimeIsStopping()
{
    return stopping;
}
