/*
 * Hands out, caches, copies and frees message blocks of the shared pool, and tracks which thread
 * owns each one. RTOS_msgBufAlloc tries the thread's cached buffer, then newMessage, and own()
 * links a new block into the thread's owned list. RTOS_msgBufFree either caches the buffer or
 * calls rtos_destroy_message, where takeFromOwner unlinks it and releaseCarried gives it back. An
 * owner read without a lock is only a hint: it must be checked again under that owner's slot lock,
 * or under the pool lock for owner 0.
 */
#include "Buffers.h"

#include "AaClock.h"
#include "AaConfigRad.h"
#include "AaError.h"
#include "AaRTOSApi.h"
#include "AaReport.h"
#include "AaSecretMessages.h"
#include "Pool.h"
#include "Print.h"
#include "Threads.h"
#include <cstring>
#include <unistd.h>

using namespace AaRtos;

namespace {

constexpr u32 fatalExceptionDisable = aaRadKey("AaRTOSApiFatalExceptionDisable");
// Highest allowed surplus of frees over allocations in a thread that uses the cache, counted in
// cacheUse.
constexpr i32 maxUnusedCaching = 10000;
constexpr u32 clearedPayload = sizeof NewMessage::payload;

// The guard follows the padded payload, so its place depends on message->size: with 5 payload
// bytes it is at offset 8. It must be written again when the size changes, as reuseCached does.
void writeSuffix(Message* message)
{
    aaStore(reinterpret_cast<u8*>(message + 1) + paddedSize(message->size), suffixGuard);
}

Message* takeBlock(u32 size, u16 id, u32 rtosId)
{
    u64 real = paddedSize(size) + overhead;
    NewMessage fresh;
    Message& header = fresh.header;
    header.prefix = prefixGuard;
    header.process = thisProcess.word;
    header.owner = rtosId;
    header.sender = header.addressee = rtosId;
    // Holds the block size less one, so that even 65536 fits into 16 bits. A block of 256 bytes
    // stores 255, and readers add 1 to get the size back.
    header.mask = u16(RTOS_ipcGetAllocatedSize(real) - 1);
    header.home = homeOf(rtosId);
    header.size = size;
    setMessageId(&header, id);
    return takeFromPool(fresh);
}

// True if the daemon gets no buffer although memory is free, because it is in small pieces. The node then
// continues without this long message.
bool canGoWithout(u32 size)
{
    const u32 order = RTOS_ipcGetOrderForChunk(paddedSize(size) + overhead);
    PoolLock lock; // other threads take and free blocks all the time
    // More than 1/32 of the pages must be free: with 3200 pages in total, at least 101.
    return isDaemon && rtos_ipcZone->freePages > rtos_ipcZone->totalPages / 32 &&
           zoneOrderFor(order) == orderCount;
}

void reportExhaustion()
{
    // While this is set, newMessage returns NULL at once when the pool is full. Without it, a
    // report that needs a message itself would wait and then start another report.
    thisThread.reportingPool = true;
    {
        AnalyserLock lock;
        RTOS_poolAnalyser(10, Err);
    }
    thisThread.reportingPool = false;
    // The daemon may go on without the message if over 1/32 of the pool is free. For other
    // processes, only the R&D parameter prevents the fatal error.
    const bool mayContinue = isDaemon && IPC_msgPoolFreeSizeGet() > IPC_msgPoolTotalSizeGet() / 32;
    if (AaConfigRadGetValue(fatalExceptionDisable) == 0 && !mayContinue)
        AaErrorExceptionRaise(EAaErrorFatality_Fatal, aaCodeMessagePoolEmpty, nullptr, 0,
                              "Message pool exhausted. Check message pool usage report for culprit.",
                              __FILE_NAME__, __LINE__);
}

// Returns a new buffer, which is on no list yet. If the pool is full, this frees the messages of dead
// processes and waits up to a second for other threads to read theirs. So call it without a node-wide lock.
Message* newMessage(u32 size, u16 id, bool clean)
{
    u32 rtosId = thisThread.rtosId;
    Message* message = takeBlock(size, id, rtosId);
    if (message == nullptr) {
        if (thisThread.reportingPool)
            return nullptr;
        // Tries at least once, then about every millisecond until the time is over. It gives up
        // early if canGoWithout says that waiting is not worthwhile.
        const auto await = [&](u64 time) {
            const u64 end = aaNow() + time;
            while ((message = takeBlock(size, id, rtosId)) == nullptr && !canGoWithout(size) && aaNow() < end)
                usleep(1000);
            return message != nullptr;
        };
        // Most shortages are short, and a clean-up checks each thread of the node.
        if (rtos_ee_left_remains() || !await(aaSecond / 50)) {
            // Reached after 20 ms without a block, or at once if rtos_ee_left_remains() returns
            // true. The clean-up may free blocks, so the allocation is tried again, now for up to
            // a second.
            rtos_cleanup_zombie_eus(1);
            await(aaSecond);
        }
    }
    if (message == nullptr) {
        reportExhaustion();
        return nullptr;
    }
    writeSuffix(message);
    // The first clearedPayload bytes were already set through the NewMessage in takeBlock, and
    // they contain the message id. Clearing therefore starts behind them and ends before the
    // suffix guard.
    if (clean && size > clearedPayload)
        std::memset(reinterpret_cast<u8*>(message + 1) + clearedPayload, 0, size - clearedPayload);
    return message;
}

// Returns the thread's cached buffer if it is large enough, otherwise NULL.
void* reuseCached(u32 size, u16 id, bool clean)
{
    Working working;
    ThreadState& me = thisThread;
    // Balances the increment in keepInCache, and counts even if the cached buffer turns out to be
    // too small. A thread that allocates as often as it frees thus stays far from the limit.
    --me.cacheUse;
    Message* message = me.cached;
    if (message == nullptr || message->mask < paddedSize(size) + overhead)
        return nullptr;
    me.cached = nullptr;
    openBlock(message);
    // The cache has already forgotten the buffer, and it is not freed here because it belongs to
    // another thread now. The caller continues with a new block.
    if (message->owner != me.rtosId) {
        print.wrn("%s: thread is not owner of cached message %p", "RTOS_msgBufAlloc_impl",
                  payloadOf(message));
        return nullptr;
    }
    // This must come before setMessageId, because the id is stored in payload bytes 2 and 3.
    // Without clean, only the start is cleared, as for a new block.
    std::memset(payloadOf(message), 0, clean ? size : std::min(size, clearedPayload));
    message->prefix = prefixGuard;
    message->size = size;
    setMessageId(message, id);
    message->sender = message->addressee = me.rtosId;
    writeSuffix(message);
    record(message, Operation::GetCached);
    return payloadOf(message);
}

void dropCached()
{
    if (Message* message = thisThread.cached; message != nullptr) {
        // Forget the buffer before destroying it, so that the cache never points to a released
        // block.
        thisThread.cached = nullptr;
        rtos_destroy_message(message);
    }
}

// Keeps a released buffer for the thread's next allocation. Returns false if the caller must destroy it
// instead.
bool keepInCache(Message* message)
{
    Working working;
    ThreadState& me = thisThread;
    // Only a thread that frees many more messages than it allocates gets here, for example one
    // that just receives. Starting from 0, the 10001st free without an allocation turns its
    // caching off.
    if (++me.cacheUse > maxUnusedCaching) {
        print.wrn("%s: SIC message caching disabled internally - invalid usage", "RTOS_msgBufFree_impl");
        me.cacheLimit = 0;
        me.cacheUse = 0;
        // If the cached buffer is the one being freed, the caller destroys it after the false
        // result. Dropping it here too would release it twice.
        if (me.cached != message)
            dropCached();
        me.cached = nullptr;
        return false;
    }
    // All of these go to rtos_destroy_message: it reports a damaged message, and releaseCarried
    // wipes a secret one, which must not linger in the cache. The limit is compared with mask, so
    // a 1024-byte block needs a limit of at least 1023.
    if (!intact(message) || message->mask > me.cacheLimit || aaIsSecretMessage(messageIdOf(message)))
        return false;
    if (message->owner != me.rtosId) {
        print.wrn("%s: trying to cache not owned msg", "RTOS_msgBufFree_impl");
        return false;
    }
    // The buffer was freed a second time while it was in the cache. Returning true keeps the
    // caller from destroying a buffer that the cache still holds.
    if (message == me.cached) {
        aaReport(aaCodeTransport, "RTOS_msgBufCheckAndSaveToCache: msgCached == tmpMsg");
        return true;
    }
    Message* before = me.cached;
    // Keep the old buffer if its block has room for the new message's payload, so the cache tends
    // towards larger blocks.
    if (before != nullptr && u64(before->mask) - overhead >= message->size)
        return false;
    if (isCharged(*message))
        returnCharge(*message);
    // Record this before the id is replaced, so that the history shows the message's real id. The
    // buffer stays in the owned list while it is cached.
    record(message, Operation::Cache);
    setMessageId(message, cachedMessageId);
    me.cached = message;
    if (before != nullptr && before->owner != me.rtosId)
        print.wrn("%s: thread is not owner of cached message %p", "RTOS_msgBufFree_impl", payloadOf(before));
    else if (before != nullptr)
        rtos_destroy_message(before);
    return true;
}

void warnDestroyed(const Message* message)
{
    const Slot& slot = rtos_core->eus[thisThread.rtosId];
    print.wrn(
        "%s: Thread (rtosId=0x%x, euId=0x%x, name=%-.14s) tries to destroy already destroyed message; msg=%p",
        "rtos_destroy_message", thisThread.rtosId, thisThread.euId, slot.euName,
        static_cast<const void*>(message + 1));
}

void warnOwnerRange(const Message* message, u32 owner)
{
    const Slot& slot = rtos_core->eus[thisThread.rtosId];
    print.wrn("%s:%d message owner id out of range (rtosId=0x%x, current name=%s, msgId=0x%x).",
              "rtos_destroy_message", __LINE__, owner, thisThread.rtosId != 0 ? slot.euName : "Unknown",
              messageIdOf(message));
    // The parameter is the caller's earlier read. A different value now shows that another thread
    // is working on the message.
    if (u32 now = message->owner; now != owner)
        print.wrn("%s: msg %p owner has changed during destroying. The old owner %u, the new owner %u",
                  "rtos_destroy_message", static_cast<const void*>(message + 1), owner, now);
    print.wrn(
        "%s: the msg %p currently owned by rtosId=%u is being operated in a race condition and will not "
        "be destroyed",
        "rtos_destroy_message", static_cast<const void*>(message + 1), u32(message->owner));
}

// A thread may destroy messages that another thread of its process owns, but none of other processes.
bool mayDestroyForeign(const Message* message, u32 owner)
{
    const Slot &slot = rtos_core->eus[owner], &mine = rtos_core->eus[thisThread.rtosId];
    print.inf("%s: destroying the message from not owned queue: msgOwnerRtosId=%u, owner name=%s; "
              "currentEuRtosId=%u, current name=%s, msgAddress=%p, msgId=0x%x",
              "rtos_destroy_message", owner, slot.euName, thisThread.rtosId, mine.euName,
              static_cast<const void*>(message + 1), messageIdOf(message));
    if (slot.eeId == thisProcess.id)
        return true;
    print.inf("%s: EE: %u destroying the message owned by EE: %u, name: %s. Operation is not allowed.",
              "rtos_destroy_message", thisProcess.id, u32(slot.eeId), slot.eeName);
    aaReport(aaCodeTransport, "AaRTOSApi: Prohibited operation of destroying message owned by another EE.");
    return false;
}

} // namespace

namespace AaRtos {

void own(Message* message)
{
    const u32 rtosId = thisThread.rtosId;
    // Without a queue there is no list to join. A message from newMessage already has owner 0 in
    // this case.
    if (rtosId == 0) {
        if (debugging())
            print.in(__func__).dbg("thread count %zu, thread size %zu", size_t(rtos_core->notOwnedCount),
                                   size_t(rtos_core->notOwnedBytes));
        return;
    }
    SlotLock lock(rtosId);
    // The owner and the list change under the same lock, so that takeFromOwner sees them agree.
    message->owner = rtosId;
    const bool tooLong = addToOwned(rtos_core->eus[rtosId], message);
    lock.unlock();
    if (tooLong)
        reportLongOwned(rtosId);
}

// Several threads may try to take the same message. The winner's carry() changes the owner under
// the lock, so the others fail the check and get Gone, or OwnerClosed if the slot is no longer
// open.
Take takeFromOwner(Message* message, u32 owner)
{
    if (owner == 0) {
        PoolLock lock;
        if (message->owner != 0 || !intact(message))
            return Take::Gone;
        carry(message);
        --rtos_core->notOwnedCount;
        rtos_core->notOwnedBytes -= message->size;
        return Take::Done;
    }
    SlotLock lock(owner);
    if (message->owner != owner || !intact(message))
        return isOpen(owner) ? Take::Gone : Take::OwnerClosed;
    // Mark it as carried before unlinking it, so that this process is already noted as responsible
    // when the message is on no list.
    carry(message);
    bool normal = removeFromOwned(rtos_core->eus[owner], message);
    lock.unlock();
    if (normal)
        reportNormalOwned(owner);
    return Take::Done;
}

void disown(u32 rtosId)
{
    // Moves one message per round and locks anew each time, until the list is empty. The slot lock
    // is released before the pool lock is taken, so the two are never nested here; in between, the
    // message counts as carried.
    for (Slot& slot = rtos_core->eus[rtosId];;) {
        SlotLock slotLock(rtosId);
        if (slot.ownedHead == noOffset)
            return;
        Message* message = messageAt(slot.ownedHead);
        carry(message);
        removeFromOwned(slot, message);
        slotLock.unlock();
        PoolLock poolLock;
        message->owner = 0;
        ++rtos_core->notOwnedCount;
        rtos_core->notOwnedBytes += message->size;
    }
}

void keepMessagesWithoutQueue()
{
    if (thisThread.rtosId == 0)
        return;
    // The cached buffer is still in the owned list. If it were not dropped first, disown would
    // give it away while the cache still pointed to it.
    dropCached();
    disown(thisThread.rtosId);
}

void releaseCarried(Message* message)
{
    // This must come before the prefix changes, because the history refuses messages that are not
    // intact.
    record(message, Operation::Destroy);
    // Limited to what the block can hold, so that a wrong size field cannot make the writes below
    // run into the next block.
    const u64 size = std::min<u64>(message->size, message->mask + 1u - overhead);
    if (aaIsSecretMessage(messageIdOf(message)))
        explicit_bzero(message + 1, size);
    // Write this first, so that a second release finds a released message, not a damaged one.
    message->prefix = freeGuard;
    orderStores();
    // Removes the suffix guard too, so that no valid guard stays behind in the free block.
    aaStore(reinterpret_cast<u8*>(message + 1) + paddedSize(size), u32(0));
    giveToPool(message);
}

void dropCarried(Message* message)
{
    NotOwnedMsgC.CleanPayload(message);
    releaseCarried(message);
}

bool wasReleased(Message* message, const char* operation)
{
    if (RTOS_ipcIsBuffFree(message) != 0)
        return true;
    rtos_report_corrupted_message(message, operation);
    AaErrorExceptionRaise(EAaErrorFatality_Fatal, aaCodeMessagePoolCorrupted, nullptr, 0,
                          "SIC message pool corruption detected", __FILE_NAME__, __LINE__);
    return false;
}

// Checks the guards, the owner's range and the right to destroy before it changes anything. Only
// Take::Done makes this thread responsible for the block, so only then is it released.
void rtos_destroy_message(Message* message, Unread unread)
{
    // Check the guards first: in a released block, the pool may use the owner field for its own data.
    if (!intact(message)) {
        print.wrn("%s: invalid message prefix or sufix value, msg %p", "rtos_destroy_message_validate",
                  payloadOf(message));
        if (RTOS_ipcIsBuffFree(message) == 0)
            print.err("%s: message pool corruption was detected! See report below",
                      "rtos_destroy_message_validate");
        if (wasReleased(message, "destroy"))
            warnDestroyed(message);
        return;
    }
    u32 owner = message->owner;
    if (debugging())
        print.in(__func__).dbg("msg owner:%d", owner);
    if (owner >= slotCount) {
        warnOwnerRange(message, owner);
        return;
    }
    // Messages with owner 0 belong to no slot, so any thread may destroy them.
    if (owner != 0 && owner != thisThread.rtosId && !mayDestroyForeign(message, owner))
        return;
    switch (takeFromOwner(message, owner)) {
    case Take::Done:
        unread == Unread::Yes ? dropCarried(message) : releaseCarried(message);
        break;
    // Between the read of the owner above and the lock in takeFromOwner, another thread took or
    // released the message.
    case Take::Gone:
        print.wrn("%s: the message owner changed", "rtos_destroy_message_validate");
        warnDestroyed(message);
        break;
    case Take::OwnerClosed: {
        const Slot& slot = rtos_core->eus[owner];
        print.wrn("%s: Msg owner is being terminated (rtosId=0x%x, euId=0x%x, name=%-.14s)!",
                  "rtos_destroy_message", owner, u32(slot.euId), slot.euName);
        break;
    }
    }
}

} // namespace AaRtos

void* RTOS_msgBufAlloc(u32 size, u16 messageId, i32 cleanMode)
{
    if (blocked("RTOS_msgBufAlloc_impl"))
        return nullptr;
    // The header, guards and payload must fit into one block, and mask has room for only 16 bits.
    if (size > maxBlock - overhead) {
        print.wrn("%s: too big message allocation detected %d\n", "RTOS_msgBufAlloc_impl", size);
        return nullptr;
    }
    bool clean = cleanMode != 0 || forceCleanMsgPayload.load(std::memory_order_relaxed) != 0;
    ThreadState& me = thisThread;
    // A cached buffer needs no own(), because it never left this thread's owned list.
    if (me.cacheLimit != 0 || me.cached != nullptr)
        if (void* cached = reuseCached(size, messageId, clean); cached != nullptr)
            return cached;
    if (me.rtosId != 0 && !isOpen(me.rtosId)) {
        print.wrn("%s: Can not create message, thread is being terminated (rtosId=0x%x, euId=0x%x)!",
                  "RTOS_msgBufAlloc_impl", me.rtosId, me.euId);
        return nullptr;
    }
    Message* message = newMessage(size, messageId, clean);
    if (message == nullptr)
        return nullptr;
    // Record it while it is on no list yet; takeBlock has already filled in the owner that the
    // history shows.
    record(message, Operation::Create);
    own(message);
    return payloadOf(message);
}

bool rtos_isInterrupted()
{
    return thisThread.working != 0;
}

bool AaRtos::refusedToHandler(const char* function)
{
    if (!rtos_isInterrupted()) [[likely]]
        return false;
    print.wrn("%s: a signal handler that interrupts a message call of its thread cannot use messages",
              function);
    return true;
}

// Unlike the other calls, this one never ends the thread, because ending threads free their messages in
// destructors.
void RTOS_msgBufFree(void** handle)
{
    if (!attached() || handle == nullptr || *handle == nullptr)
        return;
    Message* message = messageOf(*handle);
    *handle = nullptr;
    // The caller's pointer is already cleared here, so a refused free cannot be repeated through
    // the same handle.
    if (refusedToHandler("RTOS_msgBufFree_impl")) // it is freed with the queue
        return;
    // A thread without a slot cannot cache, because a cached buffer has to stay in an owned list.
    if (thisThread.cacheLimit != 0 && thisThread.rtosId != 0 && keepInCache(message))
        return;
    rtos_destroy_message(message);
}

void* rtos_dup_message(const void* payload)
{
    if (payload == nullptr || !attached() || refusedToHandler(__func__))
        return nullptr;
    Message* source = messageOf(payload);
    if (!intact(source)) {
        wasReleased(source, "duplicate");
        return nullptr;
    }
    u32 owner = source->owner;
    const Slot& mine = rtos_core->eus[thisThread.rtosId];
    if (owner == inQueue) {
        print.wrn("%s: Thread (rtosId=0x%x, euIdId=0x%x, name=%-.14s) tries to duplicate a message (id=0x%x) "
                  "that is rcv queue",
                  __func__, thisThread.rtosId, thisThread.euId, mine.euName, messageIdOf(source));
        return nullptr;
    }
    if (owner >= slotCount) {
        print.wrn("%s:%d message owner id out of range (rtosId=0x%x).", __func__, __LINE__, owner);
        return nullptr;
    }
    u32 size = u32(source->size);
    // Allocate before taking the source's lock, since newMessage can wait and needs the pool lock
    // itself. The source may change meanwhile, which is why copyWhileOwned checks it again.
    Message* copy = newMessage(size, messageIdOf(source), false);
    if (copy == nullptr)
        return nullptr;
    bool copied = false;
    auto copyWhileOwned = [&] {
        // A different size would no longer match the space allocated for the copy.
        copied = source->owner == owner && intact(source) && source->size == size;
        if (!copied)
            return;
        copy->queuedAt = source->queuedAt;
        copy->sender = source->sender;
        copy->addressee = source->addressee;
        std::memcpy(payloadOf(copy), payload, size);
    };
    if (owner != 0) {
        SlotLock lock(owner);
        copyWhileOwned();
    } else {
        PoolLock lock;
        copyWhileOwned();
    }
    // Needed even if copying failed, because rtos_destroy_message below unlinks the copy from its
    // owner's list.
    own(copy);
    if (!copied) {
        print.wrn("%s: Msg owner is being terminated (euid=0x%x)!", __func__,
                  u32(rtos_core->eus[owner].euId));
        rtos_destroy_message(copy);
        return nullptr;
    }
    return payloadOf(copy);
}

// Counts the padded payload and the overhead, but not the rounding up to a block: 10 payload bytes
// give 12 plus overhead.
u32 RTOS_getRealMessageSize(const void* message)
{
    return u32(paddedSize(messageOf(message)->size) + overhead);
}

// A smaller limit other than 0 applies to later frees only; a larger buffer that is already cached
// stays until it is used or replaced. 0 drops it at once.
void RTOS_enableMsgCachingEu(u32 limit)
{
    thisThread.cacheLimit = limit;
    if (limit != 0) {
        print.inf("%s: SIC message caching enabled, limit size = %u", __func__, limit);
        return;
    }
    print.inf("%s: SIC message caching disabled", __func__);
    dropCached();
}

void RTOS_limitCachedMsgSizeEu(u32 limit)
{
    // This also applies after keepInCache has turned caching off: only RTOS_enableMsgCachingEu can
    // turn it on again.
    if (thisThread.cacheLimit == 0) {
        print.wrn("SIC message caching not enabled, cannot change limit");
        return;
    }
    thisThread.cacheLimit = limit;
    if (limit != 0) {
        print.inf("%s: new SIC message caching limit size = %u", __func__, limit);
        return;
    }
    dropCached();
    print.inf("%s: SIC message caching disabled", __func__);
}

const void* RTOS_ipcMsgPoolStartAddressGet()
{
    return ipcMsgPool;
}
const void* RTOS_ipcMsgPoolEndAddressGet()
{
    return attached() ? ipcMsgPool + msgPoolSize : nullptr;
}

// Both ends are excluded, so the pool's first byte does not count as a message address. The result
// is 0 while the process is not attached.
u32 RTOS_isMsgInPool(const void* address)
{
    return attached() && address > ipcMsgPool && address < RTOS_ipcMsgPoolEndAddressGet();
}

u32 RTOS_getInvalidOffsetInPool()
{
    return noOffset;
}

u32 RTOS_getMsgOffsetInPool(const void* message)
{
    if (message == nullptr)
        return noOffset;
    if (RTOS_isMsgInPool(message) == 0) {
        print.err("%s: the input msg pointer %p is outside of the message pool", __func__, message);
        aaReport(aaCodeTransport, "AaRTOSApi: invalid input msg pointer.");
        return noOffset;
    }
    return u32(static_cast<const u8*>(message) - ipcMsgPool);
}

// The reverse of RTOS_getMsgOffsetInPool. It checks only the range, not whether a message begins
// at the offset.
void* RTOS_getMsgEeAddress(u32 offset)
{
    if (offset == noOffset)
        return nullptr;
    if (!attached() || offset >= u32(msgPoolSize)) {
        print.err("%s: msg offset in pool %u is invalid, result EE address %p is outside of the pool",
                  __func__, offset, static_cast<void*>(ipcMsgPool + offset));
        aaReport(aaCodeTransport,
                 "AaRTOSApi: msg offset in pool is invalid, result EE address is outside of the pool.");
        return nullptr;
    }
    return ipcMsgPool + offset;
}
