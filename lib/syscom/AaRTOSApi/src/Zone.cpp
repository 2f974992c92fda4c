/*
 * Divides the shared pool into blocks of 256 bytes times a power of two, the order, by the buddy
 * method. Each order has a circular list of free blocks, a map with a bit per pair of buddies and
 * a map of the allocated blocks. Links are offsets from the zone, so they hold wherever a process
 * maps it. The allocation maps are decisive: zoneRebuild derives the lists and pair maps from them
 * after damage. Nothing here takes a lock, so callers must hold the pool's lock for changes.
 */
#include "Zone.h"

#include "AaAssert.h"
#include "AaReport.h"
#include "Print.h"
#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>

namespace AaRtos {

Zone* rtos_ipcZone = nullptr;

namespace {

constexpr u64 freePrefix = freeGuard;
constexpr u64 freeSuffix = 0x42554559; // "BUEY"
constexpr u64 mapsOffset = sizeof(Zone);
static_assert(mapsOffset == 608 && sizeof(FreeArea) == 64);

u64 usageFactor = 0; // 2^33 / pages

// Copies of values that never change. In the zone, they share cache lines with values that other processes
// write.
u64 totalPages = 0, pageOffset = 0;
u8* pairMaps[orderCount];
u8* allocationMaps[orderCount];

u8* base()
{
    return reinterpret_cast<u8*>(rtos_ipcZone);
}
FreeBlock& blockAt(u64 offset)
{
    return *reinterpret_cast<FreeBlock*>(base() + offset);
}
u64 offsetOf(const void* address)
{
    return u64(static_cast<const u8*>(address) - base());
}
u64 offsetOfPage(u64 page)
{
    return pageOffset + page * pageSize;
}
// A list's head is treated as a block at the start of its area, so list must stay the first member
// there. An empty list links to its own head, which spares insert and unlink a special case.
u64 anchorOf(u32 order)
{
    return offsetOf(&rtos_ipcZone->area[order]);
}
// Does not check the address; callers compare the result with totalPages. An address just below
// the first page wraps around to page 0xFFFFFF.
u64 pageOf(const void* address)
{
    return ((offsetOf(address) - pageOffset) >> 8) & 0xFFFFFF;
}

// The owner of a block may read the block's bits without the lock.
bool testBit(const u8* map, u64 bit)
{
    return (__atomic_load_n(map + (bit >> 3), __ATOMIC_RELAXED) >> (bit & 7) & 1) != 0;
}
bool toggleBit(u8* map, u64 bit) // returns the value before
{
    // Load and store are separate steps, so two writers at once could lose a neighbouring bit.
    // Readers without the lock see the byte before or after the change.
    u8 *byte = map + (bit >> 3), before = __atomic_load_n(byte, __ATOMIC_RELAXED);
    u8 mask = u8(1u << (bit & 7));
    __atomic_store_n(byte, before ^ mask, __ATOMIC_RELAXED);
    return (before & mask) != 0;
}
// The bit is 1 while exactly one of the two buddies is free. Pages 4 and 6 share bit 1 in order 1,
// because both give 1 when shifted by 2. When a block is being freed, true means that its buddy is
// already free.
bool togglePair(u32 order, u64 page)
{
    return toggleBit(pairMaps[order], page >> (order + 1));
}

void learnLayout()
{
    totalPages = rtos_ipcZone->totalPages;
    pageOffset = rtos_ipcZone->pageOffset;
    for (u32 order = 0; order < orderCount; ++order) {
        pairMaps[order] = base() + rtos_ipcZone->area[order].pairMap;
        allocationMaps[order] = base() + rtos_ipcZone->area[order].allocationMap;
    }
}

// Puts the block at the front, so the one freed last is used first. This overwrites the beginning
// of the block.
void insert(u32 order, u64 offset)
{
    u64 anchor = anchorOf(order);
    FreeBlock& head = blockAt(anchor);
    blockAt(offset) = {freePrefix, head.next, anchor, freeSuffix};
    blockAt(head.next).previous = offset;
    head.next = offset;
}

void unlink(FreeBlock& block)
{
    blockAt(block.previous).next = block.next;
    blockAt(block.next).previous = block.previous;
    block.next = block.previous = 0;
}

// Order of the allocated block that starts at the page, or -1.
i32 allocatedOrder(u64 page)
{
    // Blocks are aligned to their size, which limits the orders to test: at page 12 a block can
    // have at most order 2, so bits 12, 6 and 3 of the first three maps are read.
    u32 highest = page == 0 ? orderCount - 1 : std::min<u32>(u32(std::countr_zero(page)), orderCount - 1);
    for (u32 order = 0; order <= highest; ++order)
        if (testBit(allocationMaps[order], page >> order))
            return i32(order);
    return -1;
}

// Returns true if the free block was damaged, for example by a write beyond the end of a message. The free
// lists have then been rebuilt, without using the block's links.
bool mendIfDamaged(const FreeBlock& block)
{
    if (block.prefix == freePrefix && block.suffix == freeSuffix)
        return false;
    zoneRebuild();
    return true;
}

// Takes a free block out of the lists. If a larger one has to be split, its lower halves stay free.
void* take(u32 order)
{
    Zone& zone = *rtos_ipcZone;
    u32 found = zoneOrderFor(order);
    if (found == orderCount)
        return nullptr;
    u64 offset = zone.area[found].list.next;
    // The rebuild may have changed which orders have free blocks, so the search starts again.
    if (mendIfDamaged(blockAt(offset)))
        return take(order);
    u64 page = (offset - pageOffset) / pageSize;
    unlink(blockAt(offset));
    // Blocks of the highest order have no buddy and no pair map.
    if (found < orderCount - 1)
        togglePair(found, page);
    zone.freePages -= 1u << order;
    // For one page out of a free block of order 2 at page 8, this lists pages 8 to 9 as order 1
    // and page 10 as order 0, and returns page 11. freePages has dropped by 1 only.
    while (found > order) {
        --found;
        insert(found, offset);
        togglePair(found, page);
        page += 1u << found;
        offset += u64(pageSize) << found;
    }
    return base() + offset;
}

// Puts a block back and merges it with its free buddies.
void giveBack(u64 page, u32 order)
{
    Zone& zone = *rtos_ipcZone;
    zone.freePages += 1u << order;
    // Undoes the split in take: page 11 finds its buddy 10 free, together they find 8, and pages 8
    // to 11 become one block of order 2. The loop ends at the first buddy that is in use, whose
    // pair bit is then 1.
    for (; order < orderCount - 1 && togglePair(order, page); ++order) {
        u64 buddy = page ^ (1u << order);
        // The rebuild has already listed this block as free and counted its pages, because its
        // allocation bit was cleared before.
        if (mendIfDamaged(blockAt(offsetOfPage(buddy))))
            return;
        unlink(blockAt(offsetOfPage(buddy)));
        page &= ~u64(1u << order);
    }
    insert(order, offsetOfPage(page));
}

} // namespace

// Returns the smallest order, from the given one up, that has a free block, or orderCount. Without
// the pool's lock, the answer may be out of date at once.
__attribute__((no_sanitize("thread"))) u32 zoneOrderFor(u32 order)
{
    while (order < orderCount &&
           __atomic_load_n(&rtos_ipcZone->area[order].list.next, __ATOMIC_RELAXED) == anchorOf(order))
        ++order;
    return order;
}

// Discards lists, pair maps and the free count, and derives them from the allocation maps. Returns
// false if an allocated block reaches beyond the last page; the lists are then incomplete.
bool zoneRebuild()
{
    Zone& zone = *rtos_ipcZone;
    for (u32 order = 0; order < orderCount; ++order) {
        u64 anchor = anchorOf(order);
        zone.area[order].list = {freePrefix, anchor, anchor, freeSuffix};
        std::memset(base() + zone.area[order].pairMap, 0, zone.area[order].pairMapSize);
    }
    zone.freePages = 0;
    for (u64 page = 0; page < zone.totalPages;) {
        if (i32 order = allocatedOrder(page); order >= 0) {
            page += 1u << order;
            if (page > zone.totalPages)
                return false;
            continue;
        }
        u64 end = page + 1;
        while (end < zone.totalPages && allocatedOrder(end) < 0)
            ++end;
        // Free pages 5 to 11 become 5 alone, 6 to 7 and 8 to 11: the alignment of the page limits
        // the first two, the length of the rest limits the third.
        while (page < end) { // the biggest aligned blocks that fit
            u32 order = u32(std::min({page == 0 ? 63 : std::countr_zero(page),
                                      int(std::bit_width(end - page)) - 1, int(orderCount) - 1}));
            insert(order, offsetOfPage(page));
            if (order < orderCount - 1)
                togglePair(order, page);
            zone.freePages += 1u << order;
            page += 1u << order;
        }
    }
    return true;
}

// Numbers the 64-bit words of all allocation maps in sequence, order 0 first, so a caller can go
// through the pool in small steps until the result is false.
bool zoneVisitWord(u32 index, ZoneVisitor visit, void* context)
{
    const Zone& zone = *rtos_ipcZone;
    u32 order = 0;
    u64 word = index;
    while (order < orderCount && word >= zone.area[order].allocationMapSize / 8)
        word -= zone.area[order++].allocationMapSize / 8;
    if (order == orderCount)
        return false;
    const u8* bytes = base() + zone.area[order].allocationMap + word * 8;
    // Bit 3 of word 1 is block 67, which starts at page 67 in order 0 and at page 268 in order 2.
    // Each byte is copied before its visits, so the visitor may clear the bit of the block it
    // gets.
    for (u32 byte = 0; byte < 8; ++byte)
        for (u8 bits = bytes[byte]; bits != 0; bits &= u8(bits - 1))
            visit(context,
                  base() + offsetOfPage((word * 64 + byte * 8 + u32(std::countr_zero(bits))) << order));
    return true;
}

} // namespace AaRtos

using namespace AaRtos;

void RTOS_ipcInitCe(void* pool, u64 size)
{
    rtos_ipcZone = static_cast<Zone*>(pool);
    Zone& zone = *rtos_ipcZone;
    zone.size = size;
    // The maps have bits for all pages of the pool, also for those that the maps themselves use.
    u64 offset = mapsOffset, lastPage = (size >> 8) - 1;
    // Sizes are rounded up to whole 64-bit words, as zoneVisitWord needs. A pool of 4096 pages
    // gets 256 bytes of pair bits and 512 bytes of allocation bits in order 0.
    for (u32 order = 0; order < orderCount - 1; ++order) {
        zone.area[order].pairMap = offset;
        zone.area[order].pairMapSize = ((lastPage >> (order + 4)) + 8) & ~u64(7);
        offset += zone.area[order].pairMapSize;
    }
    zone.area[orderCount - 1].pairMap = zone.area[orderCount - 1].pairMapSize = 0;
    for (u32 order = 0; order < orderCount; ++order) {
        zone.area[order].allocationMap = offset;
        zone.area[order].allocationMapSize = ((lastPage >> (order + 3)) + 8) & ~u64(7);
        offset += zone.area[order].allocationMapSize;
    }
    std::memset(base() + mapsOffset, 0, offset - mapsOffset);
    zone.pageOffset = (offset + pageSize - 1) / pageSize * pageSize;
    zone.totalPages = (size - zone.pageOffset) / pageSize;
    // Comes first, because the rebuild uses the copied pointers. As no allocation bit is set yet,
    // the rebuild puts every page into the free lists.
    learnLayout();
    zoneRebuild();
}

// Attaches to a zone that is already laid out and writes nothing to it. RTOS_ipcPercentOf depends
// on this call, because RTOS_ipcInitCe does not set usageFactor.
void RTOS_ipcInitEe(void* pool)
{
    rtos_ipcZone = static_cast<Zone*>(pool);
    if (pool == nullptr)
        print.err("%s: ipc address is NULL", __func__);
    else if (rtos_ipcZone->totalPages == 0)
        print.err("%s: rtos_ipcZone->total_pages is 0", __func__);
    else {
        usageFactor = (u64(1) << 33) / rtos_ipcZone->totalPages;
        learnLayout();
    }
}

u32 RTOS_ipcGetOrderForChunk(u64 size)
{
    if (size == 0)
        AaErrorAssertion("size != 0UL", __FILE_NAME__, __LINE__);
    // Sizes up to 256 give order 0 and 257 gives order 1. For 1000, 999 >> 8 is 3, which has two
    // bits, so the order is 2 and the block has 1024 bytes.
    return u32(std::bit_width((size - 1) >> 8));
}

u64 RTOS_ipcGetAllocatedSize(u64 size)
{
    return u64(pageSize) << RTOS_ipcGetOrderForChunk(size);
}

void* RTOS_ipcAlloc(u64 size, const void* head, u32 headSize)
{
    if (rtos_ipcZone == nullptr)
        AaErrorAssertion("((void *)0) != zone", __FILE_NAME__, __LINE__);
    if (size > pageSize << (orderCount - 1)) {
        print.err("%s: Request could not be satisfied for size:%lu", __func__,
                  static_cast<unsigned long>(size));
        return nullptr;
    }
    u32 order = RTOS_ipcGetOrderForChunk(size);
    void* block = take(order);
    if (block != nullptr) {
        // The header is written before the bit is set. If the process dies in between, the block
        // still counts as free, and a set bit implies a complete header.
        std::memcpy(block, head, headSize);
        std::atomic_signal_fence(std::memory_order_seq_cst);
        toggleBit(allocationMaps[order], pageOf(block) >> order);
    }
    return block;
}

i32 RTOS_ipcOrderOf(const void* address, u32 likely)
{
    const u64 page = pageOf(address);
    if (page >= totalPages || (offsetOf(address) - pageOffset) % pageSize != 0)
        return -1;
    // The caller's guess saves the search, but counts only if a block of that order really starts
    // at the page.
    if (likely < orderCount && page % (1u << likely) == 0 && testBit(allocationMaps[likely], page >> likely))
        return i32(likely);
    return allocatedOrder(page);
}

// Returns false, without printing, if no allocated block starts at the address, for instance
// because it was freed before. RTOS_ipcReportFree prints the error separately, so that this can be
// done without the pool's lock.
bool RTOS_ipcFree(void* address)
{
    if (rtos_ipcZone == nullptr)
        AaErrorAssertion("((void *)0) != zone", __FILE_NAME__, __LINE__);
    if (address <= static_cast<const void*>(rtos_ipcZone))
        AaErrorAssertion("(char*)address > (char*)zone", __FILE_NAME__, __LINE__);
    const i32 order = RTOS_ipcOrderOf(address);
    if (order < 0)
        return false;
    const u64 page = pageOf(address);
    // Cleared first, so that a rebuild, in giveBack or after the death of the process, finds the
    // block free.
    toggleBit(allocationMaps[order], page >> order);
    std::atomic_signal_fence(std::memory_order_seq_cst);
    blockAt(offsetOf(address)).prefix = 0;
    giveBack(page, u32(order));
    return true;
}

void RTOS_ipcReportFree(void* address)
{
    const Zone& zone = *rtos_ipcZone;
    if (pageOf(address) < zone.totalPages) {
        print.wrn("%s: Cannot free address:%#08lX because it has not been allocated", "RTOS_ipcFree",
                  reinterpret_cast<unsigned long>(address));
        return;
    }
    // Limits the dump to the pool: an address beyond its end, or below its start where the offset
    // wraps around, gives 0 bytes.
    u64 left = offsetOf(address) < zone.size ? zone.size - offsetOf(address) : 0;
    AaSysLogPrintHD(Err, address, u32(std::min<u64>(64, left)), "Destroying msg=%p at invalid page index=%ld",
                    address, long(pageOf(address)));
    print.err("ipc pool info: pool STARTADR=%p, size=%ld, total pages=%ld, page offset=%ld, page addr=%p",
              static_cast<const void*>(&zone), long(zone.size), long(zone.totalPages), long(zone.pageOffset),
              static_cast<const void*>(zone.area));
    AaErrorExceptionRaise(EAaErrorFatality_Fatal, aaCodeTransport, nullptr, 0, "Invalid ipc page Fault",
                          __FILE_NAME__, __LINE__);
}

u32 RTOS_ipcPercentOf(u64 pages)
{
    // Adding 2^32, half of the divisor, rounds to the nearest percent: of 1000 pages, 250 give 25
    // and 256 give 26.
    return u32((pages * (usageFactor * 100) + (u64(1) << 32)) >> 33);
}

u32 RTOS_ipcIsBuffFree(const void* address)
{
    const Zone* zone = rtos_ipcZone;
    if (zone == nullptr || address < static_cast<const void*>(base() + zone->pageOffset))
        return 0;
    u64 offset = offsetOf(address) - zone->pageOffset, page = offset / pageSize;
    if (page >= zone->totalPages || offset % pageSize != 0)
        return 0;
    u32 guard;
    std::memcpy(&guard, address, sizeof guard);
    if (guard == freeGuard)
        return 1;
    // Unlike allocatedOrder, this tests all orders, so it also recognises a page inside an
    // allocated block: page 13 belongs to the block of order 2 at page 12, as both give bit 3.
    for (u32 order = 0; order < orderCount; ++order)
        if (testBit(allocationMaps[order], page >> order))
            return 0;
    return 1;
}
