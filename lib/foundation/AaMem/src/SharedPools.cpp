// The two pools in shared memory, and the start and stop of pooled memory. The CE creates the heaps; every
// process maps them. If a process dies with a heap's lock, the next process that locks the heap repairs it.
#include "AaAssert.h"
#include "AaConfigTag.h"
#include "AaDescriptor.h"
#include "AaFeaturePrint.h"
#include "AaFormerProgram.h"
#include "AaMemHeaps.h"
#include "AaSharedObject.h"
#include "AaStartupMode.h"
#include "AaTagNames.h"
#include "OffsetHeap.h"
#include "Pools.h"

#include <cstdio>

static constexpr AaFeaturePrint print{aaRadKey("AaMem")};

namespace {
struct SharedPool {
    u32 poolId;
    const char* shortName; // for messages
    const char* name;
    const char* object;
    const char* semaphore;
    u32 size;
    u32 largestBlock;
    u32 mode;
    const char* exhausted;
    AaMemOffsetHeap* heap;
    SAaSem* lock;
};
SharedPool pools[] = {{AAMEM_POOL_SDM, "SDM", "sys.mem.sdm", "AAMEM_SDM_POOL", "qox.service.aamem.sdm",
                       0x1000000, 0x100000, 1, "Allocation failed in SDM pool", nullptr, nullptr},
                      {AAMEM_POOL_MDM, "MDM", "sys.mem.mdm", "AAMEM_MDM_POOL", "qox.service.aamem.mdm",
                       0x100000, 0xFFD8, 0, "Allocation failed MDM pool", nullptr, nullptr}};

template <u32 I>
struct Operations {
    static void lock(void*)
    {
        if (aaNodeLockEnter(pools[I].lock, &pools[I].heap->holder))
            pools[I].heap->repair();
    }

    static void unlock(void*) { aaNodeLockLeave(pools[I].lock, &pools[I].heap->holder); }

    // Releases the node's lock before a report, because a report may end the process or run handlers.
    static void* alloc(void* opaque, u32 size, u32 callerId)
    {
        AaMemOffsetHeap* heap = pools[I].heap;
        const char* error = heap->fits(size) ? nullptr : "OffsetBMM allocation error";
        void* block = error == nullptr ? heap->allocate(size, callerId, error) : nullptr;
        if (error != nullptr) {
            unlock(opaque);
            AaErrorFatalExceptionRaise(aaMemHeapErrorCode, nullptr, 0, error, "AaMem_OffsetBmmPool",
                                       __LINE__);
        }
        return block;
    }

    static void* allocSafe(void* opaque, u32 size, u32 callerId)
    {
        void* block = alloc(opaque, size, callerId);
        if (block == nullptr) {
            unlock(opaque);
            AaMemSysExceptionRaise(1, nullptr, 0, "%s", pools[I].exhausted);
        }
        return block;
    }

    static void free(SAaMemBlockHeader** header)
    {
        if (!pools[I].heap->release(*header)) {
            unlock(nullptr);
            AaErrorFatalExceptionRaise(i32(0x80000000), nullptr, 0, "OffsetBMM invalid parameter",
                                       "AaMem_OffsetBmmPool", __LINE__);
        }
    }

    static SAaMemPoolHandler handler()
    {
        return {.mode = pools[I].mode,
                .kind = 0,
                .unsafeAlloc = alloc,
                .safeAlloc = allocSafe,
                .free = free,
                .addr2obj = AaMemBlockAddr2Obj_OffsetBmm,
                .obj2addr = AaMemBlockObj2Addr_OffsetBmm,
                .lock = lock,
                .unlock = unlock,
                .opaque = pools[I].heap};
    }
};
} // namespace

static bool createPool(const SharedPool& pool)
{
    if (!AaDescriptor(aaCreateSparseShmObj(pool.object, pool.size))) {
        print.err("Failed to create shared memory object '%s' for %s", pool.object, pool.shortName);
        return false;
    }
    void* area = OpenAndMapShmObj(pool.object, pool.size);
    if (area == nullptr) {
        print.err("Failed to mmap shared memory object '%s' of %s to current EE address space", pool.object,
                  pool.shortName);
        return false;
    }
    void* heap = area;
    AA_ASSERT(OffsetBmmInitHeap(&heap, pool.size, pool.largestBlock) == 1);
    UnmapShmObj(area, pool.size);
    SAaSem* lock;
    AaSemCreateNamedC(&lock, pool.semaphore, 1);
    AaSemDestroy(lock);
    return true;
}

static void removePools()
{
    for (const SharedPool& pool : pools) {
        AaSemUnlink(pool.semaphore);
        CleanUpShm(pool.object);
    }
}

u32 AaMemCeInit(void)
{
    removePools();
    for (const SharedPool& pool : pools)
        if (!createPool(pool))
            return EAaMemRet_InitFailed;
    return EAaMemRet_Ok;
}

u32 AaMemCeUninit(void)
{
    removePools();
    return EAaMemRet_Ok;
}

[[noreturn]] static void endWithoutNode(const char* object)
{
    const char *program = program_invocation_short_name, *node = AaGpuHelpersSharedObjectGetCeName();
    if (const i64 user = aaShmObjUser(object); user >= 0)
        fprintf(stderr,
                "%s: the node named %s belongs to user %lld, and only that user's processes may use it\n",
                program, node, static_cast<long long>(user));
    else
        fprintf(stderr, "%s: no node named %s is running (QOX_CE_NAME); start qoxd first, or use qoxrun\n",
                program, node);
    exit(1);
}

static bool mapPool(SharedPool& pool)
{
    pool.heap = static_cast<AaMemOffsetHeap*>(aaMapWholeShmObj(pool.object, pool.size));
    if (pool.heap == nullptr) {
        print.err("Failed to open shared memory for %s pool", pool.shortName);
        // Pooled memory is the first part of the node that a process looks for. If it is missing, no node is
        // running, and the message must go to stderr.
        if (AaStartupGetStartupMode() == EAaStartupMode_Ee && !CheckIfShmObjExist(pool.object))
            endWithoutNode(pool.object);
        return false;
    }
    aaDisownNodeLock(pool.heap->holder);
    AaSemCreateNamedC(&pool.lock, pool.semaphore, 1);
    return true;
}

static void attachPool(const SharedPool& pool, const SAaMemPoolHandler& handler)
{
    u32 poolId = pool.poolId;
    const EAaMemRet rc = AaMemPoolAttach(&poolId, pool.name, &handler);
    AA_ASSERT(rc == EAaMemRet_Ok);
}

u32 AaMemEeInit(void)
{
    aaMemPoolsClear();
    aaMemAttachHeapPool();
    const bool mapped = mapPool(pools[0]) && mapPool(pools[1]);
    if (mapped) {
        attachPool(pools[0], Operations<0>::handler());
        attachPool(pools[1], Operations<1>::handler());
    }
    AaConfigTagSetU32(aaTagMemOnline, mapped);
    return mapped ? EAaMemRet_Ok : EAaMemRet_InitFailed;
}

u32 AaMemEeUninit(void)
{
    AaConfigTagSetU32(aaTagMemOnline, 0);
    for (SharedPool& pool : pools) {
        if (pool.heap == nullptr)
            continue;
        // Later calls get NULL instead of an unmapped address.
        __atomic_store_n(&aaMemPool(pool.poolId)->attachCount, 0, __ATOMIC_RELEASE);
        UnmapShmObj(pool.heap, pool.size);
        AaSemDestroy(pool.lock);
        pool.heap = nullptr;
        pool.lock = nullptr;
    }
    return EAaMemRet_Ok;
}
