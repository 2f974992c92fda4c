// The offset heap's functions, and its operations for a pool.
#include "AaError.h"
#include "AaMemHeaps.h"
#include "AaMemSys.h"
#include "OffsetHeap.h"

// Wraps the offset heap in argument checks and error reports, and adapts it to the operations that
// a pool handler needs. The heap lives at the start of the area it manages, so a block is
// identified by its distance from there, wherever a process has mapped the area. OffsetBmmInitHeap
// must come first, and it may move the caller's pointer. The pool operations receive the heap by
// value and pass on the address of a local copy, as the functions below them expect.
#define FILE_NAME "AaMem_OffsetBmmPool"

static void report(const char* text, i32 line)
{
    AaMemSysExceptionRaise(0, FILE_NAME, line, "%s", text);
}

static AaMemOffsetHeap* heapOf(void* heap)
{
    return static_cast<AaMemOffsetHeap*>(heap);
}

// Returns 1 on success and 0 on failure. Callers must go on with the changed pointer, not with the
// address they passed in.
u32 OffsetBmmInitHeap(void** heap, u32 size, u32 largestBlock)
{
    if (heap == nullptr || *heap == nullptr) {
        report("user passed null to pool pointer", __LINE__);
        return 0;
    }
    if (size == 0) {
        report("user passed total size 0", __LINE__);
        return 0;
    }
    // The distance to the next multiple of 8: an address ending in 0x1003 gives 5 and becomes
    // 0x1008.
    const u32 shift = u32(-reinterpret_cast<uintptr_t>(*heap) & 7);
    void* aligned = static_cast<u8*>(*heap) + shift;
    // The first test must come first, or the subtraction would wrap to a huge size.
    if (size <= shift || AaMemOffsetHeap::construct(aligned, size - shift, largestBlock) == nullptr)
        return 0;
    *heap = aligned;
    return 1;
}

// Returns NULL if the heap has no room left, so the caller can react. A size that no page can
// hold, or a damaged page, is fatal even here.
void* OffsetBmmAllocNil(void** heap, u32 size, u32 callerId)
{
    if (heap == nullptr || *heap == nullptr) {
        report("user passed null to pool pointer", __LINE__);
        return nullptr;
    }
    if (size == 0) {
        report("user requested 0 bytes", __LINE__);
        return nullptr;
    }
    AaMemOffsetHeap* h = heapOf(*heap);
    // At least 4 bytes are required, since the heap stores the caller's id at the start of the new
    // block.
    const char* error = h->fits(size) ? nullptr : "OffsetBMM allocation error";
    void* address = error == nullptr ? h->allocate(size, callerId, error) : nullptr;
    // The heap sets the text only for internal errors; when it merely runs out of pages, it stays
    // NULL.
    if (error != nullptr)
        AaErrorFatalExceptionRaise(aaMemHeapErrorCode, nullptr, 0, error, FILE_NAME, __LINE__);
    return address;
}

void* OffsetBmmAlloc(void** heap, u32 size, u32 callerId)
{
    void* address = OffsetBmmAllocNil(heap, size, callerId);
    if (address == nullptr)
        AaErrorFatalExceptionRaise(aaMemHeapErrorCode, nullptr, 0, "OffsetBMM allocation failed", FILE_NAME,
                                   __LINE__);
    return address;
}

// A block that was already released no longer has its allocated mark, so releasing it again is
// fatal, as is any NULL.
void OffsetBmmFree(void** heap, void** pointer)
{
    if (heap == nullptr || *heap == nullptr || pointer == nullptr || *pointer == nullptr ||
        !heapOf(*heap)->release(*pointer))
        AaErrorFatalExceptionRaise(i32(0x80000000), nullptr, 0, "OffsetBMM invalid parameter", FILE_NAME,
                                   __LINE__);
    *pointer = nullptr;
}

// Only forgets the pointer; the area itself is not touched.
void OffsetBmmResetHeap(void** heap)
{
    *heap = nullptr;
}

u32 GetOffsetBmmInfo(void* heap, SAaMemOffsetBmmInfo* info)
{
    if (heap == nullptr || info == nullptr) {
        report("user passed null to pool or info pointer", __LINE__);
        return 1;
    }
    const AaMemOffsetHeap* h = heapOf(heap);
    // Once a request finds no page, the peak holds a mark instead of a number, and all pages then
    // count as used.
    const bool ranOut = h->peakPages == AaMemOffsetHeap::ranOutMark;
    const u32 peak = ranOut ? h->pageCount : h->peakPages;
    *info = {};
    info->heap = heap;
    info->total = h->total;
    // With 10 pages of 1024 bytes, a peak of 6 and 4 in use, 4096 bytes were never used and 2048
    // are reusable.
    info->neverUsed = (h->pageCount - peak) * h->largestBlock;
    // The extra 1 lifts the value above the total, which tells readers that the heap ran out.
    info->used = info->total - info->neverUsed + (ranOut ? 1 : 0);
    info->reusable = (peak - h->pagesInUse) * h->largestBlock;
    info->largestRequest = h->largestRequest != 0 ? h->largestRequest : h->largestBlock;
    info->capacities[info->capacityCount++] = h->largestBlock;
    // Classes too small to hold a block have capacity 0 and are left out, so the list has no gaps.
    for (u32 i = 0; i < 9; ++i)
        if (h->capacities[i] != 0)
            info->capacities[info->capacityCount++] = h->capacities[i];
    info->sizeCount = h->sizeCount;
    for (u32 i = 0; i < h->sizeCount; ++i)
        info->sizes[i] = {h->sizes[i].size, h->sizes[i].count, h->sizes[i].peak};
    return 0;
}

u32 AaMemPoolInit_OffsetBmm(void** heap, u32 size, u32 largestBlock)
{
    return OffsetBmmInitHeap(heap, size, largestBlock);
}

void* AaMemAllocator_OffsetBmm(void* heap, u32 size, u32 callerId)
{
    return OffsetBmmAllocNil(&heap, size, callerId);
}

void* AaMemSafeAllocator_OffsetBmm(void* heap, u32 size, u32 callerId)
{
    return OffsetBmmAlloc(&heap, size, callerId);
}

void AaMemUnAllocator_OffsetBmm(SAaMemBlockHeader** header)
{
    // The heap must be looked up before the release, because the pool id is read from the block's
    // header.
    void* heap = AaMemPoolOpaqueGet(*header);
    void* address = *header;
    OffsetBmmFree(&heap, &address);
    *header = nullptr;
}

u32 AaMemPoolInfoReader_OffsetBmm(void* heap, SAaMemPoolInfo* info)
{
    SAaMemOffsetBmmInfo full;
    // Passing NULL for the heap when info is NULL lets one check report both cases.
    if (GetOffsetBmmInfo(info != nullptr ? heap : nullptr, &full) != 0)
        return 1;
    info->currentSize = full.total;
    info->used = full.used;
    info->biggestBlock = full.largestRequest;
    return 0;
}

// Tests only the pointers, not the contents of the block.
u32 AaMemValidityChecker_OffsetBmm(void* heap, SAaMemBlockHeader* header)
{
    if (heap != nullptr && header != nullptr)
        return 0;
    report("user passed null to pool or block pointer", __LINE__);
    return 1;
}

u32 AaMemBlockAddr2Obj_OffsetBmm(void* heap, SAaMemBlockHeader* header, SAaMemBlockObj* object)
{
    if (heap == nullptr || header == nullptr || object == nullptr) {
        report("user passed null to pool, block pointer or object pointer", __LINE__);
        return 1;
    }
    object->offset = u32(reinterpret_cast<u8*>(header) - static_cast<u8*>(heap));
    return 0;
}

// The object may come from any process, so impossible offsets are refused.
u32 AaMemBlockObj2Addr_OffsetBmm(void* heap, SAaMemBlockObj* object, SAaMemBlockHeader** header)
{
    if (heap == nullptr || object == nullptr || header == nullptr) {
        report("user passed null to pool, object pointer or block pointer address", __LINE__);
        return 1;
    }
    const u32 size = heapOf(heap)->size;
    // An offset must lie behind the heap's own data, be a multiple of 8 and leave room for a block
    // header. In an area of 65536 bytes the range is 432 to 65496, and 436 is refused. Whether a
    // block really starts there is for AaMemBlockObj2Addr to check by the end mark.
    if (object->offset < sizeof(AaMemOffsetHeap) || object->offset % 8 != 0 ||
        object->offset > size - sizeof **header)
        return 1;
    *header = reinterpret_cast<SAaMemBlockHeader*>(static_cast<u8*>(heap) + object->offset);
    return 0;
}
