// Taking over messages, and reading their sender, owner, addressee and queueing time.
#include "AaError.h"
#include "AaRTOSApi.h"
#include "AaReport.h"
#include "AaSysTime.h"
#include "Buffers.h"
#include "Inbox.h"
#include "Print.h"

using namespace AaRtos;

namespace {

// The values index `reasons` in warnRefused, so both must keep the same order.
enum class Refusal { Destroyed, inQueue, OtherProcess };

void warnRefused(Refusal why, const Message* message)
{
    static constexpr const char* reasons[] = {"message already destroyed;",
                                              "a message that is in other EU's receive queue,",
                                              "message owned by other process;"};
    print.wrn("%s: Thread (rtosId=0x%x, euId=0x%x, name=%-.14s) tries to take ownership of %s msg=%p",
              "RTOS_restoreMessageValidate", thisThread.rtosId, thisThread.euId,
              rtos_core->eus[thisThread.rtosId].euName, reasons[u32(why)],
              static_cast<const void*>(message + 1));
}

// Turns a slot number from a message header into an EU id. A free slot gives 0. A number of 2048
// or more gives a warning and also 0, so callers can't tell the two apart by the result.
u32 euIdBehind(const void* payload, u32 rtosId, const char* function, const char* field,
               const char* description)
{
    if (rtosId < slotCount)
        return rtos_core->eus[rtosId].euId;
    print.wrn("%s: the msg(address %p) %s RtosID: %u is out of range", function, payload, field, rtosId);
    aaReport(0, description);
    return 0;
}

} // namespace

// Makes the calling thread the owner of a message that another thread of its process, or a thread
// without a queue, owns. Each check that fails logs or reports and leaves the message as it was;
// only after takeFromOwner succeeds does the message change hands.
void RTOS_restore(void* payload)
{
    if (blocked(__func__))
        return;
    if (payload == nullptr)
        return aaReport(0, "RTOS_restore on NULL pointer message");
    Message* message = messageOf(payload);
    if (messageIdOf(message) == cachedMessageId)
        return aaReport(0, "RTOS_restore on cached message");
    const u32 self = thisThread.rtosId;
    // Slot 0 stands for threads without a queue, which have no list of owned messages to put this
    // one on.
    if (self == 0)
        return aaReport(aaCodeSysComUnsupported,
                        "Take message ownership operation not supported from posix threads, nor "
                        "threads not registered with AaSysCom");
    if (!intact(message))
        return warnRefused(Refusal::Destroyed, message);
    // Read once and without a lock, so the checks below all judge the same value. The owner can
    // still change until takeFromOwner, which gets this value and may refuse.
    const u32 owner = message->owner;
    if (owner == self) {
        if (debugging())
            print.in(__func__).dbg("no need to restore old owner=0x%x, new owner=0x%x", owner, self);
        return;
    }
    // A message in a receive queue normally ends here, because inQueue (65535) is not below
    // slotCount (2048).
    if (owner >= slotCount) {
        print.wrn("%s:%d message owner id out of range (rtosId=0x%x).", __func__, __LINE__, owner);
        return;
    }
    // Owner 0 has no slot that could be closed or belong to another process, so this test and the
    // process test below pass over it.
    if (owner != 0 && !isOpen(owner)) {
        print.wrn("%s: Msg owner thread doesn't exist or it is being terminated (rtosId=0x%x, euId=0x%x)!",
                  __func__, owner, u32(rtos_core->eus[owner].euId));
        return;
    }
    if (!isOpen(self)) {
        print.wrn("%s: Restoring thread doesn't exist or it is being terminated (rtosId=0x%x, euId=0x%x)!",
                  __func__, self, thisThread.euId);
        return;
    }
    if (owner != 0 && rtos_core->eus[owner].eeId != thisProcess.id)
        return warnRefused(Refusal::OtherProcess, message);
    // A message has only one pair of links, so it must leave the old list before own() puts it on
    // the new one.
    if (takeFromOwner(message, owner) != Take::Done)
        return warnRefused(Refusal::inQueue, message);
    own(message);
    record(message, Operation::Restore);
}

u32 RTOS_sender(const void* message)
{
    return euIdBehind(message, messageOf(message)->sender, __func__, "sender",
                      "Msg Sender RtosID is Out of Range");
}

// For a message that waits in a receive queue the owner field is inQueue, so this warns and
// returns 0. The header is read without checking its guards, so the caller must pass a live
// message.
u32 RTOS_owner(const void* message)
{
    return euIdBehind(message, messageOf(message)->owner, __func__, "owner",
                      "Msg Owner RtosID is Out of Range");
}

u32 RTOS_addressee(const void* message)
{
    return euIdBehind(message, messageOf(message)->addressee, __func__, "addressee",
                      "Msg Addressee RtosID is Out of Range");
}

// Counts the queue and the inbox together. No lock is taken, so the number may be outdated on
// return. noOffset means that there is no shared memory or that the id is out of range.
u32 RTOS_msgQueueLengthGet(u32 euId)
{
    return rtos_core == nullptr || euId >= rtos_core->pidMax
               ? noOffset
               : messagesWaiting(rtos_core->eus[rtos_get_rtos_id(euId)]);
}

u32 RTOS_msgQueueOwnedLengthGet(u32 euId)
{
    return rtos_core == nullptr || euId >= rtos_core->pidMax
               ? noOffset
               : rtos_core->eus[rtos_get_rtos_id(euId)].ownedLength;
}

// In ticks, not in seconds. A null message gives 0.
u64 RTOS_msgQueueingTimeGet(const void* message)
{
    return message == nullptr ? 0 : AaTicks64Get() - messageOf(message)->queuedAt;
}
