// Messages that were sent to a slot and not yet moved to its queue.
//
// Senders put a message on top without a lock: one compare-and-swap delivers it. Whoever holds the slot's
// mutex moves all of them to the queue at once. A stream of messages so costs sender and receiver one
// exchange of a cache line for many messages, not several for each.
//
// The inbox is one word: the newest message, how many there are, and the life of the slot, which grows each
// time the slot serves another thread; a sender that was too slow finds the word changed. Messages are linked
// through `previous`, towards the older ones, and stay so in the queue. That makes moving them repeatable:
// after a holder's death the next one does it again (see moving). `next` is a guess at the message eight
// places below, so that the one who walks down need not wait for each from the sender's processor.
#pragma once
#include "Lists.h"

namespace AaRtos {

constexpr u32 closedInbox = noOffset - 1;

struct InboxWord {
    u32 newest;
    u16 count; // may wrap in a big pool
    u16 life;

    explicit InboxWord(u64 word) : newest(u32(word)), count(u16(word >> 32)), life(u16(word >> 48)) {}
    InboxWord(u32 newest, u16 count, u16 life) : newest(newest), count(count), life(life) {}
    u64 word() const { return u64(life) << 48 | u64(count) << 32 | newest; }
};

// False when the slot is closed or serves another thread.
inline bool pushToInbox(Slot& slot, Message* message, u32 addresseeEu)
{
    message->next = thisThread.sent.add(message->addressee, offsetOf(message));
    u64 seen = inboxOf(slot).word.load(std::memory_order_acquire);
    for (;;) {
        InboxWord now(seen);
        if (now.newest == closedInbox || slot.euId != addresseeEu)
            return false;
        message->previous = now.newest;
        if (inboxOf(slot).word.compare_exchange_weak(
                seen, InboxWord(offsetOf(message), u16(now.count + 1), now.life).word()))
            return true;
    }
}

// Wakes the slot's thread from its sleep of that number. Only then is the sleep marked as over: if this
// process dies in between, the next sender wakes the thread.
inline void wake(Slot& slot, u32 sleep)
{
    sem_post(&slot.wakeUp);
    inboxOf(slot).sleep.compare_exchange_strong(sleep, 0);
}

inline bool inboxEmpty(const Slot& slot)
{
    return InboxWord(inboxOf(slot).word.load()).newest >= closedInbox;
}
inline u16 messagesWaiting(const Slot& slot)
{
    return u16(slot.queueLength + InboxWord(inboxOf(slot).word.load(std::memory_order_relaxed)).count);
}

// The rest needs the slot's mutex.

// Moves the inbox to the queue, and closes it if asked to. True when the queue passed its warning limit.
bool collect(Slot& slot, bool close = false);
void openInbox(Slot& slot);
// Finishes what a dead holder of the mutex was moving.
void repairInbox(Slot& slot);

} // namespace AaRtos
