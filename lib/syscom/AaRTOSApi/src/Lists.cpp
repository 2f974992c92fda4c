/*
 * Prints list-length diagnostics and rebuilds a slot's two lists after a process died while
 * changing them. The rebuild trusts the forward links alone: it walks them from the head, drops
 * what does not belong, and derives back links, tail and length again. It writes to shared memory,
 * so the slot's mutex must be held, while the prints only read.
 */
#include "Lists.h"

#include "Inbox.h"
#include "Print.h"

namespace AaRtos {

namespace {

void report(const char* function, const char* what, u32 rtosId)
{
    if (!debugging())
        return;
    const Slot& slot = rtos_core->eus[rtosId];
    print.in(function).dbg(
        "Thread (rtosId=0x%x, euId=0x%x, name=%-.14s) number of %s; rcv msg cnt=%d, own msg cnt=%d", rtosId,
        u32(slot.euId), slot.euName, what, messagesWaiting(slot), u16(slot.ownedLength));
}

// Removes messages that don't belong to the list, and repairs the back links and the length. Returns the
// tail.
template <class Belongs>
u32 repairList(u32& head, Word<u16>& length, Belongs belongs)
{
    // An intact message takes up at least one page, so a list with more messages than the pool has
    // pages must run in a ring; this bound ends such a walk.
    const u64 most = rtos_ipcZone->totalPages;
    u32* link = &head;
    u32 last = noOffset;
    u64 count = 0;
    while (*link != noOffset && count < most) {
        Message* message = messageAt(*link);
        if (*link >= u32(msgPoolSize) || RTOS_ipcIsBuffFree(message) != 0 || message->prefix != prefixGuard)
            break;
        // With A, B, C in the list and B failing the test, A's forward link is set to C and `link`
        // stays where it is, so C is tested next. C then gets A as its previous message, and the
        // length is 2.
        if (!belongs(*message)) {
            *link = message->next;
            continue;
        }
        message->previous = last;
        last = *link;
        link = &message->next;
        ++count;
    }
    *link = noOffset;
    length = u16(count);
    return last;
}

} // namespace

void reportLongQueue(u32 rtosId)
{
    report("rtos_add_msg_to_rcv_queue", "messages in queue is increasing", rtosId);
}
void reportLongOwned(u32 rtosId)
{
    report("rtos_add_msg_to_own_list", "owned messages is increasing", rtosId);
}
void reportNormalQueue(u32 rtosId)
{
    report("rtos_receive_message_impl", "messages in queue is back to normal", rtosId);
}
void reportNormalOwned(u32 rtosId)
{
    if (!debugging())
        return;
    const Slot& slot = rtos_core->eus[rtosId];
    // Unlike messagesWaiting(), the queue count here leaves out messages that are still in the
    // inbox.
    print.in("rtos_remove_msg_from_own_list")
        .dbg("Thread (euid=0x%x, name=%-.14s) number of owned messages is back to normal; rcv msg "
             "cnt=%d, own msg cnt=%d",
             u32(slot.euId), slot.euName, u16(slot.queueLength), u16(slot.ownedLength));
}

void repairLists(u32 rtosId)
{
    Slot& slot = rtos_core->eus[rtosId];
    if (slot.euId == 0)
        return;
    // Finishing the interrupted move first puts its messages within reach of the walk below. The
    // walk also corrects the length if the process died after storing queueTail but before
    // queueLength.
    repairInbox(slot);
    u32 tail = repairList(slot.queueHead, slot.queueLength, [&](Message& message) {
        if (message.owner != inQueue || message.addressee != rtosId)
            return false;
        // The buffer may still name the dead process, and the clean-up would then free it although
        // it is on a live list.
        message.process = slot.process;
        return true;
    });
    slot.queueTail = tail;
    repairList(slot.ownedHead, slot.ownedLength, [&](Message& message) {
        if (message.owner != rtosId)
            return false;
        message.process = slot.process;
        return true;
    });
}

} // namespace AaRtos
