// Allocation and reference counting. A block's end mark is valid until the block returns to its pool, so that
// a second release is noticed. A listener may keep a block after its last reference is gone. Such a block has
// count 0 and keptMark, and the next AaMemUnRef offers it to the listener again.
#include "AaCpu.h"
#include "AaFeaturePrint.h"
#include "HeapPool.h"
#include "Pools.h"

#include <cstddef>
#include <unistd.h>

// Every block is a header with the payload right behind it, and all functions here find the header
// by stepping back from the payload. Allocation serves pool 0 inline where it can, and otherwise
// calls the pool's handler between its lock and unlock. Release lowers the count; the last
// reference runs the destructor, offers the block to a listener and then gives it back to the
// pool. These steps share the header's refCount, endMark and classPid, which can be reached by
// several threads at once.
static_assert(sizeof(SAaMemBlockHeader) == 40 && offsetof(SAaMemBlockHeader, objectClass) == 16 &&
              offsetof(SAaMemBlockHeader, endMark) == 32);

static constexpr AaFeaturePrint print{aaRadKey("AaMem")};
// A block of this size still fits in 32 bits with its 40 header bytes and the heap's 4 guard
// bytes: 0xFFFFFFD3 + 44 = 0xFFFFFFFF.
static constexpr u32 maxSize = 0xFFFFFFD3;
static constexpr i32 maxReferences = 0x10000;
static constexpr u32 releasedMark = 0xDEADB00F;
static constexpr u32 keptMark = 0xFFFFFFFF; // in classPid, which a block without references does not need

#define AAMEM_FATAL(...) AaMemSysExceptionRaise(1, __VA_ARGS__)
#define AAMEM_REPORT(...) AaMemSysExceptionRaise(0, __VA_ARGS__)

static i32* references(SAaMemBlockHeader* header)
{
    return reinterpret_cast<i32*>(&header->refCount);
}

// The caller must rule out NULL first, since stepping back from it gives an address that no longer
// compares equal to NULL.
static SAaMemBlockHeader* headerOf(void* payload)
{
    return static_cast<SAaMemBlockHeader*>(payload) - 1;
}

// Checks that an address is a block's payload before its header is used.
static bool sound(const SAaMemBlockHeader* header)
{
    return __builtin_expect(header->endMark == AAMEM_BLOCK_END_MARK, 1);
}

// Uses an atomic store, because the compiler would remove a plain store just before the memory is freed.
static void markReleased(SAaMemBlockHeader* header)
{
    __atomic_store_n(&header->endMark, releasedMark, __ATOMIC_RELAXED);
}

// Repeats the tests of allocateFrom one by one to find the reason; what is left at the end is a
// pool without attachment. A size of zero and an unattached pool give NULL even to safe callers,
// while a size above the limit or an unknown pool is fatal for them.
static __attribute__((noinline, cold)) void* refuse(bool safe, u32 poolId, u32 size)
{
    static u32 zeroSizes[2];
    if (size == 0) {
        const u32 count = __atomic_add_fetch(&zeroSizes[safe], 1, __ATOMIC_RELAXED);
        print.dbg("%s - Requested size is zero (%u)", safe ? "AaMemAllocSafeIdDbg" : "AaMemAllocId", count);
        return nullptr;
    }
    if (size > maxSize) {
        if (safe)
            AAMEM_FATAL(nullptr, 0, "AaMemAllocSafeId - Requested size %u is too large", size);
        else
            AAMEM_REPORT(nullptr, 0, "AaMemAllocId - Requested size %i is too large", i32(size));
        return nullptr;
    }
    if (aaMemPool(poolId) == nullptr) {
        AaMemSysExceptionRaise(safe, nullptr, 0, "%s - Defined pool %i does not exist",
                               safe ? "AaMemAllocSafeId" : "AaMemAllocId", i32(poolId));
        return nullptr;
    }
    print.dbg("%s - Defined pool %i not attached, at least not yet",
              safe ? "AaMemAllocSafeId" : "AaMemAllocId", i32(poolId));
    return nullptr;
}

// The caller owns the first reference, so the count starts at 1. Without a destructor the block
// qualifies for the fast path of AaMemUnRef.
static inline void* fill(SAaMemBlockHeader* header, u32 poolId, u32 size, u32 callerId)
{
    *header = {callerId, poolId, size, 1, {nullptr}, 0, AAMEM_BLOCK_END_MARK, 0};
    return header + 1;
}

static __attribute__((noinline)) void* allocateFrom(bool safe, u32 poolId, u32 size, u32 callerId)
{
    SAaMemPrivPoolHndlr* pool = aaMemPool(poolId);
    if (size == 0 || size > maxSize || pool == nullptr || !aaMemPoolAttached(pool))
        return refuse(safe, poolId, size);
    const SAaMemPoolHandler& handler = pool->handler;
    // A wrong mode is only reported; the pool's safe allocator is used all the same.
    if (safe && handler.mode != 0)
        AAMEM_REPORT(nullptr, 0, "AaMemAllocSafeId - Pool %i not in SAFE mode", i32(poolId));
    if (handler.lock != nullptr)
        handler.lock(handler.opaque);
    const auto allocate = safe ? handler.safeAlloc : handler.unsafeAlloc;
    // The sum cannot wrap, because larger sizes were refused above. Only the caller's own size
    // goes into the header, not this total.
    void* block = allocate(handler.opaque, size + u32(sizeof(SAaMemBlockHeader)), callerId);
    if (handler.unlock != nullptr)
        handler.unlock(handler.opaque);
    if (block == nullptr)
        return nullptr;
    auto* header = static_cast<SAaMemBlockHeader*>(block);
    void* payload = fill(header, poolId, size, callerId);
    // Comes after the unlock and after the header is filled, so that listeners see a complete
    // block and run without the pool's lock.
    aaMemBlockEvent(EAaMemEvent_Alloc, header, pool);
    return payload;
}

// Allocates from the process heap directly if there is no listener, otherwise through the pool's operations.
static inline void* allocate(bool safe, u32 poolId, u32 size, u32 callerId)
{
    // One comparison rejects both bad sizes: 0 - 1 wraps to 0xFFFFFFFF, which is not below the
    // limit, while the largest valid size gives 0xFFFFFFD2 and passes.
    if (__builtin_expect(poolId == AAMEM_POOL_BDM && size - 1 < maxSize &&
                             aaMemPoolAttached(&aaMemPools[0][0]) && !aaMemListens(EAaMemEvent_Alloc),
                         1)) {
        // If this fails, control falls through to allocateFrom, which tries again through the
        // handler. For a safe request that second failure is fatal, so the inline path needs no
        // error handling.
        void* block = aaMemHeapAlloc(nullptr, size + u32(sizeof(SAaMemBlockHeader)), callerId);
        if (__builtin_expect(block != nullptr, 1))
            return fill(static_cast<SAaMemBlockHeader*>(block), poolId, size, callerId);
    }
    return allocateFrom(safe, poolId, size, callerId);
}

void* AaMemAllocId(u32 poolId, u32 size, u32 callerId)
{
    return allocate(false, poolId, size, callerId);
}
void* AaMemAlloc(u32 poolId, u32 size)
{
    return allocate(false, poolId, size, 0);
}
void* AaMemAllocSafeId(u32 poolId, u32 size, u32 callerId)
{
    return allocate(true, poolId, size, callerId);
}
void* AaMemAllocSafe(u32 poolId, u32 size)
{
    return allocate(true, poolId, size, 0);
}
// Running out of memory is fatal here, but a size of 0 still returns NULL.
void* AaMemMalloc(u32 size)
{
    return allocate(true, AAMEM_POOL_BDM, size, 0);
}

void* AaMemRef(void* payload)
{
    if (payload == nullptr) {
        AAMEM_REPORT(nullptr, 0, "AaMemRef - NULL pointer (ptr = 0x%X, poolHndlr = 0x%X)", 0, 0);
        return nullptr;
    }
    SAaMemBlockHeader* header = headerOf(payload);
    if (!sound(header))
        AAMEM_FATAL(nullptr, 0, "AaMemRef - Invalid block handler endmark 0x%X (should be 0x%X)",
                    header->endMark, AAMEM_BLOCK_END_MARK);
    SAaMemPrivPoolHndlr* pool = aaMemPool(header->poolId);
    if (pool == nullptr)
        AAMEM_FATAL(nullptr, 0, "AaMemRef - Invalid pool id %i", i32(header->poolId));
    // A count of zero is left alone, so a block that is being released, or that a listener keeps,
    // cannot be brought back by a new reference.
    const i32 before = AaCpuAtomicIncNotZero32(references(header));
    if (before == 0)
        AAMEM_FATAL(nullptr, 0, "AaMemRef - References already zero");
    // The test looks at the count before the increment: 65535 may still become 65536, and the next
    // call is fatal.
    if (before >= maxReferences)
        AAMEM_FATAL(nullptr, 0, "AaMemRef - Max reference count exceeded");
    aaMemBlockEvent(EAaMemEvent_Ref, header, pool);
    return payload;
}

// A destructor is a code address and has meaning only in the process that stored it, which
// classPid names. Blocks of pool 0 lie in this process's own heap and need no such test. In any
// other process the destructor is skipped, but the block is still given back.
static void destroyObject(SAaMemBlockHeader* header, SAaMemPrivPoolHndlr* pool)
{
    const TAaMemDestructor destructor = header->objectClass.destructor;
    if (header->poolId == AAMEM_POOL_BDM || header->classPid == u32(getpid()))
        destructor(header + 1, header, pool);
    else
        print.wrn("AaMemUnRef - destructor of process %u skipped for a block of pool %u", header->classPid,
                  header->poolId);
    // A listener may keep the block, and a later release passes through dropReference again.
    // Clearing the pointer stops the destructor from running a second time.
    header->objectClass.destructor = nullptr;
}

// Returns true for only one of several callers that release the same kept block.
static bool claimKept(SAaMemBlockHeader* header)
{
    u32 expected = keptMark;
    return __atomic_compare_exchange_n(&header->classPid, &expected, 0, false, __ATOMIC_ACQ_REL,
                                       __ATOMIC_RELAXED);
}

static void giveBack(SAaMemBlockHeader* header, SAaMemPrivPoolHndlr* pool)
{
    if (__builtin_expect(aaMemListens(EAaMemEvent_Free), 0)) {
        // The mark must be set before the listener is called, because the listener may pass the
        // block on, and another thread may release it before the event returns. classPid can be
        // overwritten now, since destroyObject has already used it.
        __atomic_store_n(&header->classPid, keptMark, __ATOMIC_RELEASE);
        // A result other than 0 means that the listener keeps the block. With 0 the block is to be
        // freed, but only if no other caller has claimed it meanwhile.
        if (aaMemBlockEvent(EAaMemEvent_Free, header, pool) != 0 || !claimKept(header))
            return;
    }
    // Must precede the handler's free, after which the memory may already belong to another block.
    markReleased(header);
    const SAaMemPoolHandler& handler = pool->handler;
    if (handler.lock != nullptr)
        handler.lock(handler.opaque);
    handler.free(&header);
    if (handler.unlock != nullptr)
        handler.unlock(handler.opaque);
}

static void refuseBlock(const SAaMemBlockHeader* header)
{
    AAMEM_FATAL(nullptr, 0, "AaMemUnRef - Invalid block handler 0x%p endmark 0x%X (should be 0x%X)", header,
                header->endMark, AAMEM_BLOCK_END_MARK);
}

static __attribute__((noinline)) void dropReference(void** pointer)
{
    if (pointer == nullptr) {
        AAMEM_REPORT(nullptr, 0, "AaMemUnRef - passed address of pointer is NULL (ptr = %p)", pointer);
        return;
    }
    // A cleared pointer is accepted silently, so releasing twice through the same variable does
    // nothing the second time.
    if (*pointer == nullptr)
        return;
    SAaMemBlockHeader* header = headerOf(*pointer);
    if (!sound(header))
        refuseBlock(header);
    SAaMemPrivPoolHndlr* pool = aaMemPool(header->poolId);
    if (pool == nullptr)
        AAMEM_FATAL(nullptr, 0, "AaMemUnRef - Pool id %i not found", i32(header->poolId));
    const SAaMemPoolHandler& handler = pool->handler;
    // The pool's own test, which for pool 0 compares the guard byte behind the payload.
    if (handler.validityCheck != nullptr && handler.validityCheck(handler.opaque, header) != 0)
        AAMEM_FATAL(nullptr, 0, "AaMemUnRef - Invalid memory block (at address 0x%p) endmark", header);
    // The result is the count before the call. From 3 it goes to 2 and only the event follows;
    // from 1 this was the last reference and the block is released; 0 is valid only for a block
    // that a listener kept.
    const i32 before = AaCpuAtomicDecGreater32(references(header), 0, 1);
    if (before >= 2) {
        aaMemBlockEvent(EAaMemEvent_UnRef, header, pool);
    } else {
        // Two threads may release the same kept block, but only one wins the claim. The other ends
        // in the fatal report.
        if (before <= 0 && !claimKept(header))
            refuseBlock(header);
        if (header->objectClass.destructor != nullptr)
            destroyObject(header, pool);
        giveBack(header, pool);
    }
    *pointer = nullptr;
}

// The fast path: no other thread can change a heap block whose only reference belongs to the caller.
void AaMemUnRef(void** pointer)
{
    // The fast path raises no events, so a listener for Free forces the slow one.
    if (__builtin_expect(pointer != nullptr && *pointer != nullptr && !aaMemListens(EAaMemEvent_Free), 1)) {
        SAaMemBlockHeader* header = headerOf(*pointer);
        // The mark is tested first because the other fields mean nothing without it. A failed test
        // is not reported here: dropReference repeats the checks and finds the reason, for example
        // an overwritten guard byte.
        if (__builtin_expect(sound(header) && header->poolId == AAMEM_POOL_BDM &&
                                 __atomic_load_n(&header->refCount, __ATOMIC_ACQUIRE) == 1 &&
                                 header->objectClass.destructor == nullptr &&
                                 aaMemHeapCheck(nullptr, header) == EAaMemRet_Ok,
                             1)) {
            *pointer = nullptr;
            __atomic_store_n(&header->refCount, 0, __ATOMIC_RELAXED);
            markReleased(header);
            aaMemHeapFree(&header);
            return;
        }
    }
    dropReference(pointer);
}
