// Subscribers for communication errors: a list of 24-byte elements in shared memory, which are linked by
// their offsets from the head. Hold the semaphore "qox.service.aasyscom.notiflistsem" to use it, and don't
// allocate or send meanwhile: both may end the thread, and the node would lose the semaphore.
#include "AaConfigRad.h"
#include "AaGpuIdFifo.h"
#include "AaSharedObject.h"
#include "AaSysComInternal.h"
#include "AaSysComPacing.h"
#include "AaSysComPoolRoom.h"
#include "AaSysComStart.h"
#include "AaTagNames.h"
#include "Print.h"
#include <array>
#include <cerrno>

namespace {

// Links are offsets because each process may map the pool at a different address. The head is an
// element too, at offset 0, so 0 can serve as the end mark and as "previous is the head".
struct Element {
    u64 next; // offset from the head, 0 end
    u64 previous;
    u32 subscriber;
    u32 wasOwnerless; // the address had no owner at the CE's last check
};
static_assert(sizeof(Element) == 24, "every process of the node walks the list");

constexpr const char* poolObject = "AASYSCOM_SHMEM_ERRNOTIF_POOL";
constexpr u32 poolObjectSize = 1024;
// Also limits each walk, so a damaged chain that leads back into itself can't keep a thread in the
// loop with the semaphore held.
constexpr u32 maxSubscribers = 35;
constexpr u32 notifyDisabled = aaRadKey("AaSysComCommErrNotifyDisabled");

// Null before the init and after aaSysComErrorListExitEe(); withList() then refuses access.
constinit std::atomic<AaGpuSharedMemPool*> pool{nullptr};

// The node in this thread's last call of aaSysComReaches(), and whether a link has found it gone since then.
constinit thread_local struct {
    TAaSysComNid node;
    bool isGone;
} watched{};

// Holds the list's semaphore and accesses the list. The elements are aligned to 4 bytes only, so they are
// copied in and out.
class List {
public:
    List(SAaSem* sem, AaSysComLockHolders* holders, AaGpuSharedMemPool* pool, u32 headOffset)
        : lock_(sem, &holders->errorList), pool_(pool), head_(reinterpret_cast<u8*>(pool) + headOffset)
    {
    }

    // Returns the offset of the subscriber's element, or 0. before: the previous or last element. Uses only
    // next links, which are complete even if a process died while it changed the list.
    u64 find(u32 subscriber, u64* before = nullptr) const
    {
        // Starts with the head as the previous element, so for an empty list the result is 0 and
        // before is the head, where add() links the first element.
        u64 previous = 0;
        u64 at = read(0).next;
        for (u32 i = 0; i < maxSubscribers && isElement(at); ++i) {
            if (read(at).subscriber == subscriber)
                break;
            previous = at;
            at = read(at).next;
        }
        if (before)
            *before = previous;
        // Checked again because the loop can also end at its limit, with another subscriber's
        // element in hand.
        return isElement(at) && read(at).subscriber == subscriber ? at : 0;
    }
    bool add(u32 subscriber)
    {
        // A subscriber has one element however often it registers, because a known one ends the
        // call here with success.
        u64 last;
        if (find(subscriber, &last))
            return true;
        void* payload = AaGpuSharedMemPool_Alloc(pool_);
        if (!payload)
            return false;
        const u64 at = u64(static_cast<u8*>(payload) - head_);
        // The new element is complete before the last one links to it. If the process dies in
        // between, the element is lost to the pool, but the list stays intact.
        write(at, {0, last, subscriber, 0});
        Element before = read(last);
        before.next = at;
        write(last, before);
        return true;
    }
    void remove(u32 subscriber)
    {
        u64 previous;
        const u64 at = find(subscriber, &previous);
        if (!at)
            return;
        // The element is bypassed first and freed last; freed earlier, it could be handed out
        // again while the list still leads to it.
        const Element element = read(at);
        Element before = read(previous);
        before.next = element.next;
        write(previous, before);
        // The last element has next 0 and no follower whose back link needs a change.
        if (isElement(element.next)) {
            Element after = read(element.next);
            after.previous = previous;
            write(element.next, after);
        }
        AaGpuSharedMemPool_Free(pool_, head_ + at);
    }
    // Removes subscribers whose address had no owner at two successive checks. One check is not enough,
    // because an EU may subscribe before it owns its address.
    void removeOwnerless()
    {
        u64 at = read(0).next;
        for (u32 i = 0; i < maxSubscribers && isElement(at); ++i) {
            // A copy, so its next link is still usable below after remove() has freed the element.
            Element element = read(at);
            const u32 isOwnerless = aaSysComOwnerHere(element.subscriber) == 0u;
            if (isOwnerless && element.wasOwnerless) {
                // An address without an owner is marked at the first check and removed at the
                // second. If it gains an owner in between, the mark is cleared and the count
                // starts anew.
                remove(element.subscriber);
            } else if (isOwnerless != element.wasOwnerless) {
                element.wasOwnerless = isOwnerless;
                write(at, element);
            }
            at = element.next;
        }
    }
    // Copies the addresses out, so that the caller can send after the semaphore is released.
    u32 subscribers(std::array<u32, maxSubscribers>& out) const
    {
        u32 count = 0;
        for (u64 at = read(0).next; isElement(at) && count < maxSubscribers; at = read(at).next)
            out[count++] = read(at).subscriber;
        return count;
    }

private:
    // The whole element must lie within the pool. If the head were 64 bytes into it, the largest
    // valid offset would be 1024 - 24 - 64 = 936.
    bool isElement(u64 offset) const
    {
        return offset != 0 &&
               offset <= u64(reinterpret_cast<u8*>(pool_) + poolObjectSize - sizeof(Element) - head_);
    }
    Element read(u64 offset) const { return aaLoad<Element>(head_ + offset); }
    void write(u64 offset, const Element& element) { aaStore(head_ + offset, element); }

    // Declared before the other members, so the semaphore is taken first and released last.
    AaNodeLock lock_;
    AaGpuSharedMemPool* pool_;
    u8* head_;
};

// Calls access with the locked list. Prints and returns false if there is no list.
template <class Access>
bool withList(const char* function, Access&& access)
{
    const SAaSysComInfo* info = aaSysComInfo();
    AaGpuSharedMemPool* shared = pool.load(std::memory_order_acquire);
    // A head offset of 0 means that the list was not set up. The upper limit, 1024 - 24 = 1000,
    // keeps the head itself inside the pool.
    if (!info || !shared || !info->errorListHead || info->errorListHead > poolObjectSize - sizeof(Element)) {
        print.wrn("%s: Notify list not initialized yet.", function);
        return false;
    }
    SAaSem* sem = aaSysComShared.errorListSem.load(std::memory_order_acquire);
    AaSysComLockHolders* holders = aaSysComShared.holders.load(std::memory_order_acquire);
    if (!sem || !holders) {
        print.wrn("%s: Notify list semaphore not initialized yet.", function);
        return false;
    }
    // The semaphore is held from here until the function returns. The result true says only that
    // access ran, not that its change succeeded.
    List list(sem, holders, shared, info->errorListHead);
    access(list);
    return true;
}

bool isClient(u32 address, const char* function)
{
    const u16 nid = aaSysComNid(address);
    const u16 cpid = aaSysComCpid(address);
    // Refuses 0, 0xFFFE and 0xFFFF, so 0xFFFD is the highest valid id, the same limit as for the
    // reporter in notifyAll().
    const auto isReserved = [](u16 id) { return id == 0 || id >= 0xFFFE; };
    if (address == 0 || address == AASYSCOM_ADDRESS_ANY || address == AASYSCOM_ADDRESS_NONE)
        print.wrn("%s: Invalid client address 0x%x.", function, address);
    else if (isReserved(nid))
        print.wrn("%s: Invalid client node 0x%x.", function, nid);
    else if (isReserved(cpid))
        print.wrn("%s: Invalid client cpid 0x%x.", function, cpid);
    else
        return true;
    return false;
}

// Sets created to false only if no message could be created. A subscriber that is skipped because
// it lags behind leaves it true, so the others are still notified.
void notify(u32 subscriber, const SAaSysComCommErrorNotif& notification, const char* function, bool* created)
{
    // A subscriber that does not read its messages must not fill the pool.
    if (!aaSysComKeepsUp(subscriber)) {
        if (aaSysComShouldLogRefusal())
            print.wrn("%s: Client 0x%x leaves its messages unread and is not notified.", function,
                      subscriber);
        return;
    }
    void* message = AaSysComMsgCreate(AASYSCOM_COMM_ERROR_NOTIF_MSG, sizeof notification, subscriber);
    *created = message != nullptr;
    if (!message) {
        if (aaSysComShouldLogRefusal())
            print.wrn("%s: Could not create communication error notification message.", function);
        return;
    }
    aaStore(aaMsg::payload(message), notification);
    AaSysComMsgSendS(&message, notification.reporter);
}

void notifyAll(TAaSysComCpid reporter, u32 errorCode, const void* message, const char* function)
{
    if (reporter == 0 || reporter > 0xFFFD) {
        print.wrn("AaSysComReportCommError: Invalid reporter cpid 0x%x.", reporter);
        return;
    }
    // Without this, a notification that can't be delivered would cause another one, and so on
    // without end.
    if (aaMsg::id(message) == AASYSCOM_COMM_ERROR_NOTIF_MSG) {
        print.in(function).dbg("Not sending notification about failed notification.");
        return;
    }
    std::array<u32, maxSubscribers> subscribers;
    u32 count = 0;
    // The list is only copied under the semaphore; messages are created and sent after it is
    // released.
    if (!withList(function, [&](const List& list) { count = list.subscribers(subscribers); }))
        return;
    const SAaSysComCommErrorNotif notification{aaSysComAddress(reporter, aaSysComOwnNid()),
                                               errorCode,
                                               aaMsg::id(message),
                                               aaMsg::receiver(message),
                                               aaMsg::sender(message),
                                               AaSysComMsgGetPayloadSizeExt(message)};
    // After one failed creation the remaining subscribers are not tried, as each would need a
    // message of its own.
    bool created = true;
    for (u32 i = 0; i < count && created; ++i)
        notify(subscribers[i], notification, function, &created);
}

} // namespace

// Returns 1 for a new and for an already registered subscriber, and 0 for an invalid address, a
// missing list or a full pool.
u32 AaSysComRegisterForErrors(TAaSysComSicad subscriber)
{
    if (!isClient(subscriber, __func__))
        return 0;
    // Both are determined under one lock, since after add() a known subscriber and a new one look
    // the same.
    bool known = false, added = false;
    if (!withList(__func__, [&](List& list) {
            known = list.find(subscriber) != 0;
            added = list.add(subscriber);
        }))
        return 0;
    if (known)
        print.in(__func__).dbg("Client 0x%x already registered.", subscriber);
    else if (added)
        print.in(__func__).dbg("New client 0x%x registered.", subscriber);
    else
        print.err("Memory allocation for new client element failed.");
    return added;
}

// Also returns 1 if the subscriber was not registered, because remove() ignores unknown addresses.
u32 AaSysComDeregisterForErrors(TAaSysComSicad subscriber)
{
    if (!isClient(subscriber, __func__) || !withList(__func__, [&](List& list) { list.remove(subscriber); }))
        return 0;
    print.in(__func__).dbg("Client 0x%x deregistered.", subscriber);
    return 1;
}

void aaSysComForgetOwnerlessSubscribers()
{
    // withList() would print a warning at each check if the pool is gone.
    if (pool.load()) // not while the node stops
        withList(__func__, [](List& list) { list.removeOwnerless(); });
}

// Takes over the message: it is destroyed after the notification, which still reads its header.
// aaSysComNotifyCommError() leaves the message to its caller.
void AaSysComReportCommError(TAaSysComCpid reporter, u32 errorCode, void** message)
{
    if (!message || !*message) {
        print.wrn("AaSysComReportCommError: Message is NULL.");
        return;
    }
    aaSysComNotifyCommError(reporter, errorCode, *message);
    AaSysComMsgDestroy(message);
}

// True if send succeeds and this thread reports no EHOSTUNREACH for the node meanwhile. The mark
// is per thread, so send must do its work in the calling thread.
bool aaSysComReaches(TAaSysComNid node, const std::function<bool()>& send)
{
    watched = {node, false};
    return send() && !watched.isGone;
}

void aaSysComNotifyCommError(TAaSysComCpid reporter, u32 errorCode, const void* header)
{
    // Comes before the check of the setting, so aaSysComReaches() also works while notifications
    // are disabled.
    if (errorCode == EHOSTUNREACH && aaSysComNid(aaMsg::receiver(header)) == watched.node)
        watched.isGone = true;
    if (!AaConfigRadGetValue(notifyDisabled))
        notifyAll(reporter, errorCode, header, "AaSysComReportCommError");
}

// Does nothing if a semaphore is already open. The initial count of 1 lets one holder in at a
// time.
static void openSemaphore()
{
    if (aaSysComShared.errorListSem.load())
        return;
    SAaSem* sem = nullptr;
    AaSemCreateNamedC(&sem, aaTagNotifListSem, 1);
    aaSysComShared.errorListSem = sem;
}

bool aaSysComErrorListInitCe()
{
    SAaSysComInfo* info = aaSysComInfo();
    if (!info)
        return false;
    // Keeps this process away from the list until the new one is complete; the pool is published
    // as the last step.
    pool = nullptr;
    if (!aaCreateSharedObject(poolObject, poolObjectSize)) {
        print.err("AaSysComInit() failed, shared memory not created (notifyPoolSegmentId).");
        return false;
    }
    std::atomic<AaGpuSharedMemPool*> created{nullptr};
    if (!aaMapSharedObject(created, poolObject, poolObjectSize)) {
        print.err("AaSysComInit() failed, shared memory attach (localAaSysComErrNotifPool).");
        return false;
    }
    if (AaGpuSharedMemPool_Init(created, poolObjectSize, sizeof(Element))) {
        print.err("Shared memory init failed for error notification list.");
        return false;
    }
    void* head = AaGpuSharedMemPool_Alloc(created);
    if (!head) {
        print.err(
            "AaSysComInit() failed, AaGpuSharedMemPool_Alloc failed for localAaSysComErrNotifListHead.");
        return false;
    }
    // A zeroed head is an empty list. Its offset goes into the shared settings, where the other
    // processes find it.
    aaStore(head, Element{});
    info->errorListHead = u32(static_cast<u8*>(head) - reinterpret_cast<u8*>(created.load()));
    // The old name is removed and the pointer cleared, so openSemaphore() creates a new semaphore
    // with count 1 instead of keeping one that a dead holder may have left at 0.
    AaSemUnlink(aaTagNotifListSem);
    aaSysComShared.errorListSem = nullptr;
    openSemaphore();
    pool = created.load();
    return true;
}

// Attaches to what aaSysComErrorListInitCe() has set up, so that must have run before.
bool aaSysComErrorListInitEe()
{
    if (!aaMapSharedObject(pool, poolObject, poolObjectSize)) {
        print.err("AaSysComInitEe() shared memory attach failed (localAaSysComErrNotifPool).");
        return false;
    }
    openSemaphore();
    return true;
}

void aaSysComErrorListExitCe()
{
    CleanUpShm(poolObject);
    AaSemUnlink(aaTagNotifListSem);
}
void aaSysComErrorListExitEe()
{
    pool = nullptr;
    // The semaphore is set aside and not closed here, so a thread that still holds it can release
    // it.
    aaSysComShared.formerErrorListSem = aaSysComShared.errorListSem.exchange(nullptr);
}
