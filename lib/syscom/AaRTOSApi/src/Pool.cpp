#include "Pool.h"

#include "AaRTOSApi.h"
#include "AaRTOSLargeBlocks.h"
#include "Prefetch.h"
#include <bit>
#include <cstring>

namespace AaRtos {

namespace {

// A shelf takes over returned blocks only if there are at least this many. So it rarely has to check, and can
// fetch the next block early. Of large blocks, fewer are enough.
constexpr u32 worthTaking(u32 order)
{
    return std::clamp(64u >> order, 1u, 16u);
}
constexpr u32 mostMoved = 64; // into the zone at once, because other threads wait for the locks
constexpr u32 largest = orderCount - 1;

u32 orderOf(const Message& message)
{
    return u32(std::bit_width(message.mask / pageSize));
}
Shelf& shelfOf(const Message& message)
{
    return rtos_tables->shelves[message.home % shelfCount];
}

bool isReleased(u32 offset)
{
    return offset <= u32(msgPoolSize) - sizeof(Message) && messageAt(offset)->prefix == freeGuard;
}

// Takes over the stack of returned blocks. Call this when no block of this size is kept. Returns false if
// there are fewer than atLeast.
bool takeReturned(Shelf& shelf, u32 order, u32 atLeast)
{
    std::atomic<u64>& returned = shelf.returned[order];
    u64 seen = returned.load(std::memory_order_acquire);
    if (seen >> 32 < atLeast)
        return false;
    do {
        shelf.kept[order].first = u32(seen);
        shelf.kept[order].count = u32(seen >> 32); // now counted twice, which is better than too few
    } while (!returned.compare_exchange_weak(seen, noOffset));
    return true;
}

// Returns NULL at the end of the list. Gives up a damaged list: its blocks are freed when the processes that
// released them have ended.
Message* firstKept(Shelf& shelf, u32 order)
{
    const u32 offset = shelf.kept[order].first;
    if (offset == noOffset)
        return nullptr;
    if (isReleased(offset) && RTOS_ipcOrderOf(messageAt(offset), order) == i32(order)) [[likely]]
        return messageAt(offset);
    shelf.kept[order].first = noOffset;
    shelf.kept[order].count = 0;
    return nullptr;
}

void removeFirst(Shelf& shelf, u32 order, const Message* block)
{
    --shelf.kept[order].count;
    orderStores();
    shelf.kept[order].first = block->next;
}

// Fills in everything except the links. The prefix guard comes last, because until then the block counts as
// released.
void restart(Message* block, const NewMessage& start)
{
    const Message& header = start.header;
    block->process = header.process;
    std::memcpy(&block->queuedAt, &header.queuedAt, sizeof start - offsetof(Message, queuedAt));
    orderStores();
    block->prefix = prefixGuard;
    orderStores();
}

Message* takeFromShelf(Shelf& shelf, u32 order, const NewMessage& start)
{
    auto& kept = shelf.kept[order];
    if (kept.first == noOffset) {
        if (kept.looks != 0) {
            --kept.looks;
            return nullptr;
        }
        if (!takeReturned(shelf, order, worthTaking(order))) {
            kept.looks = worthTaking(order) - 1;
            return nullptr;
        }
    }
    Message* block = firstKept(shelf, order);
    if (block == nullptr)
        return nullptr;
    restart(block, start);
    removeFirst(shelf, order, block);
    if (kept.first != noOffset) // the next message probably has the same size
        eachLine(messageAt(kept.first), start.header.size, fetchToWrite);
    return block;
}

Message* firstOf(Shelf& shelf, u32 order)
{
    while (shelf.kept[order].first != noOffset || takeReturned(shelf, order, 1))
        if (Message* block = firstKept(shelf, order); block != nullptr)
            return block;
    return nullptr;
}

// Moves some blocks of a shelf into the zone. Returns false when the shelf is empty.
//
// The shelf stays locked meanwhile. Otherwise, another thread that needs a block would find these neither on
// the shelf nor in the zone, and give up.
bool clearSome(Shelf& shelf)
{
    ShelfLock shelfLock(shelf);
    PoolLock poolLock;
    u32 moved = 0;
    for (u32 order = 0; order < orderCount; ++order)
        for (Message* block; moved < mostMoved && (block = firstOf(shelf, order)) != nullptr; ++moved) {
            block->process = thisProcess.word;
            orderStores();
            removeFirst(shelf, order, block);
            orderStores();
            RTOS_ipcFree(block);
        }
    shelfLock.unlock(); // first, because the end of poolLock may print
    return moved == mostMoved;
}

// Clears one shelf after the other until enough() returns true.
template <class Enough>
void gather(u32 first, Enough enough)
{
    for (u32 i = 0; i < shelfCount && !enough(); ++i)
        while (clearSome(rtos_tables->shelves[(first + i) % shelfCount])) {
        }
}

// Other threads move blocks meanwhile. So some blocks may be counted twice, but none is left out.
u64 pagesOnShelves()
{
    u64 pages = 0;
    for (u32 i = 0; i < shelfCount; ++i)
        for (u32 order = 0; order < orderCount; ++order) {
            const u64 returned =
                rtos_tables->shelves[i].returned[order].load(std::memory_order_acquire) >> 32;
            pages += (rtos_tables->shelves[i].kept[order].count + returned) << order;
        }
    return pages;
}

// Counts the shelves first: blocks that move into the zone meanwhile are counted twice, not left out. Too low
// a number would refuse messages from outside.
u64 freePages()
{
    const u64 onShelves = rtos_tables == nullptr ? 0 : pagesOnShelves();
    std::atomic_thread_fence(std::memory_order_acquire);
    return std::min(onShelves + rtos_ipcZone->freePages, rtos_ipcZone->totalPages);
}

// True if taking a block of this order leaves a block of the largest size for the daemon, and if an
// application asks, another one for input. Works without the lock, because it only compares values.
__attribute__((no_sanitize("thread"))) bool zoneHasRoom(u32 order)
{
    const FreeBlock& list = rtos_ipcZone->area[largest].list;
    const u64 last = __atomic_load_n(&list.previous, __ATOMIC_RELAXED);
    u64 at = __atomic_load_n(&list.next, __ATOMIC_RELAXED);
    if (!isDaemon && at != last)
        at = reinterpret_cast<const FreeBlock*>(reinterpret_cast<const u8*>(rtos_ipcZone) + at)->next;
    return at != last || zoneOrderFor(order) < largest;
}

Message* takeFromZone(const NewMessage& start)
{
    const u32 order = orderOf(start.header);
    const auto cutsNone = [order] { return order == largest || zoneOrderFor(order) != largest; };
    if (!cutsNone() && pagesOnShelves() > rtos_ipcZone->totalPages / 16)
        gather(start.header.home, cutsNone);
    PoolLock lock;
    if (!isDaemon && (rtos_ipcZone->freePages <= rtos_ipcZone->totalPages / 32 || !zoneHasRoom(order)))
        return nullptr;
    auto* message = static_cast<Message*>(RTOS_ipcAlloc(start.header.mask + 1u, &start, sizeof start));
    if (message != nullptr && start.header.owner == 0) {
        ++rtos_core->notOwnedCount;
        rtos_core->notOwnedBytes += start.header.size;
    }
    return message;
}

} // namespace

void initShelf(Shelf& shelf)
{
    for (u32 order = 0; order < orderCount; ++order) {
        shelf.kept[order].first = noOffset;
        shelf.returned[order] = noOffset;
    }
}

void repairShelf(Shelf& shelf)
{
    for (u32 order = 0; order < orderCount; ++order) {
        Word<u32>& first = shelf.kept[order].first;
        // The process may have died before it took over the returned blocks, or while it handed out one of
        // them.
        const u64 returned = shelf.returned[order];
        u32 left = u32(returned >> 32);
        for (u32 at = u32(returned); left != 0 && isReleased(at); at = messageAt(at)->next, --left)
            if (at == first)
                first = noOffset;
        if (first < u32(msgPoolSize) && messageAt(first)->prefix == prefixGuard)
            first = messageAt(first)->next;
        u32 count = 0;
        for (u32 at = first; isReleased(at) && count < rtos_ipcZone->totalPages; ++count)
            at = messageAt(at)->next;
        shelf.kept[order].count = count;
    }
}

Message* takeFromPool(const NewMessage& start)
{
    if (start.header.home != 0) {
        Shelf& shelf = shelfOf(start.header);
        ShelfLock lock(shelf);
        if (Message* block = takeFromShelf(shelf, orderOf(start.header), start); block != nullptr)
            return block;
    }
    if (Message* block = takeFromZone(start); block != nullptr)
        return block;
    gatherPool();
    return takeFromZone(start);
}

void giveToPool(Message* message)
{
    const i32 order = RTOS_ipcOrderOf(message, orderOf(*message));
    if (order < 0) {
        RTOS_ipcReportFree(message);
        return;
    }
    if (isCharged(*message)) [[unlikely]]
        returnCharge(*message);
    if (message->home == 0) {
        PoolLock lock;
        RTOS_ipcFree(message);
        return;
    }
    std::atomic<u64>& returned = shelfOf(*message).returned[order];
    u64 seen = returned.load(std::memory_order_relaxed);
    do
        message->next = u32(seen);
    while (!returned.compare_exchange_weak(seen, ((seen >> 32) + 1) << 32 | offsetOf(message)));
}

void gatherPool()
{
    gather(0, [] { return false; });
}

bool poolHasFree(u64 bytes)
{
    const u64 pages = bytes / pageSize; // usually, the zone alone has enough
    return rtos_ipcZone == nullptr || rtos_ipcZone->freePages > pages || freePages() > pages;
}

bool poolHasRoom(u64 reserve, u64 size)
{
    if (!poolHasFree(reserve))
        return false;
    const auto hasBlock = [order = RTOS_ipcGetOrderForChunk(size + overhead)] { return zoneHasRoom(order); };
    if (!attached() || hasBlock()) [[likely]]
        return true;
    if (rtos_isInterrupted()) // in a signal handler; the zone may be half changed
        return false;
    gather(0, hasBlock);
    return hasBlock();
}

bool repairPool()
{
    if (!zoneRebuild())
        return false;
    u64 count = 0, bytes = 0;
    auto sum = [&](const Message& message) {
        if (message.prefix == prefixGuard && message.owner == 0) {
            ++count;
            bytes += message.size;
        }
    };
    for (u32 part = 0; visitPart(part, sum); ++part) {
    }
    rtos_core->notOwnedCount = count;
    rtos_core->notOwnedBytes = bytes;
    return true;
}

} // namespace AaRtos

using namespace AaRtos;

u32 RTOS_msgPoolUsageGet()
{
    return rtos_ipcZone == nullptr ? 0 : RTOS_ipcPercentOf(rtos_ipcZone->totalPages - freePages());
}

i32 RTOS_msgPoolTotalSizeGet()
{
    return rtos_ipcZone == nullptr ? -1 : i32(rtos_ipcZone->totalPages * pageSize);
}

i32 RTOS_msgPoolFreeSizeGet()
{
    return rtos_ipcZone == nullptr ? -1 : i32(freePages() * pageSize);
}
