/*
 * Runs the timer EU, a thread that owns the wheel and turns it as frames begin. While there are
 * timers, it waits for the driver's next frame and then takes the queued messages without
 * blocking; otherwise it sleeps on its queue. The atomic address tells other threads whether the
 * EU runs: startEu reads it once the EU has reported back, and stopEu waits until it changes.
 */
#include "TimerEu.h"
#include "AaMessage.h"
#include "AaServiceShutdown.h"
#include "AaSysTime.h"
#include "pexo.h"
#include <future>

namespace wcdma {
namespace {

constexpr auto* eu = "WcdmaTimerProcess";
constexpr u32 stackSize = 2048;
constexpr TAaProEuPriority priority = 4;
constexpr sched_param realTimePriority = {90};
constexpr u32 frameMs = 10;

std::atomic<TAaSysComSicad> address;
AaStopOrder stopOrder;

void turnToNow(Wheel& wheel)
{
    u32 sfn = 0;
    if (const i32 error = pexo_sfn_get(&sfn, nullptr))
        print.err("%s(): pexo_sfn_get failed with ecode %d", eu, error);
    else
        wheel.turnTo(sfn % frameCount);
}

void turnToNext(Wheel& wheel)
{
    turnToNow(wheel); // a frame may have begun during the messages
    u32 sfn = 0;
    if (const i32 error = pexo_sfn_wait_next(&sfn)) {
        print.err("%s(): pexo_sfn_wait_next failed with ecode %d", eu, error);
        // At this priority, a busy loop would block the core.
        AaSysTimeSleep(frameMs, EAaSysTimeScale_Milliseconds);
    } else {
        turnToNow(wheel); // if the process was stopped meanwhile, many frames have passed
    }
}

// Returns false when the EU has to end.
bool handle(Wheel& wheel, const AaMessage& message)
{
    // The message ends the EU only together with the order that stopEu gives before sending it.
    // Without the order it is logged like an unknown message.
    if (message.id() == AAQOX_SERVICE_EE_SHUTDOWN_REQ_MSG && stopOrder.take()) {
        print.inf("%s(): Received thread termination signal.", eu);
        return false;
    }
    const bool isStart = message.id() == AAWCDMATIME_TIMER_START_IND_MSG;
    if (Timer* timer = isStart ? table().claim(message.as<StartInd>().timer) : nullptr) {
        // The wheel stands still while the EU sleeps on its queue, but start() needs it to have
        // reached the frame of creation.
        turnToNow(wheel);
        wheel.start(*timer);
    } else {
        print.inf("%s(): received weird message %d", eu, message.id());
    }
    return true;
}

void serve(Wheel& wheel)
{
    for (;;) {
        if (wheel.isEmpty()) {
            print.dbg("%s(): WcdaTimerProcessInfinityLoop!", eu);
            const AaMessage message = AaMessage::receive(AASYSCOM_WAIT_FOREVER);
            if (!message || !handle(wheel, message))
                return;
        } else {
            turnToNext(wheel);
        }
        while (const AaMessage message = AaMessage::receive(0))
            if (!handle(wheel, message))
                return;
        if (wheel.isEmpty())
            print.dbg("%s(): timerCount is %d, back to waiting for messages...", eu, 0);
    }
}

// Publishes the EU's address while the EU runs. Also clears it if the EU is cancelled.
struct Running {
    explicit Running(TAaSysComSicad own) { address = own; }
    ~Running()
    {
        address = 0;
        address.notify_all();
    }
};

u32 WcdmaTimerProcess(void* argument)
{
    // Moved to this stack, because startEu may return and destroy its own promise as soon as the
    // value is set.
    std::promise<void> started = std::move(**static_cast<std::promise<void>**>(argument));
    print.inf("%s(): WcdmaTimerProcessStart", eu);
    if (const int error = pthread_setschedparam(pthread_self(), SCHED_FIFO, &realTimePriority))
        print.wrn("%s(): pthread_setschedparam failed with error code %d", eu, error);
    const TAaSysComCpid cpid = AaSysComEuUserRegister(0);
    if (!cpid) {
        print.err("%s(): Thread didn't get correct CPID", eu);
        // Needed on failure too, or startEu would wait forever. It then finds the address still 0.
        started.set_value();
        return EAaWcdmaTimeRet_Error;
    }
    // Publishes the address before the promise is fulfilled, because startEu reads it right after
    // its wait.
    const Running running(AaSysComSicadGet(cpid, AASYSCOM_NODE_LOCAL));
    print.inf("%s(): WcdmaTimer started, using driver %s", eu, "pexo_sfn");
    started.set_value();
    // The 4096 slots of two pointers take 64 KiB with 8-byte pointers, so the wheel is kept off
    // the stack.
    serve(*std::make_unique<Wheel>(table(), address));
    if (!AaSysComUserDeregister(cpid))
        print.err("%s(): Error when deregistration from AaSysCom.", eu);
    return EAaWcdmaTimeRet_Ok;
}

} // namespace

Table& table()
{
    // Never destroyed, so that threads still running at process exit can use it.
    static Table& timers = *new Table;
    return timers;
}

TAaSysComSicad euAddress()
{
    return address;
}

bool startEu()
{
    // Forgets the former timers, so no EU may be running here.
    table().clear();
    std::promise<void> started, *argument = &started;
    const std::future<void> outcome = started.get_future();
    if (TAaProEuId id; AaSysComEuCreateAndStart(&id, "WcdmaTimer", WcdmaTimerProcess, stackSize, priority,
                                                &argument, sizeof argument) != 0)
        return false;
    outcome.wait();
    return address != 0;
}

bool stopEu()
{
    const TAaSysComSicad running = address;
    if (running) {
        stopOrder.give();
        if (!AaMessage::create(AAQOX_SERVICE_EE_SHUTDOWN_REQ_MSG, 0, running).send(running))
            return false;
        // Blocks while the address keeps this value and returns at once if the EU has already
        // cleared it.
        address.wait(running);
    }
    return true;
}

} // namespace wcdma
