/*
 * Gives a thread its slot in the node's table when it creates a message queue, and takes the slot
 * back when the queue is destroyed. RTOS_msgQueueCreate gets a free id, fills in the slot, opens
 * the queue under the slot's lock and enters the id in the map from EU ids last. Closing marks the
 * queue as closed first, then empties it, clears the map entry and returns the id. A slot's thread
 * field holds a pthread_t, 0 or the mark of cancelThread, and beingCancelled keeps the handle
 * valid while it is used.
 */
#include "Threads.h"

#include "AaError.h"
#include "AaGpuIdFifo.h"
#include "AaRTOSApi.h"
#include "AaRarely.h"
#include "AaReport.h"
#include "AaSignalStack.h"
#include "AaSysTime.h"
#include "AaWire.h"
#include "Buffers.h"
#include "Inbox.h"
#include "Print.h"
#include <cstring>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

using namespace AaRtos;

namespace {

// When a thread ends without destroying its queue, this removes its pthread_t from the slot, because the
// kernel lists a thread for a moment longer than its pthread_t is valid. During a stop, it also keeps the
// thread's messages: otherwise, the next clean-up of another process frees them. A signal handler that calls
// exit() also runs this, perhaps while its thread holds a lock.
struct HandleInSlot {
    ~HandleInSlot()
    {
        const u32 rtosId = thisThread.rtosId;
        if (rtosId == 0)
            return;
        u64 own = u64(pthread_self()); // a cancelled thread stays marked, so that a stop waits for its end
        // Must come before the wait below. cancelThread stores beingCancelled before it reads the
        // handle, so either it finds 0 here, or the loop sees its mark and keeps the thread alive
        // until pthread_cancel has returned.
        std::atomic_ref(rtos_core->eus[rtosId].thread).compare_exchange_strong(own, 0);
        const AaCancelGuard whole;
        while (beingCancelled == rtosId)
            usleep(100);
        if (eeShutdownFlag != 0 && !rtos_isInterrupted())
            keepMessagesWithoutQueue();
    }
};

// Returns 0 if no slot is free, or if the process stops.
u32 takeSlot(u32 euId, u32 threadStart)
{
    // Taken before the flag is read: the stop holds this lock while it ends threads, so no slot is
    // handed out in the middle of that. FreeIdsLock is always the inner one of the two, here and
    // in closeSlot.
    AaMutexLock noStop(msgQueueCleanupLock);
    if (eeShutdownFlag == 2)
        return 0;
    FreeIdsLock lock;
    u32 id = AaGpuEuIdFifo_Alloc(freeIds());
    if (id == 0)
        return 0;
    Slot& slot = rtos_core->eus[id];
    slot.eeId = thisProcess.id;
    slot.process = thisProcess.word;
    slot.threadStart = threadStart;
    slot.threadId = euId;
    std::atomic_ref(slot.thread) = u64(pthread_self());
    slot.zombie = 0;
    // A non-zero EU id marks the slot as used, so it is written last, and the fence keeps the
    // fields above from appearing after it.
    std::atomic_thread_fence(std::memory_order_release);
    slot.euId = euId;
    return id;
}

// Cleans up if no slot is free. Prints an error and returns 0 if all are in use.
u32 findSlot(u32 euId)
{
    const u32 threadStart = u32(aaThreadStartTime(thisProcess.id, euId));
    u32 rtosId = takeSlot(euId, threadStart);
    if (rtosId != 0 || eeShutdownFlag == 2)
        return rtosId;
    rtos_cleanup_zombie_eus(1);
    // Several threads may look for a slot at once, but only one of them cleans up after a dead thread. So
    // wait while a slot is being closed.
    const auto isAnyClosing = [] {
        return std::ranges::any_of(rtos_core->eus, [](const Slot& slot) {
            return slot.euId != 0 && !isOpen(u32(&slot - rtos_core->eus));
        });
    };
    // Tries for about a second, in steps of 1 ms. Whether a slot is closing is checked before the
    // attempt: if it were checked afterwards, a slot that became free in between would be missed,
    // and the loop would give up although an id is available.
    for (int patience = 1000;; --patience) {
        const bool mayWait = patience != 0 && isAnyClosing();
        rtosId = takeSlot(euId, threadStart);
        if (rtosId != 0 || eeShutdownFlag == 2)
            return rtosId;
        if (!mayWait)
            break;
        usleep(1000);
    }
    print.err("%s: Failed to create new message queue, no free IDs", "RTOS_msgQueueCreate");
    static constinit AaRarely lists;
    if (lists.count() != 0) {
        // takeSlot has released its locks by now, so this mutex is taken alone, as the lock order
        // demands.
        AnalyserLock lock;
        rtos_print_all_processes(0);
    }
    return 0;
}

// Cancellation is how cancelThread ends a thread. The deferred type lets it act only at
// cancellation points, such as the pthread_testcancel in blocked, and not halfway through a change
// to a list. A failure is only logged, and the queue is created anyway.
void makeCancellable(u32 euId)
{
    if (int error = pthread_setcancelstate(PTHREAD_CANCEL_ENABLE, nullptr); error != 0)
        print.wrn("%s: unable to set EU: 0x%x cancelible, errno #%d (%s", "RTOS_msgQueueCreate", euId, error,
                  strerrordesc_np(error));
    if (int error = pthread_setcanceltype(PTHREAD_CANCEL_DEFERRED, nullptr); error != 0)
        print.wrn("%s: unable to set EU: 0x%x cancel type, errno #%d (%s", "RTOS_msgQueueCreate", euId, error,
                  strerrordesc_np(error));
}

void setCallbacks(Slot& slot, const TIpcMsgCleanup* cleanups, u32 count)
{
    // closeSlot resets the count but not the entries, so the callbacks of the slot's former owner
    // may still be here.
    std::memset(slot.callbacks, 0, sizeof slot.callbacks);
    slot.callbackCount = 0;
    if (cleanups == nullptr || count == 0) {
        print.in(__func__).dbg("no message cleanup callbacks were provided");
        return;
    }
    if (count > maxCallbacks) {
        print.wrn("%s: unable to set %u callbacks. Max allowed are %u", "RTOS_msgQueueCreate", count,
                  maxCallbacks);
        count = maxCallbacks;
    }
    for (u32 i = 0; i < count; ++i)
        slot.callbacks[i] = {cleanups[i], cleanupMagic, 0};
    slot.callbackCount = u16(count);
    print.in(__func__).dbg("set %u message cleanup callbacks", count);
}

// Stores class 0 for SCHED_FIFO, 1 for SCHED_OTHER and 7 for other policies; if the query fails,
// class 1 with priority 0 remains. For example, a SCHED_FIFO thread with priority 50 is later
// listed as "RT" and 50, but a SCHED_RR thread as "-" and 0.
void setScheduling(Slot& slot)
{
    int policy = 0;
    sched_param parameter{};
    slot.schedulingClass = 1;
    slot.priority = 0;
    if (pthread_getschedparam(pthread_self(), &policy, &parameter) != 0) {
        print.wrn("%s: pthread_getschedparam failed - using default policy and prio!", "RTOS_msgQueueCreate");
    } else {
        slot.schedulingClass = policy == SCHED_FIFO ? 0 : policy == SCHED_OTHER ? 1 : 7;
        slot.priority = u32(parameter.sched_priority);
    }
    // Linux keeps a nice value per thread and accepts a thread id here.
    slot.nice = getpriority(PRIO_PROCESS, slot.threadId);
}

// Sets up an empty queue in a slot that takeSlot has reserved. usage changes to 0 under the same
// lock as the lists, so whoever takes the lock finds either a closed slot or a complete queue. The
// semaphore is shared between processes, because a sender may live in another one.
void openQueue(u32 rtosId)
{
    Slot& slot = rtos_core->eus[rtosId];
    SlotLock lock(rtosId);
    sem_init(&slot.wakeUp, 1, 0);
    inboxOf(slot).sleep = 0;
    slot.queueHead = slot.ownedHead = noOffset;
    slot.queueTail = noOffset;
    slot.queueLength = 0;
    slot.removals = 0;
    slot.ownedLength = 0;
    slot.queueWarningLimit = firstWarningLimit;
    slot.ownedWarningLimit = firstWarningLimit;
    slot.receiveState = 0;
    slot.cleanupFlag = 0;
    slot.poolAddress = u64(ipcMsgPool);
    rtos_core->usage[rtosId] = 0;
    openInbox(slot);
}

// Takes a message out of the slot: from its queue, or if this is empty, from its owned list. Returns NULL if
// there is none.
Message* takeAny(u32 rtosId)
{
    // The lock lasts for one message only, so that closeSlot can run the cleanup callback without
    // it. In both branches carry comes before the removal, so the message is at no time both
    // unlisted and uncarried.
    Slot& slot = rtos_core->eus[rtosId];
    SlotLock lock(rtosId);
    Message* message = nullptr;
    if (slot.queueHead != noOffset) {
        message = messageAt(slot.queueHead);
        carry(message);
        removeFromQueue(slot, message);
    } else if (slot.ownedHead != noOffset) {
        message = messageAt(slot.ownedHead);
        carry(message);
        removeFromOwned(slot, message);
    }
    return message;
}

// If the attributes cannot be read, the thread counts as joinable, so cancelThread spares it
// unless alsoJoinable is set.
bool isJoinable(pthread_t thread)
{
    int state = PTHREAD_CREATE_JOINABLE;
    if (pthread_attr_t attributes; pthread_getattr_np(thread, &attributes) == 0) {
        pthread_attr_getdetachstate(&attributes, &state);
        pthread_attr_destroy(&attributes);
    }
    return state == PTHREAD_CREATE_JOINABLE;
}

} // namespace

namespace AaRtos {

constinit std::mutex msgQueueCleanupLock;
std::atomic<u32> beingCancelled = 0;

// The compare-and-exchange lets one caller win: it replaces the handle by the mark and then
// cancels the thread. A slot that holds 0 or the mark is left alone, and the result is 0. Calls
// must not overlap in a process, because beingCancelled has room for one slot.
int cancelThread(u32 rtosId, bool alsoJoinable)
{
    beingCancelled = rtosId;
    std::atomic_ref handle(rtos_core->eus[rtosId].thread);
    u64 thread = handle;
    const bool isNew = thread > cancelled && (alsoJoinable || !isJoinable(pthread_t(thread))) &&
                       handle.compare_exchange_strong(thread, cancelled);
    const int error = isNew ? pthread_cancel(pthread_t(thread)) : 0;
    beingCancelled = 0;
    return error;
}

bool isCancelled(u32 rtosId)
{
    return rtosId != 0 && std::atomic_ref(rtos_core->eus[rtosId].thread) == cancelled;
}

void closeSlot(u32 rtosId, bool runCallbacks)
{
    Slot& slot = rtos_core->eus[rtosId];
    {
        // Closed before it is emptied: a sender that checks isOpen under this lock adds nothing
        // more, so the loop below comes to an end. collect runs in the same scope, before the
        // first message is taken.
        SlotLock lock(rtosId);
        rtos_core->usage[rtosId] = -1;
        collect(slot, true);
    }
    while (Message* message = takeAny(rtosId)) {
        if (!runCallbacks) {
            dropCarried(message);
            continue;
        }
        rtos_msg_cleanup(rtosId, message);
        releaseCarried(message);
    }
    // Done while the slot still has its EU id, which the lookup compares. The entry is cleared
    // only if it leads to this slot, because a newer queue may already be registered under the
    // same EU id.
    if (rtos_get_rtos_id(slot.euId) == rtosId)
        rtos_set_rtos_id(slot.euId, 0);
    FreeIdsLock lock;
    slot.euId = 0; // first, because it marks the other fields as valid
    std::atomic_thread_fence(std::memory_order_release);
    slot.eeId = 0;
    slot.callbackCount = 0;
    slot.cleanupFlag = 0;
    slot.zombie = 0;
    // The id goes back last and under the same lock, so takeSlot cannot hand out a slot that is
    // only half cleared.
    AaGpuEuIdFifo_Free(freeIds(), rtosId);
}

// An entry of the map may be out of date, so it counts only if the slot still names the same EU
// id. If the map leads from 1234 to slot 7, but slot 7 now belongs to 2000, the result is 0. Ids
// beyond the map are searched in the table, from slot 1, because 0 means none.
u32 rtos_get_rtos_id(u32 euId)
{
    if (euId == 0)
        return 0;
    if (euId < rtos_core->pidMax) {
        u32 id = __atomic_load_n(&rtosPidMapPtr[euId], __ATOMIC_RELAXED);
        return id < slotCount && rtos_core->eus[id].euId == euId ? id : 0;
    }
    print.wrn("%s: EE: 0x%x, euid: %u is out of range, max allowed value is %u", __func__, thisProcess.id,
              euId, rtos_core->pidMax);
    for (u32 id = 1; id < slotCount; ++id)
        if (rtos_core->eus[id].euId == euId)
            return id;
    return 0;
}

u32 processOfEu(u32 euId)
{
    const u32 rtosId = rtos_core == nullptr ? 0 : rtos_get_rtos_id(euId);
    return rtosId == 0 ? 0 : u32(rtos_core->eus[rtosId].eeId);
}

void rtos_set_rtos_id(u32 euId, u32 rtosId)
{
    // An id beyond the map is not stored; rtos_get_rtos_id then finds the slot by its search.
    if (euId < rtos_core->pidMax)
        __atomic_store_n(&rtosPidMapPtr[euId], rtosId, __ATOMIC_RELAXED);
    else
        print.wrn("%s: euid: %u is out of range, max allowed value is %u", __func__, euId, rtos_core->pidMax);
}

void rtos_print_all_processes(u32 mode)
{
    if (mode > 1) {
        print.err("%s: Unexpected output mode = %d", __func__, i32(mode));
        return;
    }
    printLine(mode, "List of alive EUs:");
    // The slots are read without their locks, so one that changes meanwhile may be shown with a
    // mix of old and new values.
    for (u32 id = 0; id < slotCount; ++id) {
        const Slot& slot = rtos_core->eus[id];
        if (slot.euId == 0)
            continue;
        printLine(mode,
                  "EU LIST #%04u: Eu %14.14s, Proc %14.14s, EuId 0x%04x, Pid %5.5d, Tid %5.5d, Sched type "
                  "%2.2s, Prio/nice %2d",
                  id, slot.euName, slot.eeName, u32(slot.euId), i32(slot.eeId), i32(slot.threadId),
                  RTOS_euSchedPolicyGet(id), RTOS_euPrioGet(id));
    }
}

} // namespace AaRtos

u32 RTOS_msgQueueCreate(const TIpcMsgCleanup* cleanups, u32 count)
{
    aaSignalStackSet();
    if (blocked(__func__))
        return 0;
    // Nothing uses this variable: passing its declaration registers the destructor that runs when
    // the thread ends.
    static thread_local HandleInSlot handle;
    const u32 euId = u32(gettid()), rtosId = findSlot(euId);
    if (rtosId == 0)
        return 0;
    ThreadState& me = thisThread;
    if (me.rtosId != 0) {
        print.wrn("%s: invalid usage - twice current=%u new=%u", __func__, me.rtosId, rtosId);
        AaErrorExceptionRaise(EAaErrorFatality_Fatal, aaCodeTransport, nullptr, 0, "invalid usage",
                              __FILE_NAME__, __LINE__);
    }
    // Set before cancellation is enabled, so that ~HandleInSlot finds the slot if the thread is
    // cancelled during the remaining steps.
    me.rtosId = rtosId;
    me.euId = euId;
    makeCancellable(euId);

    Slot& slot = rtos_core->eus[rtosId];
    setCallbacks(slot, cleanups, count);
    setScheduling(slot);
    char name[16] = "";
    pthread_getname_np(pthread_self(), name, sizeof name);
    aaCopyText(slot.euName, name);
    aaCopyText(slot.eeName, rtos_eeName);
    openQueue(rtosId);
    // Only now can others find the slot by its EU id, and they find an open queue.
    rtos_set_rtos_id(euId, rtosId);
    print.in(__func__).dbg("EE: 0x%x - %s, EU: 0x%x - %s, rtosId %u", thisProcess.id, slot.eeName, euId,
                           slot.euName, rtosId);
    return 1;
}

void RTOS_msgQueueDestroy()
{
    if (rtos_core == nullptr)
        return;
    // Held to the end, also while closeSlot runs the cleanup callbacks. So a callback must not
    // create or destroy a queue, which would lock this mutex again.
    AaMutexLock noStop(msgQueueCleanupLock);
    ThreadState& me = thisThread;
    const u32 rtosId = me.rtosId;
    if (rtosId == 0)
        return;
    if (eeShutdownFlag != 0)
        keepMessagesWithoutQueue(); // threads that the stop does not end may still write to them
    if (eeShutdownFlag == 2) {
        print.wrn("%s: the application is going down. Message queue will be cleaned up by the zombie cleaner",
                  __func__);
        // Remembered here, because rtosId becomes 0 below and isCancelled(0) is false.
        me.isEnding |= isCancelled(rtosId);
        rtos_core->eus[rtosId].zombie = 1;
    } else {
        print.in(__func__).dbg("EU name: %s, euid: %u, rtosid: %u", rtos_core->eus[rtosId].euName, me.euId,
                               rtosId);
        closeSlot(rtosId, true);
        print.in(__func__).dbg("EU queue with euid: %u, rtosid: %u was destroyed", me.euId, rtosId);
    }
    // With rtosId 0, ~HandleInSlot has nothing left to do for this queue.
    me.rtosId = me.euId = 0;
    me.cached = nullptr; // it was freed with the queue
}

void RTOS_EUCleanupNotify()
{
    // A thread that has announced its end is not ended by rtos_check_shutdown.
    thisThread.exitAnnounced = true;
}

// Has no effect in a thread without a queue. The flag lives in the slot, so it is reset when a
// queue is opened or closed.
void RTOS_euCleanupFlagSet(u32 flag)
{
    if (u32 rtosId = thisThread.rtosId; rtosId != 0)
        rtos_core->eus[rtosId].cleanupFlag = flag;
}

u32 RTOS_euCleanupFlagGet()
{
    return thisThread.rtosId == 0 ? 0 : rtos_core->eus[thisThread.rtosId].cleanupFlag;
}

u32 RTOS_euQueryEeId(u32 euId)
{
    if (rtos_core == nullptr)
        return 0;
    u32 rtosId = rtos_get_rtos_id(euId);
    if (rtosId != 0)
        return rtos_core->eus[rtosId].eeId;
    print.wrn("%s: Thread (rtosId=0x%x, euId=0x%x) doesn't exist.", __func__, rtosId, euId);
    return 0;
}

u32 RTOS_IsEuIdValid(u32 euId)
{
    // Tells only whether the id can name a thread, not whether that thread exists or has a queue.
    return euId != 0;
}

// Returns the priority for SCHED_FIFO, where a higher number is more urgent, and the nice value
// for SCHED_OTHER, where a lower one is. So compare results only within a class.
i32 RTOS_euPrioGet(u32 rtosId)
{
    if (rtosId >= slotCount)
        return 0;
    const Slot& slot = rtos_core->eus[rtosId];
    return slot.schedulingClass == 0 ? i32(slot.priority) : slot.schedulingClass == 1 ? slot.nice : 0;
}

const char* RTOS_euSchedPolicyGet(u32 rtosId)
{
    u32 schedulingClass = rtosId < slotCount ? rtos_core->eus[rtosId].schedulingClass : 7;
    return schedulingClass == 0 ? "RT" : schedulingClass == 1 ? "BG" : "-";
}

const char* RTOS_euStateGet(u32 euId)
{
    static constexpr const char* names[] = {"none", "all", "selective", "all but..."};
    // An unknown EU id leads to slot 0, whose state is then reported.
    u32 state = rtos_core->eus[rtos_get_rtos_id(euId)].receiveState;
    return state < 4 ? names[state] : "-";
}

// Describes the messages that wait in the caller's own queue and leaves them there. Returns how
// many entries were filled, 0 for a thread without a queue, or -1. With 5 messages and a capacity
// of 3, it fills 3 entries, left stays at the fourth message and causes the warning, and the log
// shows 3 filled of 5.
i32 RTOS_msgPoolMessagesGet(SIpcMsgInfo* messages, u32 capacity)
{
    if (messages == nullptr || capacity == 0) {
        print.wrn("%s(): Invalid parameters passed, msgInfo=%p msgInfoSize=%u.", __func__,
                  static_cast<void*>(messages), capacity);
        return -1;
    }
    if (!attached()) {
        print.wrn("%s(): Not initialized, rtos_core=%p ipcMsgPool=%p.", __func__,
                  static_cast<void*>(rtos_core), static_cast<void*>(ipcMsgPool));
        return -1;
    }
    if (blocked(__func__))
        return -1;
    u32 filled = 0, waiting = 0;
    if (u32 rtosId = thisThread.rtosId; rtosId != 0) {
        u64 now = AaTicks64Get();
        Slot& slot = rtos_core->eus[rtosId];
        u32 left;
        {
            SlotLock lock(rtosId);
            collect(slot);
            waiting = slot.queueLength;
            left = slot.queueHead;
            for (; left != noOffset && filled < capacity; left = messageAt(left)->next) {
                const Message& message = *messageAt(left);
                messages[filled].messageId = messageIdOf(&message);
                messages[filled].size = u16(message.size);
                messages[filled++].queueingTime = message.queuedAt == 0 ? 0 : now - message.queuedAt;
            }
        }
        // The conversion and all printing wait until the slot's lock is released.
        for (u32 i = 0; i < filled; ++i)
            messages[i].queueingTime =
                AaSysTime64ScaleToLogicalTime(messages[i].queueingTime, EAaSysTimeScale_Microseconds);
        if (left != noOffset)
            print.wrn("%s: Not enough space to fill all messages.", "fillMessages");
    }
    print.inf("%s(): %u messages filled (msgsInRecQ=%u).", __func__, filled, waiting);
    return i32(filled);
}
