#include "OffsetHeap.h"

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <cstring>
#include <iterator>
#include <sys/mman.h>
#include <unistd.h>

using Heap = AaMemOffsetHeap;
static_assert(offsetof(Heap, size) == 8 && offsetof(Heap, heads) == 28 && offsetof(Heap, tails) == 96 &&
              offsetof(Heap, pageData) == 164 && offsetof(Heap, largestBlock) == 232 &&
              offsetof(Heap, largestRequest) == 300 && offsetof(Heap, sizes) == 312 && sizeof(Heap) == 432);

// The state word lies at the same place in pages and blocks. The first byte shows whether a two-unit block is
// a free chunk (0xFB), a caller's block (0xDB) or a sub-page (its class).
struct PageState {
    u8 cls;   // the page's list; 0: free, or one whole block
    u8 next;  // units from this one on were never used
    u8 free;  // number of free units
    u8 units; // number of units; remainderPage set for the page at the end of the area
};
struct BlockState {
    u8 mark;
    u8 kind; // class of an allocated block, number of units of a free one
    u8 zero;
    u8 released;
};

struct Heap::Page {
    u32 parent; // the page that contains a sub-page; Untouched for a page never used
    PageState state;
    u32 chunks;  // free pairs of units
    u32 singles; // free single units
    u32 nextPage;
    u32 prevPage;
};

struct Heap::Block {
    u32 link; // the page; in a free block the next free block
    BlockState state;
    u32 size;
    u32 trailer;
};
static_assert(sizeof(Heap::Page) == 24 && sizeof(Heap::Block) == 16);
static_assert(offsetof(Heap::Page, state) == offsetof(Heap::Block, state));

namespace {
constexpr u8 allocatedMark = 0xDB, freeMark = 0xFB, remainderPage = 0x80;
constexpr u32 firstPageAt = sizeof(Heap), blockOverhead = 24, subPageOverhead = 32;
constexpr u32 untouchedMark = 1;

struct Class {
    u8 pageUnits; // units in a page (or sub-page) of this family
    u8 units;     // units in a block
    u8 one;       // the family's class for blocks of one unit
    u8 two;
    u8 host; // class whose block becomes a sub-page; 0: uses whole pages
};
constexpr Class classes[aaMemHeapClasses] = {
    {1, 1, 0, 0, 0},    {4, 2, 3, 1, 0},   {6, 2, 4, 2, 0},   {4, 1, 3, 1, 0},    {6, 1, 4, 2, 0},
    {16, 2, 7, 5, 0},   {24, 2, 8, 6, 0},  {16, 1, 7, 5, 0},  {24, 1, 8, 6, 0},   {8, 2, 11, 9, 5},
    {8, 2, 12, 10, 6},  {8, 1, 11, 9, 5},  {8, 1, 12, 10, 6}, {32, 2, 15, 13, 5}, {32, 2, 16, 14, 6},
    {32, 1, 15, 13, 5}, {32, 1, 16, 14, 6}};

template <class State>
void setState(State& target, State value)
{
    u32 word;
    memcpy(&word, &value, sizeof word);
    __atomic_store_n(reinterpret_cast<u32*>(&target), word, __ATOMIC_RELEASE);
}

u32 roundUp(u32 value)
{
    return (value + 7) & ~7u;
}
u32 guardBits(const void* address)
{
    return u32(reinterpret_cast<uintptr_t>(address)) & 0xFFFFF;
}
u32 unitsOf(PageState s)
{
    return s.units & ~remainderPage;
}

// Allocates the memory of a range that was never used. Otherwise the first store would end the process if
// shared memory is full.
bool provideMemory(const void* start, u32 size)
{
    const uintptr_t page = uintptr_t(sysconf(_SC_PAGESIZE)), at = reinterpret_cast<uintptr_t>(start);
    const uintptr_t begin = (at + page - 1) / page * page, end = (at + size) / page * page;
    void* const memory = reinterpret_cast<void*>(begin);
    if (begin >= end || madvise(memory, end - begin, MADV_POPULATE_WRITE) == 0 ||
        (errno != EFAULT && errno != ENOMEM)) // the kernel does not support MADV_POPULATE_WRITE
        return true;
    madvise(memory, end - begin, MADV_REMOVE); // smaller requests may still succeed
    return false;
}
} // namespace

Heap::Page* Heap::page(u32 offset)
{
    return reinterpret_cast<Page*>(bytes() + offset);
}
Heap::Block* Heap::block(u32 offset)
{
    return reinterpret_cast<Block*>(bytes() + offset);
}
u32 Heap::unitSize(const Page* p) const
{
    return blockSize(classes[p->state.cls].one);
}

Heap* Heap::construct(void* area, u32 size, u32 largestBlock)
{
    size &= ~7u;
    if (largestBlock > 0xFFFFFF00)
        return nullptr;
    const u32 largest = roundUp(largestBlock);
    const u32 stride = largest + 56;
    if (largest < 512 || size <= sizeof(Heap) + 8 || (size - sizeof(Heap) - 8) / stride == 0)
        return nullptr;
    const u32 room = size - u32(sizeof(Heap)) - 8;
    memset(area, 0, sizeof(Heap) + 8);
    Heap* h = static_cast<Heap*>(area);
    h->size = h->total = size;
    h->listCount = aaMemHeapClasses;
    h->largestBlock = largest;
    h->pageData = largest + blockOverhead;
    h->endGuard = size - 8;
    h->pageCount = u16(std::min<u32>(room / stride, 0xFFFE));
    const u32 endMark = 0xBEBE;
    memcpy(h->bytes() + h->endGuard, &endMark, sizeof endMark);

    h->measureClasses();
    h->addFreePages();
    if (const u32 rest = room % stride; h->pageCount == room / stride && rest > 72)
        h->useRest(rest - 72);
    return h;
}

void Heap::measureClasses()
{
    classCount = aaMemHeapClasses - 1;
    for (u32 cls = aaMemHeapClasses - 1; cls > 0; --cls) {
        const Class& c = classes[cls];
        const u32 hostSize = c.host != 0 ? pageData / classes[c.host].pageUnits / 8 * 8 * 2 : 0;
        const u32 data = c.host == 0 ? pageData : hostSize > subPageOverhead ? hostSize - subPageOverhead : 0;
        const u32 bytes = data / c.pageUnits / 8 * 8 * c.units;
        blockSizes[cls - 1] = bytes;
        capacities[cls - 1] = bytes >= blockOverhead + 40 ? bytes - blockOverhead : 0;
        if (capacities[cls - 1] == 0)
            classCount = u16(cls);
    }
}

void Heap::addFreePages()
{
    for (u32 i = 0; i < pageCount; ++i) {
        Page* p = page(firstPageAt + i * stride());
        *p = {untouchedMark, {}, 0, 0, 0, 0};
        resetFree(p);
        link(0, p, true);
        const u32 guard = 0xEB000000 + ((i + 1) << 20) + guardBits(p);
        memcpy(reinterpret_cast<u8*>(p) + stride() - 4, &guard, sizeof guard);
    }
}

// Turns the rest after the last page into one more page for small blocks.
void Heap::useRest(u32 bytes)
{
    const u32 unit = blockSize(7);
    Page* p = page(firstPageAt + pageCount * stride());
    if (bytes < 2 * unit || !provideMemory(p, u32(sizeof *p) + bytes))
        return;
    const u8 units = u8(bytes / unit);
    *p = {};
    setState(p->state, PageState{5, units, units, u8(units | remainderPage)});
    for (u32 i = 0; i < units; i += 2) {
        Block* b = block(offsetOf(p + 1) + i * unit);
        const u8 pair = units - i >= 2 ? 2 : 1;
        u32& list = pair == 2 ? p->chunks : p->singles;
        *b = {list, {freeMark, pair, 0, 0}, 0, 0};
        list = offsetOf(b);
    }
    link(5, p);
    remainderPages = 1;
}

void Heap::resetFree(Page* p)
{
    p->chunks = p->singles = 0;
    setState(p->state, PageState{0, 0, 1, 1});
}

void Heap::link(u32 list, Page* p, bool atEnd)
{
    p->prevPage = atEnd ? tails[list] : 0;
    p->nextPage = atEnd ? 0 : heads[list];
    const u32 offset = offsetOf(p);
    (p->prevPage != 0 ? page(p->prevPage)->nextPage : heads[list]) = offset;
    (p->nextPage != 0 ? page(p->nextPage)->prevPage : tails[list]) = offset;
}

void Heap::unlink(Page* p)
{
    const u32 list = p->state.cls;
    (p->prevPage != 0 ? page(p->prevPage)->nextPage : heads[list]) = p->nextPage;
    (p->nextPage != 0 ? page(p->nextPage)->prevPage : tails[list]) = p->prevPage;
}

// Returns a page for a block of this class: one with room, otherwise a new sub-page, otherwise a free page.
Heap::Page* Heap::findPage(u32 cls, const char*& error)
{
    const Class& c = classes[cls];
    if (cls != 0) {
        if (heads[cls] != 0)
            return page(heads[cls]);
        if (heads[c.two] != 0)
            return page(heads[c.two]);
    }
    if (c.host == 0)
        return takeFreePage(cls);
    Page* host = heads[c.host] != 0 ? page(heads[c.host]) : takeFreePage(c.host);
    Page* sub = host != nullptr ? carve(host, cls) : nullptr;
    if (host != nullptr && sub == nullptr)
        error = "OffsetBMM internal error";
    return sub;
}

Heap::Page* Heap::takeFreePage(u32 cls)
{
    Page* p = heads[0] != 0 ? page(heads[0]) : nullptr;
    if (p == nullptr || (p->parent == untouchedMark && !provideMemory(p, stride()))) {
        peakPages = ranOutMark;
        return nullptr;
    }
    unlink(p);
    p->parent = 0;
    const u8 units = classes[cls].pageUnits;
    p->chunks = p->singles = 0;
    setState(p->state, PageState{classes[cls].two, 0, units, units});
    if (cls != 0)
        link(classes[cls].two, p);
    ++pagesInUse;
    peakPages = std::max(peakPages, pagesInUse);
    return p;
}

Heap::Page* Heap::carve(Page* host, u32 cls)
{
    Block* b = takeUnits(host, 2);
    if (b == nullptr)
        return nullptr;
    auto* sub = reinterpret_cast<Page*>(b);
    const Class& c = classes[cls];
    sub->parent = offsetOf(host);
    sub->chunks = sub->singles = 0;
    setState(sub->state, PageState{c.two, 0, c.pageUnits, c.pageUnits});
    moveToList(host);
    link(c.two, sub);
    return sub;
}

// Takes one or two free units. They stay marked as free until the caller sets a new state. Returns nullptr if
// the page is damaged.
Heap::Block* Heap::takeUnits(Page* p, u32 units)
{
    const u32 unit = unitSize(p), first = offsetOf(p + 1), all = unitsOf(p->state);
    if (p->state.free < units)
        return nullptr;
    const bool single = units == 1 && p->singles != 0;
    if (!single && p->chunks == 0 && p->state.next < all) {
        const u32 count = std::min<u32>(2, all - p->state.next);
        p->chunks = first + p->state.next * unit;
        *block(p->chunks) = {0, {freeMark, u8(count), 0, 0}, 0, 0};
        PageState state = p->state;
        state.next = u8(state.next + count);
        setState(p->state, state);
    }
    u32& list = single ? p->singles : p->chunks;
    const u32 end = first + all * unit;
    if (list < first || list >= end ||
        (block(list)->link != 0 && (block(list)->link < first || block(list)->link >= end)))
        return nullptr;
    Block* b = block(list);
    list = b->link;
    if (units == 1 && b->state.kind == 2) {
        Block* second = block(offsetOf(b) + unit);
        *second = {p->singles, {freeMark, 1, 0, 0}, 0, 0};
        p->singles = offsetOf(second);
    }
    p->state.free = u8(p->state.free - units);
    return b;
}

// Moves a page that lost units to the right list: none if it is full, the one-unit class's if it has no free
// pair.
void Heap::moveToList(Page* p)
{
    const Class& c = classes[p->state.cls];
    if (p->state.cls == 0)
        return;
    if (p->state.free == 0) {
        unlink(p);
    } else if (p->state.cls == c.two && p->chunks == 0 && p->state.next == unitsOf(p->state)) {
        unlink(p);
        p->state.cls = c.one;
        link(c.one, p, true);
    }
}

bool Heap::fits(u32 request) const
{
    return request >= 4 && u64(request) + blockOverhead <= pageData;
}

void* Heap::allocate(u32 request, u32 callerId, const char*& error)
{
    const u32 rounded = roundUp(request);
    countRequest(rounded);
    largestRequest = std::max(largestRequest, request);
    u32 cls = classCount;
    while (cls > 0 && blockSize(cls) < rounded + blockOverhead)
        --cls;
    Page* p = findPage(cls, error);
    if (p == nullptr)
        return nullptr;
    Block* b = takeUnits(p, classes[cls].units);
    if (b == nullptr) {
        error = "OffsetBMM allocation error";
        return nullptr;
    }
    auto* address = reinterpret_cast<u8*>(b + 1);
    b->link = offsetOf(p);
    b->size = request;
    b->trailer = offsetOf(address + rounded);
    setState(b->state, BlockState{allocatedMark, u8(cls), 0, 0});
    moveToList(p);
    const u32 trailer = 0xE0D00000 + guardBits(b);
    memcpy(address + rounded, &trailer, sizeof trailer);
    memcpy(address, &callerId, sizeof callerId);
    return address;
}

bool Heap::release(void* address)
{
    const u32 offset = offsetOf(address);
    if (offset < firstPageAt + sizeof(Page) + sizeof(Block) || offset >= size || offset % 8 != 0)
        return false;
    Block* b = static_cast<Block*>(address) - 1;
    if (b->state.mark != allocatedMark || b->state.kind >= aaMemHeapClasses || b->link < firstPageAt ||
        b->link >= offset)
        return false;
    Page* p = page(b->link);
    const u32 rounded = roundUp(b->size);
    if (rounded < size - offset)
        bytes()[offset + rounded + 3] |= 0x0F;
    countRelease(rounded);
    giveUnits(p, b, classes[b->state.kind].units);
    return true;
}

void Heap::giveUnits(Page* p, Block* b, u32 units)
{
    const Class& c = classes[p->state.cls];
    const bool wasFull = p->state.free == 0;
    u32& list = units == 2 || c.pageUnits == 1 ? p->chunks : p->singles;
    b->link = list;
    setState(b->state, BlockState{freeMark, u8(units), 0, 0xFF});
    list = offsetOf(b);
    p->state.free = u8(p->state.free + units);

    if (p->state.free == p->state.units) { // never true for the page at the end of the area
        if (!wasFull)
            unlink(p);
        if (p->parent != 0) {
            giveUnits(page(p->parent), reinterpret_cast<Block*>(p), 2);
        } else {
            resetFree(p);
            link(0, p);
            --pagesInUse;
        }
    } else if (wasFull || (units == 2 && p->state.cls != c.two)) {
        if (!wasFull)
            unlink(p);
        p->state.cls = units == 2 ? c.two : c.one;
        link(p->state.cls, p);
    }
}

void Heap::countRequest(u32 rounded)
{
    SizeStat* end = sizes + sizeCount;
    SizeStat* at = std::find_if(sizes, end, [&](const SizeStat& s) { return s.size <= rounded; });
    if (at == std::end(sizes)) {
        --at;
    } else if (at == end || at->size != rounded) {
        sizeCount = std::min<u32>(sizeCount + 1, std::size(sizes));
        std::move_backward(at, sizes + sizeCount - 1, sizes + sizeCount);
        *at = {rounded, 0, 0};
    }
    at->peak = std::max(at->peak, ++at->count);
}

void Heap::countRelease(u32 rounded)
{
    SizeStat* at =
        std::find_if(sizes, sizes + sizeCount, [&](const SizeStat& s) { return s.size < rounded; });
    if (at != sizes && (at - 1)->count > 0)
        --(at - 1)->count;
}

// Rebuilds a page's lists from the state words of its units and returns the number of free units. Unreadable
// units count as used.
u32 Heap::survey(Page* p, bool subPages)
{
    const u32 unit = unitSize(p), all = unitsOf(p->state);
    u32 free = all - p->state.next;
    p->chunks = p->singles = 0;
    for (u32 i = 0; i < p->state.next;) {
        Block* b = block(offsetOf(p + 1) + i * unit);
        BlockState state = b->state;
        u32 units = 2;
        if (state.mark == allocatedMark && state.kind < aaMemHeapClasses) {
            units = classes[state.kind].units;
        } else if (subPages && state.mark < aaMemHeapClasses && classes[state.mark].host != 0) {
            auto* sub = reinterpret_cast<Page*>(b);
            sub->parent = offsetOf(p);
            if (survey(sub, false) == sub->state.units)
                state = {freeMark, 2, 0, 0xFF};
            else
                settle(sub);
        } else if (state.mark != freeMark || state.kind == 0 || state.kind > 2) {
            break;
        }
        if (state.mark == freeMark) {
            units = state.kind;
            u32& list = units == 2 || all == 1 ? p->chunks : p->singles;
            b->link = list;
            setState(b->state, state);
            list = offsetOf(b);
            free += units;
        }
        i += units;
    }
    p->state.free = u8(free);
    return free;
}

void Heap::settle(Page* p)
{
    const Class& c = classes[p->state.cls];
    p->state.cls = p->chunks != 0 || p->state.next < unitsOf(p->state) ? c.two : c.one;
    if (p->state.free != 0)
        link(p->state.cls, p);
}

void Heap::repair()
{
    memset(heads, 0, sizeof heads);
    memset(tails, 0, sizeof tails);
    pagesInUse = 0;
    for (u32 i = 0; i < u32(pageCount) + remainderPages; ++i) {
        Page* p = page(firstPageAt + i * stride());
        if (p->state.cls >= aaMemHeapClasses)
            continue;
        if (survey(p, true) == p->state.units) {
            resetFree(p);
            link(0, p, true);
        } else {
            settle(p);
            pagesInUse += (p->state.units & remainderPage) == 0;
        }
    }
}
