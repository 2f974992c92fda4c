// A read-write lock built from three semaphores. The counters are changed only under the guard. A writer
// holds the guard until it unlocks. A woken thread checks the counters again, so an extra post does no harm.
#include "AaGuards.h"
#include "AaPro.h"
#include "Report.h"

#include <cstdlib>

#define FILE_NAME "AaSemRwLock"

static i32 ownEu()
{
    return i32(AaProEuCurrent());
}
static i32 writer(const SAaSemRwLock* lock)
{
    return __atomic_load_n(&lock->writerEu, __ATOMIC_RELAXED);
}
static void setWriter(SAaSemRwLock* lock, i32 eu)
{
    __atomic_store_n(&lock->writerEu, eu, __ATOMIC_RELAXED);
}

// Posts until the semaphore's count equals the number of waiting threads. Threads already woken may not have
// run yet; posting for them at each unlock would finally overflow the count. Call with the guard held.
static void wake(SAaSem* sem, i32 waiting)
{
    i32 posted = 0;
    for (AaSemGetValue(sem, &posted); posted < waiting; ++posted)
        AaSemPost(sem);
}

static void check(const SAaSemRwLock* lock, i32 line)
{
    if (lock == nullptr)
        aaSemFatal(aaCodeSemInvalid, "Lock points to NULL", FILE_NAME, line);
}

void AaSemRwLockCreate(SAaSemRwLock** out)
{
    if (out == nullptr)
        aaSemFatal(aaCodeSemInvalid, "Lock placeholder points to NULL", FILE_NAME, __LINE__);
    auto* lock = static_cast<SAaSemRwLock*>(calloc(1, sizeof(SAaSemRwLock)));
    if (lock == nullptr)
        aaSemFatal(aaCodeSemNotCreated, "Memory allocation failed failed", FILE_NAME, __LINE__);
    AaSemCreateC(&lock->guard, 1);
    AaSemCreateC(&lock->writerWait, 0);
    AaSemCreateC(&lock->readerWait, 0);
    if (lock->guard == nullptr || lock->writerWait == nullptr || lock->readerWait == nullptr)
        aaSemFatal(aaCodeSemNotCreated, "Internal semaphore creation failed", FILE_NAME, __LINE__);
    *out = lock;
}

void AaSemRwLockDestroy(SAaSemRwLock** lock)
{
    if (lock == nullptr || *lock == nullptr)
        aaSemFatal(aaCodeSemInvalid, "Lock placeholder points to NULL", FILE_NAME, __LINE__);
    AaSemDestroy((*lock)->guard);
    AaSemDestroy((*lock)->writerWait);
    AaSemDestroy((*lock)->readerWait);
    free(*lock);
    *lock = nullptr;
}

void AaSemRwLockReadLock(SAaSemRwLock* lock)
{
    check(lock, __LINE__);
    if (writer(lock) == ownEu())
        aaSemFatal(aaCodeSemInvalid, "Thread with write lock tried to get read lock", FILE_NAME, __LINE__);
    AaCancelGuard cancel; // a thread cancelled here would stay counted forever
    AaSemWait(lock->guard);
    ++lock->waitingReaders;
    while (lock->waitingWriters >= 1) {
        AaSemPost(lock->guard);
        AaSemWait(lock->readerWait);
        AaSemWait(lock->guard);
    }
    ++lock->activeReaders;
    --lock->waitingReaders;
    AaSemPost(lock->guard);
}

void AaSemRwLockReadUnlock(SAaSemRwLock* lock)
{
    check(lock, __LINE__);
    AaCancelGuard cancel;
    AaSemWait(lock->guard);
    if (--lock->activeReaders == 0)
        wake(lock->writerWait, lock->waitingWriters);
    AaSemPost(lock->guard);
}

void AaSemRwLockWriteLock(SAaSemRwLock* lock)
{
    check(lock, __LINE__);
    if (writer(lock) == ownEu())
        aaSemFatal(aaCodeSemInvalid, "Recursive write locks not allowed", FILE_NAME, __LINE__);
    AaCancelGuard cancel;
    AaSemWait(lock->guard);
    ++lock->waitingWriters;
    while (lock->activeReaders > 0) {
        AaSemPost(lock->guard);
        AaSemWait(lock->writerWait);
        AaSemWait(lock->guard);
    }
    setWriter(lock, ownEu());
    --lock->waitingWriters;
}

void AaSemRwLockWriteUnlock(SAaSemRwLock* lock)
{
    check(lock, __LINE__);
    if (writer(lock) != ownEu())
        return;
    setWriter(lock, 0);
    if (lock->activeReaders == 0 && lock->waitingWriters > 0)
        wake(lock->writerWait, lock->waitingWriters);
    else if (lock->waitingWriters == 0)
        wake(lock->readerWait, lock->waitingReaders);
    AaSemPost(lock->guard);
}
