// The ring of free EU ids lies in shared memory. Its robust mutex has a shared object of its own. If a
// process dies with the mutex, indexes and ring may not match; the next process repairs them.
#include "AaError.h"
#include "AaGpuIdFifo.h"
#include "AaGuards.h"
#include "AaShm.h"

#include <cstddef>

static_assert(offsetof(AaGpuEuIdFifo, entries) == 20);

static constexpr char guardObject[] = "GPU_MUTEX_SHM_MGMT";
static constexpr size_t guardSize = sizeof(pthread_mutex_t);

static pthread_mutex_t* guard;
static bool attached; // true in the process that created it, too
i32 mutexSegment = -1;

static void mapGuard()
{
    guard = static_cast<pthread_mutex_t*>(OpenAndMapShmObj(guardObject, guardSize));
    if (guard == nullptr)
        AaErrorAssertion("s_aaGpuEuIdFifoMutex", __FILE_NAME__, __LINE__);
}

void AaGpuEuIdFifo_CreateSemaphoreForCe(void)
{
    attached = true;
    // Create a new mutex object; processes of an earlier run keep the old one.
    CleanUpShm(guardObject);
    mutexSegment = CreateShmObj(guardObject, guardSize);
    mapGuard();
    if (aaSharedMutexInit(guard, PTHREAD_MUTEX_RECURSIVE) != 0)
        AaErrorAssertion("pthread_mutex_init(mutex, &mutexAttr) == 0", __FILE_NAME__, __LINE__);
}

static void unmapGuard()
{
    if (guard != nullptr)
        UnmapShmObj(guard, guardSize);
    guard = nullptr;
}

void AaGpuEuIdFifo_DestroySemaphoreForCe(void)
{
    unmapGuard();
    attached = false;
}

u32 AaGpuEuIdFifo_CreateSemaphoreForEe(void)
{
    if (!attached) {
        mapGuard();
        attached = true;
    }
    return 1;
}

void AaGpuEuIdFifo_DestroySemaphoreForEe(void)
{
    if (!attached)
        unmapGuard();
}

static bool ownerDied; // under the lock: the next call that uses the ring must repair it

static void lock()
{
    switch (aaSharedMutexLock(guard)) {
    case AaLockResult::Locked:
        return;
    case AaLockResult::OwnerDied:
        ownerDied = true;
        return;
    case AaLockResult::Failed:
        const i32 error = errno;
        AaErrorFatalExceptionRaise(0, &error, sizeof error,
                                   "pthread_mutex_lock returned error code! See error code hexdump in extra",
                                   __FILE_NAME__, __LINE__);
    }
}

void AaGpuEuIdFifo_LockMutex(void)
{
    lock();
}

void AaGpuEuIdFifo_UnlockMutex(void)
{
    const i32 error = pthread_mutex_unlock(guard);
    if (error != 0)
        AaErrorFatalExceptionRaise(0, &error, sizeof error,
                                   "pthread_mutex_unlock returns error! See error code hexdump in extra",
                                   __FILE_NAME__, __LINE__);
}

// Closes the gaps between the free ids and keeps their order.
static void repair(AaGpuEuIdFifo& fifo)
{
    const u32 size = fifo.size;
    u32 count = 0;
    for (u32 pass = 0, at = fifo.readIndex % size; pass < size; ++pass, at = (at + 1) % size) {
        const u32 entry = fifo.entries[at];
        if (entry == 0)
            continue;
        const u32 target = (fifo.readIndex + count++) % size;
        fifo.entries[at] = 0;
        fifo.entries[target] = entry;
    }
    fifo.readIndex %= size;
    fifo.writeIndex = (fifo.readIndex + count) % size;
    fifo.numFree = count;
}

namespace {
class Locked {
public:
    explicit Locked(AaGpuEuIdFifo* fifo)
    {
        lock();
        if (ownerDied && fifo->size != 0)
            repair(*fifo);
        ownerDied = false;
    }
    ~Locked() { AaGpuEuIdFifo_UnlockMutex(); }

private:
    AaCancelGuard cancel_;
};
} // namespace

u32 AaGpuEuIdFifo_Init(AaGpuEuIdFifo* fifo, u32 base, u32 size)
{
    if (fifo == nullptr)
        return 1;
    AaGpuEuIdFifo_CreateSemaphoreForCe();
    fifo->size = 0;
    Locked locked(fifo);
    for (u32 i = 0; i < size; ++i)
        fifo->entries[i] = i + 1;
    fifo->size = fifo->numFree = size;
    fifo->readIndex = fifo->writeIndex = 0;
    fifo->base = base;
    return 0;
}

void AaGpuEuIdFifo_Uninit(void)
{
    AaGpuEuIdFifo_DestroySemaphoreForCe();
}

u32 AaGpuEuIdFifo_Alloc(AaGpuEuIdFifo* fifo)
{
    Locked locked(fifo);
    if (fifo->numFree == 0)
        return 0;
    const u32 entry = fifo->entries[fifo->readIndex];
    if (entry == 0)
        return 0;
    fifo->entries[fifo->readIndex] = 0;
    --fifo->numFree;
    fifo->readIndex = (fifo->readIndex + 1) % fifo->size;
    return entry + fifo->base;
}

void AaGpuEuIdFifo_Free(AaGpuEuIdFifo* fifo, u32 id)
{
    if (fifo == nullptr)
        return;
    Locked locked(fifo);
    const u32 entry = id - fifo->base;
    if (entry == 0 || entry > fifo->size)
        return;
    for (u32 i = 0; i < fifo->size; ++i)
        if (fifo->entries[i] == entry)
            return;
    fifo->entries[fifo->writeIndex] = entry;
    ++fifo->numFree;
    fifo->writeIndex = (fifo->writeIndex + 1) % fifo->size;
}

u32 AaGpuEuIdFifo_NumFreeIds(AaGpuEuIdFifo* fifo)
{
    Locked locked(fifo);
    return fifo->numFree;
}

u32 AaGpuEuIdFifo_NumAllocatedIds(AaGpuEuIdFifo* fifo)
{
    Locked locked(fifo);
    return fifo->size - fifo->numFree;
}
