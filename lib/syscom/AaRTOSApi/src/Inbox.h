// Messages that were sent to a slot and are not in its queue yet.
//
// Senders add a message without a lock, with one compare-and-swap. A thread that holds the slot's mutex moves
// all of them to the queue at once. So a stream of messages costs sender and receiver one exchange of a cache
// line for many messages, instead of several for each.
//
// The inbox is one 64-bit word: the newest message, the number of messages, and a counter (life) that grows
// each time the slot gets another thread, so that the compare-and-swap of a slow sender fails. `previous`
// links each message to the next older one, and stays the same in the queue. So another process can repeat a
// move that a dead process has begun (see Slot::moving). `next` is a guess: the message eight places further
// on. The receiver fetches it early, instead of waiting for each message from the sender's processor.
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

// Returns false if the slot is closed or belongs to another thread now.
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

// Wakes the slot's thread, and then marks this sleep as over. If the process dies in between, the next sender
// wakes the thread again.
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

// Call the following functions with the slot's mutex held.

// Moves the inbox to the queue, and closes it on request. Returns true if the queue has passed its warning
// limit.
bool collect(Slot& slot, bool close = false);
void openInbox(Slot& slot);
// Completes a move that a dead process has begun.
void repairInbox(Slot& slot);

} // namespace AaRtos
