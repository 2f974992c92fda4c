#include "Pool.h"

#include "AaRTOSApi.h"
#include "AaRTOSLargeBlocks.h"
#include <bit>
#include <cstring>

namespace AaRtos {

namespace {

constexpr u32 takesBetweenLooks = 16;
constexpr u32 mostMoved = 8; // blocks of other sizes that one allocation puts back: others wait for the lock

// Newest block in the low half, number of pages in the high half. It lies in slot 0, which belongs to no
// thread.
std::atomic_ref<u64> returned()
{
    return std::atomic_ref(rtos_core->eus[0].thread);
}
u32 orderOf(const Message& message)
{
    return u32(std::bit_width(message.mask / pageSize));
}
u32 pagesOf(u32 order)
{
    return 1u << order;
}

// Takes the stack over; the list of reusable blocks is empty.
void takeReturned()
{
    u64 seen = returned().load(std::memory_order_acquire);
    if (u32(seen) == noOffset)
        return;
    do
        rtos_core->reusable = u32(seen);
    while (!returned().compare_exchange_weak(seen, noOffset));
    rtos_ipcZone->freePages += seen >> 32;
}

// NULL at the end of the list. A list that somebody wrote over is given up: its blocks come back when the
// processes end that released them.
Message* firstReusable(u32& order)
{
    const u32 offset = rtos_core->reusable;
    if (offset == noOffset)
        return nullptr;
    Message* block = messageAt(offset);
    const i32 found = offset < u32(msgPoolSize) && block->prefix == freeGuard
                          ? RTOS_ipcOrderOf(block, orderOf(*block))
                          : -1;
    if (found < 0) {
        rtos_core->reusable = noOffset;
        zoneRebuild(); // counts what is free
        return nullptr;
    }
    order = u32(found);
    return block;
}

void putIntoZone(Message* block, u32 order)
{
    block->process = thisProcess.word;
    orderStores();
    rtos_core->reusable = block->next;
    rtos_ipcZone->freePages -= pagesOf(order);
    RTOS_ipcFree(block);
}

// Fills in everything but the links, the prefix guard last: until then the block is still a released one.
void restart(Message* block, const NewMessage& start)
{
    const Message& header = start.header;
    block->process = header.process;
    std::memcpy(&block->queuedAt, &header.queuedAt, sizeof start - offsetof(Message, queuedAt));
    orderStores();
    block->prefix = prefixGuard;
    orderStores();
}

Message* reuse(const NewMessage& start)
{
    if (rtos_core->reusable == noOffset && ++thisThread.takes % takesBetweenLooks == 0)
        takeReturned();
    const u32 wanted = RTOS_ipcGetOrderForChunk(start.header.mask + 1u);
    u32 order;
    for (u32 moved = 0; moved < mostMoved; ++moved) {
        Message* block = firstReusable(order);
        if (block == nullptr)
            break;
        if (order != wanted) {
            putIntoZone(block, order);
            continue;
        }
        restart(block, start);
        rtos_core->reusable = block->next;
        rtos_ipcZone->freePages -= pagesOf(order);
        if (block->next != noOffset)
            __builtin_prefetch(messageAt(block->next), 1);
        return block;
    }
    return nullptr;
}

// Only compares, so it does without the lock. The ends of a list are the same with one block and with none.
__attribute__((no_sanitize("thread"))) bool zoneHasTwoLargeBlocks()
{
    const FreeBlock& list = rtos_ipcZone->area[orderCount - 1].list;
    return __atomic_load_n(&list.next, __ATOMIC_RELAXED) != __atomic_load_n(&list.previous, __ATOMIC_RELAXED);
}

} // namespace

void initPool()
{
    rtos_core->reusable = noOffset;
    returned() = noOffset;
}

Message* takeFromPool(const NewMessage& start)
{
    if (Message* block = reuse(start); block != nullptr)
        return block;
    const u64 size = start.header.mask + 1u;
    void* block = RTOS_ipcAlloc(size, &start, sizeof start);
    if (block == nullptr) {
        gatherPool();
        block = RTOS_ipcAlloc(size, &start, sizeof start);
    }
    return static_cast<Message*>(block);
}

void giveToPool(Message* message)
{
    const i32 order = RTOS_ipcOrderOf(message, orderOf(*message));
    if (order < 0) {
        RTOS_ipcReportFree(message);
        return;
    }
    u64 seen = returned().load(std::memory_order_relaxed);
    do
        message->next = u32(seen);
    while (!returned().compare_exchange_weak(seen,
                                             ((seen >> 32) + pagesOf(u32(order))) << 32 | offsetOf(message)));
}

void gatherPool()
{
    u32 order;
    do {
        while (Message* block = firstReusable(order))
            putIntoZone(block, order);
        takeReturned();
    } while (rtos_core->reusable != noOffset);
}

bool poolHasLargeBlocks()
{
    if (rtos_ipcZone == nullptr || !attached() || zoneHasTwoLargeBlocks()) [[likely]]
        return true;
    PoolLock lock;
    gatherPool();
    return zoneHasTwoLargeBlocks();
}

bool repairPool()
{
    if (!zoneRebuild())
        return false;
    // The holder may have died before it had taken the returned blocks over, or with one of them half handed
    // out.
    for (u32 at = u32(returned().load()); at != noOffset && rtos_core->reusable != noOffset;
         at = messageAt(at)->next)
        if (at == rtos_core->reusable)
            rtos_core->reusable = noOffset;
    if (u32 first = rtos_core->reusable; first < u32(msgPoolSize) && messageAt(first)->prefix == prefixGuard)
        rtos_core->reusable = messageAt(first)->next;
    u32 order;
    while (Message* block = firstReusable(order)) {
        rtos_ipcZone->freePages += pagesOf(order);
        putIntoZone(block, order);
    }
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

static u64 freePages()
{
    return rtos_ipcZone->freePages +
           (rtos_core == nullptr ? 0 : returned().load(std::memory_order_relaxed) >> 32);
}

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
