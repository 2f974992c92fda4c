// Receiving. Every receive call handles two messages itself. It forwards echo-route requests. The shutdown
// message ends the calling thread, unless it is the process's first one. This unwinds the caller's stack, so
// no function here is noexcept.
#include "AaClock.h"
#include "AaRTOSApi.h"
#include "AaReport.h"
#include "AaSysComAsk.h"
#include "AaSysComInternal.h"
#include "AaSysTime.h"
#include "IPC.h"
#include "Print.h"
#include <algorithm>
#include <memory>
#include <new>

namespace {

// Creates the queue of the calling thread if it has none yet. A failure is only logged, and the
// caller goes on to its receive call.
void ensureQueue(const char* function)
{
    if (AaSysComMsgQueueExists()) [[likely]]
        return;
    userPrint.wrn("Implicit creation of message queue performed; please avoid this by calling "
                  "AaSysComMsgQueueCreate()");
    if (!AaSysComMsgQueueCreate())
        userPrint.wrn("Implicit creation of message queue FAILED; further message transfer will fail!");
}

// The caller's filter, with the two messages added that must always arrive.
class Filter {
public:
    // The first word of a filter is the count and the ids follow. {2, A, B} becomes {4, A, B,
    // echo-route request, shutdown}. The object must stay where it was built, because words_ may
    // point into its own few_.
    explicit Filter(const u16* filter) : words_(filter)
    {
        // With the two added ids the count is at most 32767, which still fits a positive i16. A
        // larger one would turn negative and change the meaning of the filter.
        constexpr i16 most = 32765;
        const i16 count = filter ? i16(filter[0]) : 0;
        if (count <= 0)
            return; // "everything" and "all except" need no additions
        const u32 kept = u32(std::min(count, most));
        u16* copy = few_;
        // Up to 13 ids fit into few_ together with the count and the two additions. Longer lists
        // need the heap.
        if (kept + 3 > std::size(few_)) {
            many_.reset(new (std::nothrow) u16[kept + 3]);
            copy = many_.get();
        }
        words_ = copy;
        // words() is then null, which the caller must check, because wait() takes a null filter as
        // "receive everything".
        if (!copy)
            return;
        copy[0] = u16(kept + 2);
        std::copy_n(filter + 1, kept, copy + 1);
        copy[kept + 1] = AASYSCOM_ECHO_ROUTE_REQ_MSG;
        copy[kept + 2] = AASYSCOM_EU_SHUTDOWN_MSG;
    }
    const u16* words() const { return words_; } // NULL: everything, or no memory

private:
    const u16* words_;
    u16 few_[16];
    std::unique_ptr<u16[]> many_;
};

// A time-out for several waits together.
class Timeout {
public:
    explicit Timeout(u32 microseconds) : total_(microseconds)
    {
        if (total_ && !forever())
            start_ = aaNow();
    }
    bool forever() const { return total_ == AASYSCOM_WAIT_FOREVER; }
    // The time left, in milliseconds.
    u32 milliseconds(bool first) const
    {
        u32 left = total_;
        // The clock counts nanoseconds, so this subtracts the microseconds used so far. The
        // minimum stops at zero instead of wrapping to a very long wait.
        if (!first && total_)
            left -= u32(std::min<u64>(left, (aaNow() - start_) / 1000));
        // Rounds to the nearest millisecond, with exactly half going down: 1500 gives 1, 1501
        // gives 2, and 500 gives 0, which does not wait.
        return left / 1000 + (left % 1000 > 500 && left < 0xFFFF0000u);
    }

private:
    const u32 total_;
    u64 start_ = 0;
};

void* wait(const Timeout& timeout, const u16* filter, bool first)
{
    u32 size;
    if (timeout.forever()) {
        aaSysComCount(AaSysComStatistic_ReceiveInfinite);
        return filter ? IPC_receiveSelective(filter, &size) : IPC_receive(&size);
    }
    aaSysComCount(AaSysComStatistic_ReceiveTimeout);
    const u32 milliseconds = timeout.milliseconds(first);
    return filter ? IPC_receiveSelectiveWithTimeout(milliseconds, filter, &size)
                  : IPC_receiveWithTimeout(milliseconds, &size);
}

// True if the message was such a request and went on to its next receiver.
bool passEchoRoute(void** message, const char* function)
{
    // Requests addressed to the echo CPID itself have arrived, so they go to the caller like other
    // messages.
    if (aaMsg::id(*message) != AASYSCOM_ECHO_ROUTE_REQ_MSG ||
        aaSysComCpid(aaMsg::receiver(*message)) == AASYSCOM_CONTROL_ECHO_CPID) [[likely]]
        return false;
    if (aaSysComFlags.warnAboutEchoRoutes.load(std::memory_order_relaxed))
        print.wrn("%s(): AASYSCOM_ECHO_ROUTE_REQ_MSG will not be supported anymore!", function);
    return AaSysComControlHandleEchoRouteReq(message);
}

// True if the message was for the process's first thread, which does not end but continues to wait.
bool endOnShutdown(void** message)
{
    // A thread with the cleanup flag set gets the shutdown message handed out like any other and
    // is not ended here.
    if (aaMsg::id(*message) != AASYSCOM_EU_SHUTDOWN_MSG || IPC_euCleanupFlagGet()) [[likely]]
        return false;
    if (AaProEuCurrent() == AaProEeCurrent()) {
        AaSysComMsgDestroy(message);
        return true;
    }
    // The sender is read here, before the message is dropped below.
    print.inf("Received shutdown msg from sicad:0x%x - deregister all cpids and exit thread",
              aaMsg::sender(*message));
    // The CPIDs are given up while the thread still runs. endThread() does not come back, so
    // nothing may be placed after it, and no value is returned on this path.
    AaSysComEuCpidsCleanup();
    aaSysComDrop(message, AaSysComDrop::Shutdown);
    AaRtos::endThread();
}

void noteReceived(void* message, const char* text)
{
    aaSysComTrace(AaSysComMsgEvent_Received, message);
    aaSysComCount(AaSysComStatistic_RxTotal);
    if (print.isOn()) [[unlikely]]
        AaSysComMsgHeaderPrint(Dbg, print.featureId, text, message);
}

// The common loop behind the receive functions with a time-out. Returns null when the wait brings
// no message. Otherwise the message belongs to the caller.
void* receive(u32 microseconds, const u16* filter, const char* function)
{
    // Loaded once, so that the start and the end of this call are measured with the same functions
    // even if the pointer changes during the wait.
    const AaSysComReceiveTiming* timing = aaSysComReceiveTiming.load(std::memory_order_acquire);
    const u64 start = timing ? timing->ticks() : 0;
    const Timeout timeout(microseconds);
    void* message;
    // Each later turn waits only for the time that is left, so messages handled here do not
    // prolong the time-out. With a time-out of 0, the loop goes on until it finds an acceptable
    // message or the queue has none to give.
    for (bool first = true;; first = false) {
        message = wait(timeout, filter, first);
        if (timing) [[unlikely]]
            timing->fromTransport(start, message, function);
        if (!message)
            break;
        AaSysComSetPmTimestamp(message, 4);
        noteReceived(message, "Received: ");
        // The order matters. The first two calls return true when they have taken the message, and
        // the && then keeps the next check from touching it.
        if (!passEchoRoute(&message, function) && !endOnShutdown(&message) &&
            AaSysComCheckMsgStandardOrAllowed(&message, function)) [[likely]]
            break; // a refused message does not end the wait: any process can send one
    }
    if (timing) [[unlikely]]
        timing->done(start, message, function);
    return message;
}

// Each output may be null and is then skipped. Without a message, the queueing time is 0, but the
// queue length and the pool usage are still filled in.
void fillQueueInfo(void* message, u32* queueingTime, u32* queueLength, u32* poolUsage, const char* function)
{
    if (queueingTime)
        *queueingTime = message ? u32(AaSysTime64ScaleToLogicalTime(IPC_msgQueueingTimeGet(message),
                                                                    EAaSysTimeScale_Microseconds))
                                : 0;
    if (queueLength) {
        const u32 euId = AaProEuCurrent();
        *queueLength = IPC_msgQueueLengthGet(euId);
        // This value means that there is no queue. Callers get 0 instead, so they cannot take it
        // for a huge backlog.
        if (*queueLength == 0xFFFFFFFF) {
            *queueLength = 0;
            print.wrn("%s: Queue for euId = %d not found!", function, int(euId));
        }
    }
    if (poolUsage)
        *poolUsage = IPC_msgPoolUsageGet();
}

} // namespace

void* AaSysComMsgReceive(u32 timeout)
{
    ensureQueue(__func__);
    aaSysComCount(AaSysComStatistic_Receive);
    return receive(timeout, nullptr, __func__);
}

void* AaSysComMsgReceiveSelective(u32 timeout, const u16* filter)
{
    ensureQueue(__func__);
    // Returns at once, without waiting for the time-out.
    if (!filter) {
        print.wrn("AaSysComMsgReceiveSelective(): messageIdFilter is NULL");
        return nullptr;
    }
    const Filter extended(filter);
    // The caller's filter was not null, so this can only mean that there was no memory for the
    // longer copy.
    if (!extended.words())
        return nullptr;
    aaSysComCount(AaSysComStatistic_ReceiveSelective);
    return receive(timeout, extended.words(), __func__);
}

// Waits for the given ids only. Unlike Filter, it does not add echo-route requests, so these stay
// in the queue meanwhile. It creates no queue either.
void* aaSysComReceiveOnly(u32 timeout, std::span<const TAaSysComMsgId> ids)
{
    u16 filter[1 + aaSysComMostAnswerIds + 1];
    // The array has a fixed size, so ids beyond aaSysComMostAnswerIds are ignored.
    u16 count = u16(std::min(ids.size(), aaSysComMostAnswerIds));
    std::copy_n(ids.begin(), count, filter + 1);
    // Two ids fill places 1 and 2, the shutdown id goes to place 3, and the count in place 0
    // becomes 3.
    if (!IPC_euCleanupFlagGet()) // without this flag, an EU ends in any receive call
        filter[++count] = AASYSCOM_EU_SHUTDOWN_MSG;
    filter[0] = count;
    aaSysComCount(AaSysComStatistic_ReceiveSelective);
    return receive(timeout, filter, "AaSysComMsgReceiveSelective");
}

// The outputs may be null, and after a time-out none of them is written.
void* AaSysComMsgReceiveX(void** payload, u16* payloadSize, u16* id, u32* sender, u32* receiver, u32 timeout)
{
    void* message = AaSysComMsgReceive(timeout);
    if (!message)
        return nullptr;
    if (payload)
        *payload = AaSysComMsgGetPayload(message);
    if (payloadSize) {
        // The size output has only 16 bits. A large message is still returned, with size 0, and
        // its real size appears in the report.
        const bool large = aaMsg::isLarge(message);
        *payloadSize = large ? 0 : u16(aaMsg::payloadSize(message));
        if (large)
            AaSysComRaiseNonFatal(
                aaCodeSysComUnsupported,
                "%s(): received large message, returning payload size zero, id=0x%04X, rcv=0x%08X, "
                "snd=0x%08X, actual payload size=%u",
                __func__, aaMsg::id(message), aaMsg::receiver(message), aaMsg::sender(message),
                AaSysComMsgGetPayloadSizeExt(message));
    }
    if (id)
        *id = aaMsg::id(message);
    if (sender)
        *sender = aaMsg::sender(message);
    if (receiver)
        *receiver = aaMsg::receiver(message);
    return message;
}

void* AaSysComMsgReceiveWithQueueInfo(u32 timeout, u32* queueingTime, u32* queueLength, u32* poolUsage)
{
    // The figures are read after the wait, so they show the state once this message has been
    // taken.
    void* message = AaSysComMsgReceive(timeout);
    fillQueueInfo(message, queueingTime, queueLength, poolUsage, __func__);
    return message;
}

void* AaSysComMsgReceiveSelectiveWithQueueInfo(u32 timeout, const u16* filter, u32* queueingTime,
                                               u32* queueLength, u32* poolUsage)
{
    void* message = AaSysComMsgReceiveSelective(timeout, filter);
    fillQueueInfo(message, queueingTime, queueLength, poolUsage, __func__);
    return message;
}

void* AaSysComMsgReceiveFromEu(u32 euId)
{
    if (!AaSysComMsgQueueExists()) {
        userPrint.in(__func__).wrn(
            "Implicit creation of message queue performed; please avoid this by calling "
            "AaSysComMsgQueueCreate()");
        if (!AaSysComMsgQueueCreate())
            userPrint.in(__func__).err(
                "Implicit creation of message queue FAILED; further message transfer will fail!");
    }
    u32 size;
    // This takes one message without the loop of receive(), so a refused one gives null and not
    // another wait.
    void* message = IPC_receiveFrom(euId, &size);
    if (!message)
        return nullptr;
    noteReceived(message, "TakenFrom: ");
    return AaSysComCheckMsgStandardOrAllowed(&message, __func__) ? message : nullptr;
}
