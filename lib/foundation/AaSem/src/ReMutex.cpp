/*
 * Lets the owner of a mutex lock it again. A semaphore with count 1 keeps other EUs out, while
 * ownerEu and count tell who is inside and how deep. The first lock waits for the semaphore and
 * then records the owner; further ones only raise the count. Unlocking lowers it, and at 0 clears
 * the owner and posts.
 */
#include "AaGuards.h"
#include "AaPro.h"
#include "Report.h"

#include <cstdlib>

#define FILE_NAME "AaSemReMutex"

static constexpr i32 maxDepth = 0xFFFF;

// Only the owner writes owner and count. Other threads read the owner only to see that it is another thread.
static i32 owner(const SAaSemReMutex* mutex)
{
    return __atomic_load_n(&mutex->ownerEu, __ATOMIC_RELAXED);
}
static void setOwner(SAaSemReMutex* mutex, i32 eu)
{
    __atomic_store_n(&mutex->ownerEu, eu, __ATOMIC_RELAXED);
}

void AaSemReMutexCreate(SAaSemReMutex** out)
{
    if (out == nullptr)
        aaSemFatal(aaCodeSemInvalid, "Mutex placeholder points to NULL", FILE_NAME, __LINE__);
    auto* mutex = static_cast<SAaSemReMutex*>(calloc(1, sizeof(SAaSemReMutex)));
    if (mutex == nullptr)
        aaSemFatal(aaCodeSemNotCreated, "malloc failed", FILE_NAME, __LINE__);
    // Unlocking takes -1 for a free mutex, so the 0 from calloc will not do.
    mutex->ownerEu = -1;
    AaSemCreateC(&mutex->sem, 1);
    if (mutex->sem == nullptr)
        aaSemFatal(aaCodeSemNotCreated, "Internal semaphore creation failed", FILE_NAME, __LINE__);
    *out = mutex;
}

void AaSemReMutexDestroy(SAaSemReMutex** mutex)
{
    if (mutex == nullptr || *mutex == nullptr)
        aaSemFatal(aaCodeSemInvalid, "Mutex placeholder points to NULL", FILE_NAME, __LINE__);
    AaSemDestroy((*mutex)->sem);
    free(*mutex);
    *mutex = nullptr;
}

u32 AaSemReMutexLock(SAaSemReMutex* mutex)
{
    if (mutex == nullptr)
        aaSemFatal(aaCodeSemInvalid, "Mutex points to NULL", FILE_NAME, __LINE__);
    const i32 eu = i32(AaProEuCurrent());
    if (owner(mutex) != eu) {
        AaSemWait(mutex->sem);
        setOwner(mutex, eu);
        mutex->count = 1;
        return 1;
    }
    // The count rises even beyond the limit: the 65536th lock returns 0, yet it needs an unlock of
    // its own.
    if (++mutex->count <= maxDepth)
        return 1;
    AaErrorExceptionRaise(EAaErrorFatality_NonFatal, aaCodeSemRecursionLimit, mutex, sizeof *mutex,
                          "Mutex reached maximum recursion count", FILE_NAME, __LINE__);
    return 0;
}

u32 AaSemReMutexUnlock(SAaSemReMutex* mutex)
{
    if (mutex == nullptr)
        aaSemFatal(aaCodeSemInvalid, "Mutex points to NULL", FILE_NAME, __LINE__);
    const i32 present = owner(mutex);
    if (present == -1) {
        AaErrorExceptionRaise(EAaErrorFatality_NonFatal, aaCodeSemNotOwner, mutex, sizeof *mutex,
                              "EU tried to unlock a non locked Mutex ", FILE_NAME, __LINE__);
        return 0;
    }
    if (present != i32(AaProEuCurrent()))
        AaErrorFatalExceptionRaise(aaCodeSemNotOwner, mutex, sizeof *mutex, "Mutex not owned by current EU",
                                   FILE_NAME, __LINE__);
    // Returns the number of locks still held: after two locks, the first unlock returns 1 and the
    // second 0.
    if (--mutex->count > 0)
        return u32(mutex->count);
    // Must come before the post, or the -1 could overwrite the id of the next owner.
    setOwner(mutex, -1);
    AaSemPost(mutex->sem);
    return 0;
}

void AaSemReMutexGetValue(SAaSemReMutex* mutex, i32* value)
{
    if (mutex == nullptr || mutex->sem == nullptr)
        aaSemFatal(aaCodeSemInvalid, "Mutex points to NULL", FILE_NAME, __LINE__);
    // Gives 1 for a free mutex and 0 for a locked one, whatever the depth.
    AaSemGetValue(mutex->sem, value);
}
