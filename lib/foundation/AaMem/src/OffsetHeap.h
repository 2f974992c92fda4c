// A heap that lives in one area and contains only offsets, so that processes may map it anywhere.
//
// The area is divided into equal pages. A page is free, holds one block as large as itself, or is divided
// into equal units; a block takes one or two of them. A two-unit block of classes 5 and 6 may be divided
// again into the units of a smaller family: a sub-page. Each page with room is in the list of the largest
// class that it can serve.
//
//      0  header (below)
//    432  pages, one every largestBlock + 56 bytes: 24 bytes of header, the units, a guard
//         the rest, if large enough: one more page of class 5 that is never given back
//  S - 8  end guard
//
// The caller must lock. A process may be killed between any two stores. Therefore each page, sub-page and
// block has a state word that changes in one store, and repair() rebuilds all lists and counters from these
// words.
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

    AaNodeLockHolder holder; // of the lock that protects a heap shared by several processes
    u32 size;
    u32 total;
    u16 classCount;
    u8 listCount;
    u8 zero;
    u16 pageCount;
    u16 remainderPages;
    u16 pagesInUse;
    u16 peakPages;               // ranOutMark if an allocation ever found no page
    u32 heads[aaMemHeapClasses]; // first page of each class's list; 0: free pages
    u32 tails[aaMemHeapClasses];
    u32 pageData; // bytes in a page for its units
    u32 blockSizes[aaMemHeapClasses - 1];
    u32 largestBlock;
    u32 capacities[aaMemHeapClasses - 1];
    u32 largestRequest;
    u32 endGuard;
    u32 sizeCount;
    SizeStat sizes[10]; // largest first

    static constexpr u16 ranOutMark = 0xFFFF;

    // The area must be aligned to 8. Returns nullptr if not even one page fits.
    static AaMemOffsetHeap* construct(void* area, u32 size, u32 largestBlock);

    bool fits(u32 request) const;
    // Returns nullptr if the heap is full. Sets error if it is damaged.
    void* allocate(u32 request, u32 callerId, const char*& error);
    bool release(void* address); // false if it is not a block of this heap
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
