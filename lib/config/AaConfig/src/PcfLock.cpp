#include "AaAssert.h"
#include "AaClock.h"
#include "AaConfigFiles.h"
#include "AaMem.h"
#include "AaShm.h"
#include "AaConfigSharedPaths.h"
#include <cerrno>
#include <fcntl.h>
#include <new>
#include <sys/file.h>
#include <sys/mman.h>

pthread_rwlock_t* pcfFileRwLock = nullptr;

// The lock is held only while a small file is read or written, and the file lock keeps other holders away. So
// after this time the holder of the read-write lock must be dead.
static constexpr u32 staleAfterMs = 20;

AaConfigObjectLock::AaConfigObjectLock(const char* object, int operation)
{
    char* name = GetShmObjName(object);
    file_.reset(name ? shm_open(name, O_RDWR | O_CLOEXEC, 0) : -1);
    AaMemUnRef(&name);
    while (file_ && flock(file_.get(), operation) != 0)
        if (errno != EINTR)
            file_.reset();
}

AaConfigObjectLock::~AaConfigObjectLock()
{
    if (file_)
        flock(file_.get(), LOCK_UN); // otherwise a forked child would keep the lock
}

void initPcfRwLock(pthread_rwlock_t* rwLock)
{
    rwLock = new (rwLock) pthread_rwlock_t{};
    pthread_rwlockattr_t rwLockAttr;
    AA_ASSERT(0 == pthread_rwlockattr_init(&rwLockAttr));
    AA_ASSERT(0 == pthread_rwlockattr_setpshared(&rwLockAttr, PTHREAD_PROCESS_SHARED));
    AA_ASSERT(0 == pthread_rwlockattr_setkind_np(&rwLockAttr, PTHREAD_RWLOCK_PREFER_READER_NP));
    AA_ASSERT(0 == pthread_rwlock_init(rwLock, &rwLockAttr));
    AA_ASSERT(0 == pthread_rwlockattr_destroy(&rwLockAttr));
}

AaConfigPcfLock::AaConfigPcfLock(Mode mode)
{
    if (!pcfFileRwLock)
        return;
    object_.emplace(pcfLockObject, mode == Mode::Write ? LOCK_EX : LOCK_SH);
    const timespec stale = aaDeadline(staleAfterMs);
    int error = mode == Mode::Write ? pthread_rwlock_clockwrlock(pcfFileRwLock, CLOCK_MONOTONIC, &stale)
                                    : pthread_rwlock_clockrdlock(pcfFileRwLock, CLOCK_MONOTONIC, &stale);
    if (error == ETIMEDOUT) {
        if (mode == Mode::Read || !*object_)
            return;
        initPcfRwLock(pcfFileRwLock);
        error = pthread_rwlock_wrlock(pcfFileRwLock);
    }
    if (error)
        AaErrorAssertion(mode == Mode::Write ? "0 == pthread_rwlock_wrlock(pcfFileRwLock)"
                                             : "0 == pthread_rwlock_rdlock(pcfFileRwLock)",
                         __FILE_NAME__, __LINE__);
    locked_ = true;
}

AaConfigPcfLock::~AaConfigPcfLock()
{
    if (locked_)
        AA_ASSERT(0 == pthread_rwlock_unlock(pcfFileRwLock));
}
