#include "AaClock.h"
#include "AaError.h"
#include "AaRTOSApi.h"
#include "AaReport.h"
#include "AaSysTime.h"
#include "Buffers.h"
#include "Inbox.h"
#include "Prefetch.h"
#include "Print.h"

using namespace AaRtos;

namespace {

constexpr const char* receiveName = "rtos_receive_message_impl";

bool takes(const u16* filter, const Message* message)
{
    i32 count = i16(filter[0]);
    if (count == 0)
        return true;
    u16 id = messageIdOf(message);
    bool listed = false;
    for (i32 i = 1; i <= std::abs(count) && !listed; ++i)
        listed = filter[i] == id;
    return listed == (count > 0);
}

u32 stateOf(const u16* filter)
{
    return filter[0] == 0 ? 1 : i16(filter[0]) > 0 ? 2 : 3;
}

// Clears the slot's receive state when the call ends, also if the thread ends in it.
struct ReceiveState {
    Slot& slot;
    ~ReceiveState() { slot.receiveState = 0; }
};

// How far the receiver has searched its queue. It continues there, unless another thread has taken a message
// meanwhile.
struct Place {
    u32 last = noOffset;
    u16 removals = 0;
};

// Returns the first message that passes the filter, or NULL. The search ends at a damaged message, which is
// returned in `broken`.
Message* find(const Slot& slot, const u16* filter, Place& place, Message*& broken)
{
    bool known = place.last != noOffset && place.removals == slot.removals;
    u32 offset = known ? messageAt(place.last)->next : slot.queueHead;
    for (; offset != noOffset; offset = messageAt(offset)->next) {
        Message* message = messageAt(offset);
        if (!intact(message)) {
            broken = message;
            return nullptr;
        }
        if (takes(filter, message))
            return message;
    }
    place = {slot.queueTail, slot.removals};
    return nullptr;
}

// Like find, but also searches the inbox if the queue has no such message.
Message* findOrCollect(Slot& slot, const u16* filter, Place& place, Message*& broken, bool& tooLong)
{
    Message* message = find(slot, filter, place, broken);
    if (message != nullptr || broken != nullptr || inboxEmpty(slot))
        return message;
    tooLong = collect(slot);
    return find(slot, filter, place, broken);
}

void reportBroken(Message* message)
{
    rtos_report_corrupted_message(message, "receive");
    AaErrorExceptionRaise(EAaErrorFatality_Fatal, aaCodeMessagePoolCorrupted, nullptr, 0,
                          "SIC message pool corruption detected", __FILE_NAME__, __LINE__);
}

void* handOver(Message* message, u32* size)
{
    *size = u32(message->size);
    record(message, Operation::Receive);
    closeBehindPayload(message);
    return payloadOf(message);
}

// A receiver first waits for a moment without sleeping. If the message is already on its way, this saves two
// system calls. A thread learns from its last waits whether this is worth it, so it costs a few microseconds
// at most, and nothing if messages are rare. If two threads exchange messages and both sleep each time, one
// of them now and then tries a longer wait, to find out whether they could do without sleeping. All times are
// in ns.
constexpr u32 usualWait = 5000;
constexpr u32 minSleepsToTry = 8, maxSleepsToTry = 256; // more after each try that changed nothing

// Returns true if a message came in time.
bool watch(const Slot& slot)
{
    ThreadState& me = thisThread;
    const bool trying = me.patience > usualWait;
    for (u64 end = AaTicks64Get() + me.patience; me.patience != 0 && AaTicks64Get() < end;)
        for (int look = 0; look < 32; ++look, aaPause())
            if (!inboxEmpty(slot)) {
                if (!trying)
                    me.sleepsToTry = minSleepsToTry;
                me.patience = usualWait;
                return true;
            }
    me.patience = trying ? 0 : me.patience / 2;
    return false;
}

void learnFromSleep(u64 time)
{
    // On a busy machine, waking a thread takes up to longestTry.
    constexpr u32 shortSleep = 1000000, longestTry = 200000;
    ThreadState& me = thisThread;
    me.shortSleeps = time < shortSleep ? me.shortSleeps + 1 : 0;
    if (severalProcessors && me.patience == 0 && me.shortSleeps >= std::max(me.sleepsToTry, minSleepsToTry)) {
        me.shortSleeps = 0;
        me.sleepsToTry = std::clamp(me.sleepsToTry * 2, minSleepsToTry, maxSleepsToTry);
        me.patience = std::clamp(u32(time), usualWait + 1, longestTry);
    }
}

// Sleeps until a sender wakes the slot's thread. This is a cancellation point. Returns false when the time is
// up, or on an error.
bool sleep(Slot& slot, const timespec* until)
{
    u64 start = AaTicks64Get();
    int result =
        until != nullptr ? sem_clockwait(&slot.wakeUp, CLOCK_MONOTONIC, until) : sem_wait(&slot.wakeUp);
    int error = result == 0 ? 0 : errno;
    learnFromSleep(AaTicks64Get() - start);
    if (error != 0 && error != EINTR && error != ETIMEDOUT)
        print.wrn("%s: condition wait failure, errno #%d (%s)", receiveName, error, strerrordesc_np(error));
    return error == 0 || error == EINTR;
}

// Makes senders wake the thread from now on. Returns false if a message has come already. Successive sleeps
// have different numbers, which are never 0.
bool announceSleep(Slot& slot)
{
    Inbox& inbox = inboxOf(slot);
    inbox.sleep = (inbox.sleeps += 2) | 1;
    if (inboxEmpty(slot))
        return true;
    inbox.sleep = 0;
    return false;
}

// Moves a message from the thread's queue to its owned list, and releases the lock.
void takeFound(SlotLock& lock, u32 rtosId, Message* message, bool longQueue)
{
    Slot& slot = rtos_core->eus[rtosId];
    if (message->next != noOffset)
        eachLine(messageAt(message->next), messageAt(message->next)->size,
                 [](const void* line) { __builtin_prefetch(line); });
    bool normal = removeFromQueue(slot, message);
    message->owner = rtosId;
    bool longOwned = addToOwned(slot, message);
    lock.unlock();
    if (longQueue)
        reportLongQueue(rtosId);
    if (normal)
        reportNormalQueue(rtosId);
    if (longOwned)
        reportLongOwned(rtosId);
}

void* receiveOwn(const u16* filter, u32* size, const timespec* until, bool mayWait)
{
    const u32 rtosId = thisThread.rtosId;
    Slot& slot = rtos_core->eus[rtosId];
    const ReceiveState end{slot};
    Place place;
    for (bool awake = thisThread.patience != 0, woken = false;;) {
        Message* broken = nullptr;
        bool longQueue = false, asleep = false;
        u16 removals = place.removals;
        {
            SlotLock lock(rtosId);
            if (!isOpen(rtosId) || eeShutdownFlag == 2)
                break;
            if (Message* message = findOrCollect(slot, filter, place, broken, longQueue)) {
                takeFound(lock, rtosId, message, longQueue);
                return handOver(message, size);
            }
            if (mayWait)
                slot.receiveState = stateOf(filter);
            asleep = mayWait && !awake && announceSleep(slot);
        }
        if (broken != nullptr)
            reportBroken(broken);
        if (woken && removals != place.removals)
            print.wrn("%s: message was stolen from the queue", receiveName);
        if (!mayWait) {
            *size = 0;
            return nullptr;
        }
        woken = asleep;
        if (asleep && eeShutdownFlag != 2)
            mayWait = sleep(slot, until); // false: look once more
        awake = asleep ? thisThread.patience != 0 : watch(slot);
        // Messages that don't pass the filter can keep the thread from sleeping, so the time is also checked
        // here.
        if (until != nullptr && filter[0] != 0 && aaNow() >= aaNanoseconds(*until))
            mayWait = false;
    }
    print.inf("%s: application is being terminated..., euId = %u", receiveName, thisThread.euId);
    rtos_check_shutdown();
    return nullptr;
}

void reportNoQueue()
{
    aaReport(aaCodeSysComUnsupported,
             "Receive message operation not supported from posix threads, nor threads not "
             "registered with AaSysCom");
}

bool mayReceive()
{
    if (blocked(receiveName))
        return false;
    const ThreadState& me = thisThread;
    if (me.rtosId == 0) {
        reportNoQueue();
        return false;
    }
    if (rtos_core->eus[me.rtosId].euId == me.euId)
        return true;
    print.wrn("%s: IPC is blocked, rtosid=%d, euid=0x%x", receiveName, i32(me.rtosId), me.euId);
    AaSysTimeSleep(2, EAaSysTimeScale_Seconds);
    return false;
}

} // namespace

void* RTOS_receive(const u16* filter, u32* size)
{
    return mayReceive() ? receiveOwn(filter, size, nullptr, true) : nullptr;
}

void* RTOS_receiveWithTimeout(u32 timeout, const u16* filter, u32* size)
{
    if (!mayReceive())
        return nullptr;
    if (timeout == 0)
        return receiveOwn(filter, size, nullptr, false);
    timespec until = aaDeadline(timeout);
    return receiveOwn(filter, size, &until, true);
}

void* RTOS_receiveFrom(u32 euId, const u16* filter, u32* size)
{
    if (!mayReceive())
        return nullptr;
    const u32 from = rtos_get_rtos_id(euId);
    if (from == 0) {
        reportNoQueue();
        return nullptr;
    }
    if (from == thisThread.rtosId)
        return receiveOwn(filter, size, nullptr, false);
    Message *message, *broken = nullptr;
    bool normal = false, longQueue = false;
    {
        Slot& slot = rtos_core->eus[from];
        SlotLock lock(from);
        if (!isOpen(from) || slot.euId != euId) {
            lock.unlock();
            print.wrn(
                "%s: Thread (rtosId=0x%x, euId=0x%x, name=%-.14s) starts a message receive operation but "
                "is being terminated!",
                receiveName, from, euId, slot.euName);
            return nullptr;
        }
        Place place;
        message = findOrCollect(slot, filter, place, broken, longQueue);
        if (message != nullptr) {
            carry(message);
            ++slot.removals;
            normal = removeFromQueue(slot, message);
        }
    }
    if (broken != nullptr)
        reportBroken(broken);
    if (longQueue)
        reportLongQueue(from);
    if (normal)
        reportNormalQueue(from);
    if (message == nullptr) {
        *size = 0;
        return nullptr;
    }
    own(message);
    return handOver(message, size);
}
