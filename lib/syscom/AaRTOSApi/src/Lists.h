// The two lists of a slot: messages waiting for its thread, oldest first, and messages that it owns, newest
// first. Call all functions with the slot's mutex held. The forward links alone decide which messages are on
// a list; everything else can be rebuilt from them if a process dies during a change.
#pragma once
#include "Sanitizer.h"
#include "State.h"
#include "Zone.h"
#include <algorithm>

namespace AaRtos {

AA_RTOS_READS_BEHIND_PAYLOAD inline bool intact(const Message* message)
{
    if (message->prefix != prefixGuard || message->mask < pageSize - 1 ||
        message->size > message->mask + 1u - overhead)
        return false;
    u32 suffix;
    __builtin_memcpy(&suffix, reinterpret_cast<const u8*>(message + 1) + ((message->size + 3) & ~u64(3)),
                     sizeof suffix);
    return suffix == suffixGuard;
}

inline bool isCharged(const Message& message)
{
    return message.home >= shelfCount;
}
// Call this when a charged message is freed, because this shows that its node has taken it.
void returnCharge(Message& message);

inline void orderStores()
{
    std::atomic_signal_fence(std::memory_order_seq_cst);
}

// True if a list has just passed its warning limit, or has just become short again.
inline bool grewTooLong(u16 length, Word<u16>& limit)
{
    if (length <= limit)
        return false;
    limit = u16(std::min(limit + limit / 2, 0xFFFF));
    return true;
}
inline bool backToNormal(u16 length, Word<u16>& limit)
{
    if (limit <= firstWarningLimit || length >= 5)
        return false;
    limit = firstWarningLimit;
    return true;
}

inline bool removeFromQueue(Slot& slot, Message* message)
{
    (message->previous == noOffset ? slot.queueHead : messageAt(message->previous)->next) = message->next;
    orderStores();
    if (message->next == noOffset)
        slot.queueTail = message->previous;
    else
        messageAt(message->next)->previous = message->previous;
    return backToNormal(--slot.queueLength, slot.queueWarningLimit);
}

inline bool addToOwned(Slot& slot, Message* message)
{
    message->next = slot.ownedHead;
    message->previous = noOffset;
    if (slot.ownedHead != noOffset)
        messageAt(slot.ownedHead)->previous = offsetOf(message);
    orderStores();
    slot.ownedHead = offsetOf(message);
    orderStores();
    message->process = slot.process;
    return grewTooLong(++slot.ownedLength, slot.ownedWarningLimit);
}

inline bool removeFromOwned(Slot& slot, Message* message)
{
    (message->previous == noOffset ? slot.ownedHead : messageAt(message->previous)->next) = message->next;
    orderStores();
    if (message->next != noOffset)
        messageAt(message->next)->previous = message->previous;
    return backToNormal(--slot.ownedLength, slot.ownedWarningLimit);
}

// Debug prints about the length of a list. Call them without the lock.
void reportLongQueue(u32 rtosId);
void reportLongOwned(u32 rtosId);
void reportNormalQueue(u32 rtosId);
void reportNormalOwned(u32 rtosId);

// Rebuilds back links, tail and counts from the forward links.
void repairLists(u32 rtosId);

// Calls visit(message) for the allocated blocks in one part of the pool, also for released ones that are
// still on a shelf. Returns false if there is no such part. Call it with shmIpcMutex held; you may release
// the mutex between parts.
template <class Visit>
bool visitPart(u32 index, Visit visit)
{
    ZoneVisitor call = [](void* context, void* block) {
        auto* message = static_cast<Message*>(block);
        if (message->prefix == prefixGuard || message->prefix == freeGuard)
            (*static_cast<Visit*>(context))(*message);
    };
    return zoneVisitWord(index, call, &visit);
}

} // namespace AaRtos
