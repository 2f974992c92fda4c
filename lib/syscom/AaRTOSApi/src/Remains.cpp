// Cleans up the slots, messages and ids of threads and processes that ended without releasing them.
//
// The cleaning thread takes over a slot with its mutex held: it enters itself as responsible for the slot and
// for all messages on its lists. If it dies, too, the next clean-up handles the slot like any other. So
// several clean-ups may run at once. The other messages of a dead process, which it carried or held without a
// queue, are freed afterwards, when no list contains a message of a dead process any more.
#include "AaRTOSApi.h"
#include "Buffers.h"
#include "Inbox.h"
#include "Pool.h"
#include "Print.h"
#include "Threads.h"
#include <csignal>
#include <unistd.h>

namespace AaRtos {

namespace {

// The processes that a clean-up has found. It checks once, before it changes anything, which of them are
// dead, and keeps to this result.
class Processes {
public:
    void note(u32 process)
    {
        if (find(process) == nullptr && count_ < mostAtOnce)
            known_[count_++] = {process, false};
    }
    void noteOwnersOfSlots()
    {
        for (const Slot& slot : rtos_core->eus)
            if (slot.euId != 0)
                note(slot.process);
    }
    bool judge() // true if any is dead
    {
        bool any = false;
        for (u32 i = 0; i < count_; ++i)
            any |= known_[i].dead = !lives(known_[i].process);
        return any;
    }
    bool dead(u32 process) const
    {
        const Known* known = find(process);
        return known != nullptr && known->dead;
    }

private:
    struct Known {
        u32 process;
        bool dead;
    };
    static constexpr u32 mostAtOnce = 1024; // the next clean-up handles the others

    const Known* find(u32 process) const
    {
        for (u32 i = 0; i < count_; ++i)
            if (known_[i].process == process)
                return &known_[i];
        return nullptr;
    }
    static bool lives(u32 process)
    {
        const u32 id = process & ((1u << processIdBits) - 1);
        return aaSameStart(aaThreadStartTime(id), process >> processIdBits, 32 - processIdBits);
    }

    Known known_[mostAtOnce];
    u32 count_ = 0;
};

// A copy of the fields that name the thread responsible for a slot. They may change at any time, even while
// they are copied. So judge the copy, and act only if the locked slot still has the same holder.
struct Holder {
    u32 euId, eeId, threadId, threadStart, process;
    explicit Holder(const Slot& slot) : euId(slot.euId)
    {
        std::atomic_thread_fence(std::memory_order_acquire); // the other fields are at least as new
        eeId = slot.eeId;
        threadId = slot.threadId;
        threadStart = slot.threadStart;
        process = slot.process;
    }
    bool operator==(const Holder&) const = default;
};

bool abandoned(const Holder& holder, const Processes& processes)
{
    return processes.dead(holder.process) ||
           (!surelyRuns(holder.threadId, holder.threadStart) &&
            !aaSameStart(aaThreadStartTime(holder.eeId, holder.threadId), holder.threadStart, 32));
}

// Returns false if another thread has taken over the slot.
bool takeOver(u32 rtosId, const Holder& from)
{
    Slot& slot = rtos_core->eus[rtosId];
    u32 self = u32(gettid()), start = u32(aaThreadStartTime(thisProcess.id, self));
    SlotLock lock(rtosId);
    if (Holder(slot) != from)
        return false;
    rtos_core->usage[rtosId] = -1;
    collect(slot, true);
    slot.threadId = self;
    slot.threadStart = start;
    slot.process = thisProcess.word;
    slot.eeId = thisProcess.id;
    repairLists(rtosId);
    return true;
}

void cleanSlot(u32 rtosId, bool ownProcess)
{
    const Slot& slot = rtos_core->eus[rtosId];
    u32 euId = slot.euId;
    print.inf("%s: EE: 0x%x, cleanup zombie eu (rtosId=%u, euId=%d, name=%-.14s, rcvq_len=%u, owned_len=%u)",
              "rtos_cleanup_zombie_eus", thisProcess.id, rtosId, i32(euId), slot.euName,
              u16(slot.queueLength), u16(slot.ownedLength));
    if (ownProcess && slot.zombie != 0)
        disown(rtosId); // other threads may still write to these messages
    closeSlot(rtosId, ownProcess);
    print.inf("%s: EE: 0x%x, cleanup zombie eu (rtosId=%u, euId=%d, name=%-.14s done",
              "rtos_cleanup_zombie_eus", thisProcess.id, rtosId, i32(euId), slot.euName);
}

// Visits all blocks. Holds the pool's mutex only for one part at a time.
template <class Visit>
void everyBlock(Visit visit)
{
    for (u32 part = 0;; ++part) {
        PoolLock lock;
        if (!visitPart(part, visit))
            return;
    }
}

// Frees the messages of dead processes that are on no list.
void freeOrphans(const Processes& processes)
{
    // Messages in an inbox still name the sender's process, so move them to the queues first. A dead process
    // may also have left a list half changed, which SlotLock repairs, or a message in the queue of a thread
    // that was not woken.
    for (u32 id = 1; id < slotCount; ++id) {
        Slot& slot = rtos_core->eus[id];
        SlotLock lock(id); // also if the slot is about to close
        collect(slot);
        u32 sleep = slot.queueHead != noOffset ? inboxOf(slot).sleep.load() : 0;
        lock.unlock();
        if (sleep != 0)
            wake(slot, sleep);
    }

    gatherPool(); // released blocks that are left now are on no list
    everyBlock([&](Message& message) {
        if (message.prefix != freeGuard || !processes.dead(message.process))
            return;
        if (isCharged(message))
            returnCharge(message);
        RTOS_ipcFree(&message);
    });
    dropWhere([&](const Message& message) {
        return message.prefix == prefixGuard && processes.dead(message.process);
    });
}

void findLostIds()
{
    FreeIdsLock lock;
    auto used =
        std::count_if(rtos_core->eus, rtos_core->eus + slotCount, [](auto& slot) { return slot.euId != 0; });
    if (AaGpuEuIdFifo_NumFreeIds(freeIds()) + u32(used) == slotCount - 1)
        return;
    for (u32 id = 1; id < slotCount; ++id)
        if (rtos_core->eus[id].euId == 0)
            AaGpuEuIdFifo_Free(freeIds(), id); // does nothing for an id that is free already
}

// Closes the slots for which isZombie() returns true, and returns their number. mayDrop: this process may
// clean the payloads of other processes' messages; otherwise, it closes only its own slots.
template <class Test>
u32 cleanSlots(bool mayDrop, Test isZombie)
{
    u32 cleaned = 0;
    for (u32 id = 1; id < slotCount; ++id) {
        const Slot& slot = rtos_core->eus[id];
        const Holder holder(slot);
        if (holder.euId == 0)
            continue;
        const bool ownProcess = holder.process == thisProcess.word;
        if ((ownProcess || mayDrop) && isZombie(slot, holder) && takeOver(id, holder)) {
            cleanSlot(id, ownProcess);
            ++cleaned;
        }
    }
    return cleaned;
}

u32 cleanAll()
{
    Processes processes;
    processes.noteOwnersOfSlots();
    everyBlock([&](const Message& message) { processes.note(message.process); });
    const bool anyDead = processes.judge(), mayDrop = NotOwnedMsgC.CanCleanPayloads();
    const u32 cleaned =
        cleanSlots(mayDrop, [&](const Slot&, const Holder& holder) { return abandoned(holder, processes); });
    if (anyDead && mayDrop)
        freeOrphans(processes);
    findLostIds();
    return cleaned;
}

u32 cleanOwn()
{
    return cleanSlots(false, [](const Slot& slot, const Holder&) { return slot.zombie != 0; });
}

} // namespace

void disownFormerProgram()
{
    const u32 start = thisProcess.word >> processIdBits;
    const u32 former = processWord(thisProcess.id, start == 0); // any other start time
    // The messages without a queue first: as soon as a slot is marked, another process may begin the
    // clean-up.
    everyBlock([=](Message& message) {
        if (message.prefix == prefixGuard && message.owner == 0 && message.process == thisProcess.word)
            message.process = former;
    });
    for (Slot& slot : rtos_core->eus)
        if (slot.euId != 0 && slot.process == thisProcess.word)
            slot.process = former;
}

// False proves nothing: the id of a process's first thread exists until the whole process has ended. The id
// of another thread may already belong to a new one, but the slot contains a thread's handle only until the
// thread ends or is cancelled.
bool surelyRuns(u32 euId, u32 startTime)
{
    const Slot& slot = rtos_core->eus[rtos_get_rtos_id(euId)];
    const Holder holder(slot);
    return holder.threadId == euId && holder.threadStart == startTime && holder.eeId != euId &&
           __atomic_load_n(&slot.thread, __ATOMIC_RELAXED) > cancelled &&
           (tgkill(pid_t(holder.eeId), pid_t(euId), 0) == 0 || errno == EPERM);
}

bool rtos_ee_left_remains()
{
    Processes processes;
    processes.noteOwnersOfSlots();
    if (rtos_core->notOwnedCount != 0)
        everyBlock([&](const Message& message) {
            if (message.owner == 0)
                processes.note(message.process);
        });
    return processes.judge();
}

u32 rtos_cleanup_zombie_eus(u32 all)
{
    AaCancelGuard cancel;
    if (all != 0)
        print.inf("%s: EE: 0x%x cleanup all zombies", __func__, thisProcess.id);
    else
        print.inf("%s: EE: 0x%x, cleanup own zombies only", __func__, thisProcess.id);
    const u32 cleaned = all != 0 ? cleanAll() : cleanOwn();
    print.inf("%s: EE: 0x%x, %u zombie EUs were cleaned up", __func__, thisProcess.id, cleaned);
    return cleaned;
}

} // namespace AaRtos
