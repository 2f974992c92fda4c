// What threads and processes leave behind when they end without a word: slots, messages, ids.
//
// A slot changes hands under its mutex: the cleaning thread enters itself as the one that answers for the
// slot and for every message on its lists. A cleaner that dies is so cleaned up after like anybody else, and
// several may work side by side. Only when no list holds a message of a dead process any more are its other
// messages freed: those it carried, or held without a queue.
#include "AaRTOSApi.h"
#include "Buffers.h"
#include "Inbox.h"
#include "Pool.h"
#include "Print.h"
#include "Threads.h"
#include <unistd.h>

namespace AaRtos {

namespace {

// The processes that a clean-up met. Each is judged once, before anything is touched, and counts as alive or
// dead for all of it.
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
    bool judge() // whether any is dead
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
    static constexpr u32 mostAtOnce = 1024; // the next clean-up takes the rest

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

struct Holder {
    u32 eeId, threadId, threadStart;
    explicit Holder(const Slot& slot)
        : eeId(slot.eeId), threadId(slot.threadId), threadStart(slot.threadStart)
    {
    }
    bool operator==(const Holder&) const = default;
};

bool abandoned(const Slot& slot, const Processes& processes)
{
    return processes.dead(slot.process) ||
           !aaSameStart(aaThreadStartTime(slot.eeId, slot.threadId), slot.threadStart, 32);
}

// False when somebody else was faster.
bool takeOver(u32 rtosId, const Holder& from)
{
    Slot& slot = rtos_core->eus[rtosId];
    u32 self = u32(gettid()), start = u32(aaThreadStartTime(thisProcess.id, self));
    SlotLock lock(rtosId);
    if (slot.euId == 0 || Holder(slot) != from)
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
    closeSlot(rtosId, ownProcess);
    print.inf("%s: EE: 0x%x, cleanup zombie eu (rtosId=%u, euId=%d, name=%-.14s done",
              "rtos_cleanup_zombie_eus", thisProcess.id, rtosId, i32(euId), slot.euName);
}

// Holds the pool's mutex for a part of it at a time.
template <class Visit>
void everyBlock(Visit visit)
{
    for (u32 part = 0;; ++part) {
        PoolLock lock;
        if (!visitPart(part, visit))
            return;
    }
}

// Frees the messages that dead processes answered for and that are on no list.
void freeOrphans(const Processes& processes)
{
    // Inboxes still name the senders. And whoever died while holding a slot's mutex may have left a message
    // half way on its list, or in the queue of a thread that nobody woke.
    for (u32 id = 1; id < slotCount; ++id) {
        Slot& slot = rtos_core->eus[id];
        SlotLock lock(id); // also of a slot that is about to close
        collect(slot);
        u32 sleep = slot.queueHead != noOffset ? inboxOf(slot).sleep.load() : 0;
        lock.unlock();
        if (sleep != 0)
            wake(slot, sleep);
    }

    gatherPool(); // what is left of released blocks is on no list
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

// Closes the slots that isZombie() chooses, and gives their number. What messages refer to can only be
// released by a process that knows how (mayDrop); others leave them to it.
template <class Test>
u32 cleanSlots(bool mayDrop, Test isZombie)
{
    u32 cleaned = 0;
    for (u32 id = 1; id < slotCount; ++id) {
        const Slot& slot = rtos_core->eus[id];
        if (slot.euId == 0)
            continue;
        std::atomic_thread_fence(std::memory_order_acquire); // the rest was written before
        const Holder holder(slot);
        const bool ownProcess = slot.process == thisProcess.word;
        if ((ownProcess || mayDrop) && isZombie(slot) && takeOver(id, holder)) {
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
    const u32 cleaned = cleanSlots(mayDrop, [&](const Slot& slot) { return abandoned(slot, processes); });
    if (anyDead && mayDrop)
        freeOrphans(processes);
    findLostIds();
    return cleaned;
}

u32 cleanOwn()
{
    return cleanSlots(false, [](const Slot& slot) { return slot.zombie != 0; });
}

} // namespace

void disownFormerProgram()
{
    const u32 start = thisProcess.word >> processIdBits;
    const u32 former = processWord(thisProcess.id, start == 0); // any other start time
    // First what it held without a queue: the slots call for the clean-up.
    everyBlock([=](Message& message) {
        if (message.prefix == prefixGuard && message.owner == 0 && message.process == thisProcess.word)
            message.process = former;
    });
    for (Slot& slot : rtos_core->eus)
        if (slot.euId != 0 && slot.process == thisProcess.word)
            slot.process = former;
}

bool rtos_ee_left_remains()
{
    Processes processes;
    processes.noteOwnersOfSlots();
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
