#include "Inbox.h"

#include "Prefetch.h"

namespace AaRtos {

namespace {

// Appends the inbox's messages, from `newest` to the oldest, to the queue. If the process dies, another one
// can repeat this: the links to older messages stay as they are until the oldest one is linked to the queue's
// tail, and a repetition ends there. Returns true if the queue has passed its warning limit.
bool append(Slot& slot, u32 newest)
{
    const u32 tail = slot.queueTail;
    u32 next = noOffset;
    u16 count = 0;
    for (u32 at = newest; at != noOffset && at != tail; ++count) {
        Message* message = messageAt(at);
        fetchToWrite(messageAt(message->next));
        message->next = next;
        message->process = slot.process;
        __builtin_prefetch(reinterpret_cast<u8*>(message + 1) + message->size); // the guard is read next
        next = at;
        at = message->previous;
    }
    if (count == 0)
        return false;
    orderStores();
    messageAt(next)->previous = tail;
    (tail == noOffset ? slot.queueHead : messageAt(tail)->next) = next;
    orderStores();
    slot.queueTail = newest;
    slot.queueLength = u16(slot.queueLength + count);
    bool tooLong = false;
    while (grewTooLong(slot.queueLength, slot.queueWarningLimit))
        tooLong = true;
    return tooLong;
}

} // namespace

bool collect(Slot& slot, bool close)
{
    u64 seen = inboxOf(slot).word.load(std::memory_order_acquire);
    if (InboxWord(seen).newest == closedInbox || (InboxWord(seen).newest == noOffset && !close))
        return false;
    u64 after = InboxWord(close ? closedInbox : noOffset, 0, InboxWord(seen).life).word();
    do
        slot.moving = InboxWord(seen).newest;
    while (!inboxOf(slot).word.compare_exchange_weak(seen, after));
    bool tooLong = append(slot, slot.moving);
    orderStores();
    slot.moving = noOffset;
    return tooLong;
}

void openInbox(Slot& slot)
{
    slot.moving = noOffset;
    inboxOf(slot).word = InboxWord(noOffset, 0, u16(InboxWord(inboxOf(slot).word).life + 1)).word();
}

void repairInbox(Slot& slot)
{
    if (slot.moving == noOffset)
        return;
    // The process may have died before it took the messages out of the inbox, or afterwards.
    bool stillThere = false;
    for (u32 at = InboxWord(inboxOf(slot).word.load()).newest; at < closedInbox && !stillThere;
         at = messageAt(at)->previous)
        stillThere = at == slot.moving;
    if (!stillThere)
        append(slot, slot.moving);
    slot.moving = noOffset;
}

} // namespace AaRtos
