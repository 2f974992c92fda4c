// Creating, deleting and re-arming timers.
#include "AaError.h"
#include "AaPro.h"
#include "AaSysCom.h"
#include "AaSysTimePrint.h"
#include "AaSysTimeShared.h"
#include "AaSysTimer.h"
#include "TimerTable.h"
#include "TimerThreads.h"
#include <cerrno>
#include <cstring>

namespace {

constexpr u32 euPriorities[] = {29, 15, 1, 0}; // for the callers' priorities 0 to 3

void report(const char* text, i32 line, int error = 0)
{
    const u32 extra = u32(error);
    AaErrorExceptionRaise(EAaErrorFatality_NonFatal, aaCodeTime, error ? &extra : nullptr,
                          error ? sizeof extra : 0, text, __FILE__, line);
}

// Saves what a print needs of a message, because the print comes after the lock is released.
class MessageNote {
public:
    MessageNote() = default;
    MessageNote(const void* message, u32 owner)
        : message_(message), id_(AaSysComMsgGetId(message)), owner_(owner)
    {
    }
    u32 owner() const { return owner_; }
    void print(const char* format, const char* function, TAaSysTimerId timer) const
    {
        if (message_)
            ::print.dbg(format, function, timer, id_, message_, owner_, AaProEuCurrent());
    }

private:
    const void* message_ = nullptr;
    TAaSysComMsgId id_ = 0;
    u32 owner_ = 0;
};

itimerspec inMicroseconds(u32 latency, u32 period)
{
    return {{time_t(period / 1000000), long(period % 1000000) * 1000},
            {time_t(latency / 1000000), long(latency % 1000000) * 1000}};
}
itimerspec inSeconds(u32 latency, u32 period)
{
    return {{time_t(period), 0}, {time_t(latency), 0}};
}

EAaSysTimeRetVal create(TAaSysTimerId* timerIdPtr, EAaTimerType kind, itimerspec times,
                        std::variant<AaTimerMessage, AaTimerCallback> work)
{
    const u32 thread = aaTimerThread(kind);
    if (thread == 0) {
        report("createTimer: Timer handler process is not created", __LINE__);
        return EAaSysTimeRetVal_Error;
    }
    if (times.it_value.tv_sec == 0 && times.it_value.tv_nsec == 0)
        times.it_value.tv_nsec = 1; // expires at once; 0 would disarm it

    std::unique_ptr<SAaTimer> timer(new (std::nothrow) SAaTimer);
    if (!timer) {
        AaErrorExceptionRaise(EAaErrorFatality_Fatal, aaCodeTime, nullptr, 0,
                              "createTimer: AaMemAlloc return GLO_NULL ", __FILE__, __LINE__);
        return EAaSysTimeRetVal_Error;
    }
    timer->times = times;
    timer->work = std::move(work);
    const TAaSysTimerId id = timer->id = aaTimerTable.allocate();
    if (id == 0) {
        report("AaSysTime_TimersContainer_AllocTimerId: No free timerIds available", __LINE__);
        return EAaSysTimeRetVal_Error;
    }
    sigevent event = {};
    event.sigev_notify = SIGEV_THREAD_ID;
    event.sigev_signo = aaTimerSignal(kind);
    event.sigev_value.sival_int = int(id);
    event._sigev_un._tid = pid_t(thread);
    if (timer_create(CLOCK_MONOTONIC, &event, &timer->posixTimer) != 0) {
        const int error = errno;
        {
            std::lock_guard lock(aaTimerTable.lock);
            aaTimerTable.release(id);
        }
        report("createTimer: timer_create failed: ", __LINE__, error);
        return EAaSysTimeRetVal_Error;
    }

    int error;
    {
        // The lock delays the first expiry until everything is set, including the caller's variable.
        std::lock_guard lock(aaTimerTable.lock);
        const TAaSysTimerId before = std::exchange(*timerIdPtr, id);
        aaTimerTable.add(timer.get());
        error = timer->arm();
        if (error == 0) {
            timer.release();
            return EAaSysTimeRetVal_NoError;
        }
        aaTimerTable.release(id);
        *timerIdPtr = before;
    }
    timer_delete(timer->posixTimer);
    report("createTimer: timer_settime failed: ", __LINE__, error);
    return EAaSysTimeRetVal_Error;
}

EAaSysTimeRetVal createMessageTimer(const char* function, TAaSysTimerId* timerIdPtr, const itimerspec& times,
                                    void* message)
{
    if (!timerIdPtr || !message) {
        print.wrn("%s: Invalid timerIdPtr or messagePtr", function);
        return EAaSysTimeRetVal_InvalidParameter;
    }
    if (AaSysComMsgGetSender(message) == 0) {
        print.wrn("%s: Sender of message missing", function);
        return EAaSysTimeRetVal_InvalidParameter;
    }
    return create(timerIdPtr, EAaTimerType_Message, times,
                  AaTimerMessage{message, AaSysComMsgGetOwner(message)});
}

EAaSysTimeRetVal createCallbackTimer(const char* function, TAaSysTimerId* timerIdPtr, const itimerspec& times,
                                     u32 priority, TAaSysTimerCallback callback, void* parameter, u32 size)
{
    const char* fault = nullptr;
    if (!timerIdPtr || !callback)
        fault = "%s: Invalid timerIdPtr or function pointer";
    else if (size != 0 && !parameter)
        fault = "%s: sizeOfParam != 0 and funcParamPtr is GLO_NULL";
    else if (priority >= std::size(euPriorities))
        fault = "%s: Invalid priority";
    if (fault) {
        print.wrn(fault, function);
        return EAaSysTimeRetVal_InvalidParameter;
    }
    AaTimerCallback work{callback, parameter, size, nullptr, euPriorities[priority], {}};
    if (size != 0) {
        work.copy.reset(new (std::nothrow) u8[size]);
        if (!work.copy) {
            report("createTimer: AaSysTime_setTimerData failed", __LINE__);
            return EAaSysTimeRetVal_Error;
        }
        work.parameter = memcpy(work.copy.get(), parameter, size);
    }
    AaProEuGetNameCurrent(work.creator, sizeof work.creator);
    return create(timerIdPtr, EAaTimerType_Callback, times, std::move(work));
}

} // namespace

EAaSysTimeRetVal AaSysTimermCreate(TAaSysTimerId* timerIdPtr, TAaMicroSecond latency, TAaMicroSecond period,
                                   void* messagePtr)
{
    print.dbg("%s: called with latency = %u usec and period = %u usec", __func__, latency, period);
    return createMessageTimer(__func__, timerIdPtr, inMicroseconds(latency, period), messagePtr);
}

EAaSysTimeRetVal AaSysTimermCreateLong(TAaSysTimerId* timerIdPtr, u32 latencySeconds, u32 periodSeconds,
                                       void* messagePtr)
{
    return createMessageTimer(__func__, timerIdPtr, inSeconds(latencySeconds, periodSeconds), messagePtr);
}

EAaSysTimeRetVal AaSysTimercCreate(TAaSysTimerId* timerIdPtr, TAaMicroSecond latency, TAaMicroSecond period,
                                   u32 priority, TAaSysTimerCallback funcPtr, void* funcParamPtr,
                                   u32 sizeOfParam)
{
    return createCallbackTimer(__func__, timerIdPtr, inMicroseconds(latency, period), priority, funcPtr,
                               funcParamPtr, sizeOfParam);
}

EAaSysTimeRetVal AaSysTimercCreateLong(TAaSysTimerId* timerIdPtr, u32 latencySeconds, u32 periodSeconds,
                                       u32 priority, TAaSysTimerCallback funcPtr, void* funcParamPtr,
                                       u32 sizeOfParam)
{
    return createCallbackTimer(__func__, timerIdPtr, inSeconds(latencySeconds, periodSeconds), priority,
                               funcPtr, funcParamPtr, sizeOfParam);
}

EAaSysTimeRetVal AaSysTimerDelete(TAaSysTimerId timerId)
{
    std::unique_ptr<SAaTimer> timer;
    MessageNote note;
    {
        std::lock_guard lock(aaTimerTable.lock);
        if (SAaTimer* found = aaTimerTable.find(timerId)) {
            timer = aaTimerTable.remove(found);
            if (const auto* work = std::get_if<AaTimerMessage>(&timer->work)) {
                if (void* message = aaTimerTakeMessage(*work)) {
                    note = MessageNote(message, work->owner);
                    AaSysComMsgDestroy(&message);
                }
            }
        }
    }
    note.print("%s():TimerID:%u, MsgID:0x%x, Msg ptr: %p, message owner euId = 0x%x, current euId = 0x%x",
               __func__, timerId);
    if (!timer) {
        print.dbg("%s: No timer %d found", __func__, timerId);
        return EAaSysTimeRetVal_Error;
    }
    if (timer_delete(timer->posixTimer) != 0) {
        report("AaSysTimerDelete: timer_delete fails: ", __LINE__, errno);
        return EAaSysTimeRetVal_Error;
    }
    return EAaSysTimeRetVal_NoError;
}

void* AaSysTimermDelete(TAaSysTimerId timerId)
{
    std::unique_ptr<SAaTimer> timer;
    void* message = nullptr;
    MessageNote note;
    {
        std::unique_lock lock(aaTimerTable.lock);
        SAaTimer* found = aaTimerTable.find(timerId);
        if (!found) {
            lock.unlock();
            print.dbg("%s: timer %d not found.", __func__, timerId);
            return nullptr;
        }
        const auto* work = std::get_if<AaTimerMessage>(&found->work);
        if (!work) {
            lock.unlock();
            report("AaSysTimermDelete: This is not a message timer", __LINE__);
            return nullptr;
        }
        message = aaTimerTakeMessage(*work);
        if (message)
            note = MessageNote(message, work->owner);
        timer = aaTimerTable.remove(found);
    }
    note.print("%s: Deleting TimerID:%u, MsgID:0x%x, Msgptr that will be saved: %p, message owner euId = "
               "0x%x, current euId = 0x%x",
               __func__, timerId);
    if (const u32 caller = AaProEuCurrent(); message && note.owner() != caller)
        print.dbg("%s: Changed message %p owner from 0x%x to 0x%x", __func__, message, note.owner(), caller);
    if (timer_delete(timer->posixTimer) != 0)
        report("AaSysTimermDelete: timer_delete fails: ", __LINE__, errno);
    return message;
}

EAaSysTimeRetVal AaSysTimerReset(TAaSysTimerId timerId, TAaMicroSecond latency)
{
    print.dbg("%s(timerId=%d, latency=%d)", __func__, timerId, latency);
    int error;
    {
        std::unique_lock lock(aaTimerTable.lock);
        SAaTimer* timer = aaTimerTable.find(timerId);
        if (!timer) {
            lock.unlock();
            print.wrn("%s: timer not found", __func__);
            return EAaSysTimeRetVal_InvalidParameter;
        }
        timer->times.it_value = inMicroseconds(latency, 0).it_value;
        error = timer->arm();
    }
    if (error != 0) {
        report("AaSysTimerReset: timer_settime fails: ", __LINE__, error);
        return EAaSysTimeRetVal_Error;
    }
    return EAaSysTimeRetVal_NoError;
}

EAaSysTimeRetVal AaSysTimerGetTime(TAaSysTimerId timerId, u32* latencyPtr)
{
    if (!latencyPtr) {
        print.wrn("%s: latency ptr is GLO_NULL", __func__);
        return EAaSysTimeRetVal_Error;
    }
    itimerspec left;
    int result;
    {
        std::unique_lock lock(aaTimerTable.lock);
        const SAaTimer* timer = aaTimerTable.find(timerId);
        if (!timer) {
            lock.unlock();
            print.inf("%s: No timer %d found", __func__, timerId);
            return EAaSysTimeRetVal_Error;
        }
        result = timer_gettime(timer->posixTimer, &left);
    }
    if (result != 0) {
        print.wrn("%s: timer_gettime() returned %d", __func__, result);
        return EAaSysTimeRetVal_Error;
    }
    const u64 microseconds = u64(left.it_value.tv_sec) * 1000000 + u64(left.it_value.tv_nsec) / 1000;
    *latencyPtr = u32(std::min<u64>(microseconds, 0xFFFFFFFF));
    return EAaSysTimeRetVal_NoError;
}
