#include "AaRTOSApi.h"
#include "AaRarely.h"
#include "AaReport.h"
#include "AaSysTime.h"
#include "Buffers.h"
#include "Inbox.h"
#include "Prefetch.h"
#include "Print.h"
#include <optional>
#include <utility>

using namespace AaRtos;

namespace {

// Messages that carry log lines are dropped while the logging service cannot keep up.
constexpr u16 printDumpMessage = 0x0976, compressedPrintDumpMessage = 0x102D;
constexpr u16 overloadStart = 201, overloadEnd = 10; // messages in its queue

constexpr const char* sendName = "rtos_send_message_impl";
constexpr const char* grantName = "rtos_grant_message_impl";

struct Sender {
    u32 rtosId = thisThread.rtosId;
    u32 euId = thisThread.euId;
    const char* name = rtos_core->eus[thisThread.rtosId].euName;
};

bool discarded(u16 messageId, u32 to)
{
    if (messageId != printDumpMessage && messageId != compressedPrintDumpMessage)
        return false;
    u16 waiting = messagesWaiting(rtos_core->eus[to]);
    if (rtos_core->logOverload.load() != 0) {
        if (waiting >= overloadEnd)
            return true;
        rtos_core->logOverload = 0;
        print.inf("%s: AaSysLogService message queue load back to normal! Stop discarding "
                  "'AASYSLOG_PRINT_DUMP_IND_MSG' and 'AASYSLOG_PRINT_LZ4_DUMP_IND_MSG' messages.",
                  sendName);
        return false;
    }
    if (waiting < overloadStart)
        return false;
    rtos_core->logOverload = 1;
    print.wrn("%s: AaSysLogService is overloaded with syslog messages! Start discarding "
              "'AASYSLOG_PRINT_DUMP_IND_MSG' and 'AASYSLOG_PRINT_LZ4_DUMP_IND_MSG' messages!",
              sendName);
    return true;
}

void warnDestroyed(const char* function, Message* message)
{
    Sender self;
    print.wrn(
        "%s: Thread (rtosId=0x%x, euId=0x%x, name=%-.14s) tried to send a destroyed message. Discarding "
        "message.",
        function, self.rtosId, self.euId, self.name);
    AaSysLogPrintHD(Err, message, 80, "%s: Message buffer dump (only rtos and syscom header):", function);
}

void warnNoQueue(const char* function, u32 to)
{
    Sender self;
    print.wrn(
        "%s: Thread (rtosId=0x%x, euid=0x%x, name=%-.14s) is sending a message to a thread with no valid "
        "message queue (rtosId=0x%x). Discarding message.",
        function, self.rtosId, self.euId, self.name, to);
}

void warnOwnerClosed(const char* function, u32 owner)
{
    Sender self;
    print.wrn("%s: Thread (rtosId=0x%x, euId=0x%x, name=%-.14s) tries to send a message owned by a thread "
              "(rtosId=0x%x, euId=0x%x), and the owner thread is being terminated! Discarding message.",
              function, self.rtosId, self.euId, self.name, owner, u32(rtos_core->eus[owner].euId));
}

// Puts a carried message into the addressee's inbox and wakes the thread if it sleeps. Returns false if the
// queue is closed or the slot belongs to another thread now.
bool deliver(Message* message, u32 to, u32 addresseeEu)
{
    Slot& slot = rtos_core->eus[to];
    message->queuedAt = AaTicks64Get();
    if (!pushToInbox(slot, message, addresseeEu))
        return false;
    if (u32 sleep = inboxOf(slot).sleep.load(); sleep != 0)
        wake(slot, sleep);
    // The receiver does this too, but it may hang. If it was stopped, it may also hold the lock of its slot.
    if (debugging() && grewTooLong(messagesWaiting(slot), slot.queueWarningLimit)) [[unlikely]]
        reportLongQueue(to);
    return true;
}

// Adds a carried message to the addressee's owned list. Returns false in the same cases as deliver.
bool grant(Message* message, u32 to, u32 addresseeEu)
{
    Slot& slot = rtos_core->eus[to];
    SlotLock lock(to);
    if (!isOpen(to) || slot.euId != addresseeEu)
        return false;
    message->owner = to;
    bool tooLong = addToOwned(slot, message);
    lock.unlock();
    if (tooLong)
        reportLongOwned(to);
    return true;
}

// Frees the given messages and clears their handles.
void discard(void** message, void** granted = nullptr)
{
    for (void** handle : {message, granted})
        if (handle != nullptr && *handle != nullptr)
            rtos_destroy_message(messageOf(std::exchange(*handle, nullptr)), Unread::Yes);
}

// Returns true if the message is damaged or released. In this case, frees the other message of the pair and
// clears both handles.
bool refuseBroken(void** handle, void** otherHandle)
{
    Message* message = messageOf(*handle);
    if (intact(message))
        return false;
    *handle = nullptr;
    if (intact(messageOf(*otherHandle)))
        discard(otherHandle);
    *otherHandle = nullptr;
    if (wasReleased(message, "send"))
        warnDestroyed(grantName, message);
    return true;
}

// Returns the owner of both messages. If they cannot be sent together, prints the reason and returns nothing.
std::optional<u32> commonOwner(void** handle, void** grantedHandle, u32 to)
{
    const bool complete =
        handle != nullptr && *handle != nullptr && grantedHandle != nullptr && *grantedHandle != nullptr;
    if (!complete || *handle == *grantedHandle) {
        print.wrn("%s: invalid parameters sig=%p, *sig=%p, grantedSig=%p, *grantedSig=%p, to=%d, sender=%d",
                  grantName, static_cast<void*>(handle), handle != nullptr ? *handle : nullptr,
                  static_cast<void*>(grantedHandle), grantedHandle != nullptr ? *grantedHandle : nullptr,
                  i32(to), i32(thisThread.rtosId));
        aaReport(aaCodeSysComInvalid, "AaRTOSApi: Invalid parameters");
        if (complete)
            *grantedHandle = nullptr; // so that it is freed only once
        return {};
    }
    if (!isOpen(to)) {
        warnNoQueue(grantName, to);
        return {};
    }
    if (refuseBroken(handle, grantedHandle) || refuseBroken(grantedHandle, handle))
        return {};
    const u32 owner = messageOf(*handle)->owner, ownerOfGranted = messageOf(*grantedHandle)->owner;
    if (owner == ownerOfGranted)
        return owner;
    print.err("%s: sigMsg (%p, owner %u) and grantedMsg (%p, owner %u) are owned by different EUs", grantName,
              *handle, owner, *grantedHandle, ownerOfGranted);
    return {};
}

} // namespace

void RTOS_sendWithSender(void** handle, u32 senderEu, u32 addresseeEu)
{
    if (blocked(sendName))
        return;
    if (handle == nullptr || *handle == nullptr) {
        print.wrn("%s: an EU: 0x%x sends NULL pointer message to the EU: 0x%x", __func__, senderEu,
                  addresseeEu);
        return;
    }
    Message* message = messageOf(*handle);
    u32 to = rtos_get_rtos_id(addresseeEu);
    fetchToWrite(&rtos_tables->inboxes[to]);
    u32 sender = senderEu == thisThread.euId ? thisThread.rtosId : rtos_get_rtos_id(senderEu);
    if (to == 0) {
        // A thread that has ended keeps its address for up to a second, and may still get many messages.
        static constinit AaRarelyEach ended;
        if (ended.count(u64(addresseeEu) << 16 | messageIdOf(message)))
            print.wrn("%s: unable to send message: ID: 0x%x, sender EUID: 0x%x, the receiver EU: 0x%x has no "
                      "message queue",
                      __func__, messageIdOf(message), senderEu, addresseeEu);
        discard(handle);
        return;
    }
    if (discarded(messageIdOf(message), to)) {
        discard(handle);
        return;
    }
    if (!isOpen(to)) {
        warnNoQueue(sendName, to);
        discard(handle);
        return;
    }
    if (!intact(message)) {
        if (wasReleased(message, "send"))
            warnDestroyed(sendName, message);
        *handle = nullptr;
        return;
    }
    u32 owner = message->owner;
    if (owner >= slotCount) {
        print.wrn("%s: message owner (rtosId=0x%x) out of range. The message will not be sent", sendName,
                  owner);
        return;
    }
    record(message, Operation::Send, to);
    switch (takeFromOwner(message, owner)) {
    case Take::Done:
        break;
    case Take::Gone:
        print.inf("%s: message sent/deleted while waited for owner rtosId=0x%x", sendName, owner);
        return;
    case Take::OwnerClosed:
        warnOwnerClosed(sendName, owner);
        discard(handle);
        return;
    }
    message->sender = sender;
    message->addressee = to;
    *handle = nullptr;
    if (!deliver(message, to, addresseeEu)) {
        warnNoQueue(sendName, to);
        dropCarried(message);
    }
}

void RTOS_send(void** message, u32 addressee)
{
    RTOS_sendWithSender(message, thisThread.euId, addressee);
}

void RTOS_sendAndGrant(void** handle, void** grantedHandle, u32 addresseeEu)
{
    if (blocked(grantName))
        return;
    Sender self;
    u32 to = rtos_get_rtos_id(addresseeEu);
    if (to == 0) {
        bool given = grantedHandle != nullptr && *grantedHandle != nullptr;
        print.wrn("%s: unable to grant message: ID: 0x%x, sender EUID: 0x%x, the receiver EU: 0x%x has no "
                  "message queue",
                  __func__, given ? messageIdOf(messageOf(*grantedHandle)) : 0, self.euId, addresseeEu);
        discard(handle, grantedHandle);
        return;
    }
    const std::optional common = commonOwner(handle, grantedHandle, to);
    if (!common) {
        discard(handle, grantedHandle);
        return;
    }
    Message *message = messageOf(*handle), *granted = messageOf(*grantedHandle);
    const u32 owner = *common;
    if (owner >= slotCount) {
        print.wrn("%s: message owner (rtosId=0x%x) out of range. The message will not be sent", grantName,
                  owner);
        return;
    }
    record(message, Operation::Send, to);
    Take taken = takeFromOwner(message, owner);
    if (taken == Take::Done && takeFromOwner(granted, owner) != Take::Done) {
        dropCarried(message);
        *handle = nullptr;
        taken = Take::Gone;
    }
    if (taken == Take::OwnerClosed) {
        warnOwnerClosed(grantName, owner);
        discard(handle, grantedHandle);
        return;
    }
    if (taken == Take::Gone) {
        print.inf("%s: message sent/deleted while waited for owner rtosId=0x%x", grantName, owner);
        aaReport(aaCodeTransport, "AaRTOSApi: Message sent/deleted while waited for owner.");
        return;
    }
    for (Message* each : {message, granted}) {
        each->sender = self.rtosId;
        each->addressee = to;
    }
    *handle = *grantedHandle = nullptr;
    bool isGranted = grant(granted, to, addresseeEu);
    if (isGranted && deliver(message, to, addresseeEu))
        return;
    warnNoQueue(grantName, to);
    dropCarried(message);
    if (!isGranted) // otherwise, it was freed with the addressee's queue
        dropCarried(granted);
}
