// A heap that lives in one area and links everything by offsets, so that processes may map it anywhere.
//
// The area is cut into equal pages. A page is free, holds one block as large as itself, or is cut into equal
// units of which one or two make a block. A two-unit block of classes 5 and 6 may be cut again into the units
// of a smaller family: a sub-page. Every page with room stands in the list of the largest class it can serve.
//
//      0  header (below)
//    432  pages, one every largestBlock + 56 bytes: 24 bytes of header, the units, a guard
//         the rest, when it is worth it: one more page of class 5 that is never given back
//  S - 8  end guard
//
// The caller locks. A process may be killed between any two stores: what counts is then only the state word
// of each page, sub-page and block, which changes in one store; repair() rebuilds all lists and counters from
// those.
#pragma once
#include "AaBase.h"
#include "AaNodeLock.h"

constexpr i32 aaMemHeapErrorCode = 0xBA00000;
constexpr u32 aaMemHeapClasses = 17; // class 0 is a whole page

struct AaMemOffsetHeap {
    struct Page;
    struct Block;
    struct SizeStat {
        u32 size;
        u32 count;
        u32 peak;
    };

    AaNodeLockHolder holder; // of the lock that the owner of the heap uses, when several processes share it
    u32 size;
    u32 total;
    u16 classCount;
    u8 listCount;
    u8 zero;
    u16 pageCount;
    u16 remainderPages;
    u16 pagesInUse;
    u16 peakPages;               // ranOutMark once an allocation found no page
    u32 heads[aaMemHeapClasses]; // 0: free pages
    u32 tails[aaMemHeapClasses];
    u32 pageData; // bytes a page has for its units
    u32 blockSizes[aaMemHeapClasses - 1];
    u32 largestBlock;
    u32 capacities[aaMemHeapClasses - 1];
    u32 largestRequest;
    u32 endGuard;
    u32 sizeCount;
    SizeStat sizes[10]; // by falling size

    static constexpr u16 ranOutMark = 0xFFFF;

    // The area has to be aligned to 8. nullptr when not a single page fits.
    static AaMemOffsetHeap* construct(void* area, u32 size, u32 largestBlock);

    bool fits(u32 request) const;
    // nullptr when full. error is set when the heap is damaged.
    void* allocate(u32 request, u32 callerId, const char*& error);
    bool release(void* address); // false: no block of this heap
    void repair();

private:
    void measureClasses();
    void addFreePages();
    void useRest(u32 bytes);

    Page* page(u32 offset);
    Block* block(u32 offset);
    u32 offsetOf(const void* address) const { return u32(static_cast<const u8*>(address) - bytes()); }
    const u8* bytes() const { return reinterpret_cast<const u8*>(this); }
    u8* bytes() { return reinterpret_cast<u8*>(this); }
    u32 stride() const { return largestBlock + 56; }
    u32 blockSize(u32 cls) const { return cls == 0 ? pageData : blockSizes[cls - 1]; }
    u32 unitSize(const Page* p) const;

    void link(u32 list, Page* p, bool atEnd = false);
    void unlink(Page* p);
    void resetFree(Page* p);
    Page* findPage(u32 cls, const char*& error);
    Page* takeFreePage(u32 cls);
    Page* carve(Page* host, u32 cls);
    Block* takeUnits(Page* p, u32 units);
    void moveToList(Page* p);
    void giveUnits(Page* p, Block* b, u32 units);
    void countRequest(u32 rounded);
    void countRelease(u32 rounded);
    u32 survey(Page* p, bool subPages);
    void settle(Page* p);
};
