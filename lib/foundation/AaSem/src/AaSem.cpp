/*
 * Wraps POSIX semaphores in a handle that is either private to the process or opened by a name
 * shared on the node. Creating, waiting, posting and destroying each announce an event and call
 * the system. Failures end in a fatal report, except for a few error numbers that the caller may
 * handle. Posting and destroying are tied together by a counter in the handle, which keeps it in
 * memory until the last post has left.
 */
#include "AaCpu.h"
#include "AaOwnName.h"
#include "AaSeverity.h"
#include "AaYieldUntil.h"
#include "Report.h"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

#define FILE_NAME "AaSem"

TAaSemEventListener AASEM_EVENT_LISTENERS[EAaSemEvent_NbrOf];

// An event out of range changes nothing and returns NULL, just as a slot that had no listener.
TAaSemEventListener AaSemEventListenerSet(u32 event, TAaSemEventListener listener)
{
    return event < EAaSemEvent_NbrOf
               ? __atomic_exchange_n(&AASEM_EVENT_LISTENERS[event], listener, __ATOMIC_ACQ_REL)
               : nullptr;
}

// Turns an error number into a result: 0 for ENOENT, 1 for EBUSY, 2 for EINTR. The other cases
// have no return, so they rely on aaSemFatal not coming back.
u32 AaSemCheckErrno(int error)
{
    switch (error) {
    case ENOENT:
        return 0;
    case EBUSY:
        return 1;
    case EINTR:
        return 2;
    case EINVAL:
        aaSemFatal(aaCodeSemInvalid, "Parameter is not a valid semaphore (errno = EINVAL)", "AaSem_Errno",
                   __LINE__);
    case EOVERFLOW:
        aaSemFatal(aaCodeSemInvalid,
                   "The maximum allowable value for a semaphore would be exceeded (errno = EOVERFLOW)",
                   "AaSem_Errno", __LINE__);
    default:
        AaSysLogPrint(Err, "AaSem_Linux : Unexpected error - errno=%d", error);
        aaSemFatal(aaCodeSemInvalid, "Unexpected error", "AaSem_Errno", __LINE__);
    }
}

// The semaphore's name in the system, the same in all processes of the node.
static void systemName(char (&full)[251], const char* name)
{
    const char* ceName = getenv("QOX_CE_NAME");
    // For example, "queue" for user 1000 in the CE "a" becomes "qox-queue-1000-a". Because the
    // user id is part of the name, processes of different users get different semaphores.
    snprintf(full, sizeof full, "qox-%s-%u-%s", name, unsigned(getuid()), ceName ? ceName : "NO_ENV_NAME");
}

static bool nameFits(const char* name)
{
    // Looks at no more than 64 characters: 63 pass, 64 do not, even if the text goes on.
    return name != nullptr && strnlen(name, 64) < 64;
}

void AaSemCreateC(SAaSem** out, u32 value)
{
    if (out == nullptr)
        aaSemFatal(aaCodeSemInvalid, "NULL pointer", FILE_NAME, __LINE__);
    // Zeroed memory leaves name NULL, which later tells AaSemDestroy that the semaphore is
    // private.
    auto* sem = static_cast<SAaSem*>(calloc(1, sizeof(SAaSem)));
    auto* system = static_cast<sem_t*>(malloc(sizeof(sem_t)));
    *out = nullptr;
    if (sem == nullptr || system == nullptr) {
        // Either allocation may have succeeded; free() ignores a null pointer.
        free(sem);
        free(system);
        aaSemFatal(aaCodeSemNotCreated, "Memory allocation failed", FILE_NAME, __LINE__);
    }
    // The 0 in the middle makes the semaphore private to the threads of this process.
    if (sem_init(system, 0, value) != 0) {
        // Saved at once, because free() may change errno before the text is chosen.
        const int error = errno;
        free(sem);
        free(system);
        aaSemFatal(
            aaCodeSemNotCreated,
            error == EINVAL   ? "The value argument exceeds {SEM_VALUE_MAX} (errno = EINVAL)"
            : error == ENOSPC ? "A resource required to initialize the semaphore has been exhausted, or the "
                                "limit on semaphores ( {SEM_NSEMS_MAX}) has been reached. (errno = ENOSPC)"
            : error == EPERM  ? "The process lacks the appropriate privileges to initialize the semaphore "
                                "(errno = EPERM)"
                              : "Unknown system call failure",
            FILE_NAME, __LINE__);
    }
    sem->sem = system;
    *out = sem;
    aaSemEvent(EAaSemEvent_Create, sem, nullptr);
}

static void explainOpenFailure(int error, const char* name)
{
    const char* text = error == EINVAL ? "initialValue was greater than SEM_VALUE_MAX"
                       : error == EACCES
                           ? "semaphore exists, but the caller does not have permission to open it"
                       : error == EPERM  ? "semaphore belongs to another user"
                       : error == EMFILE ? "process already has the maximum number of files and open"
                       : error == ENFILE ? "System limit on the total number of open files has been reached"
                       : error == ENOMEM ? "Insufficient memory"
                                         : nullptr;
    // The fixed texts come first. The two remaining known errors concern the name and print it,
    // and the last line reports the number in every case.
    if (text != nullptr)
        AaSysLogPrint(Err, "%s", text);
    else if (error == ENAMETOOLONG)
        AaSysLogPrint(Err, "name %s was too long", name);
    else if (error == ENOENT)
        AaSysLogPrint(Err, "name %s wasn't well formed", name);
    AaSysLogPrint(Err, "sem_open for semname=%s returned error - errno=%d", name, error);
}

static sem_t* openSystemSemaphore(const char* full, u32 value)
{
    sem_t* sem = SEM_FAILED;
    char path[512];
    snprintf(path, sizeof path, "/dev/shm/sem.%s", full);
    constexpr mode_t mode = 0660; // not readable for other users, who could then take its posts
    // Two ways to get the name: opening an existing semaphore, which ignores value and so keeps
    // the count, or creating a new one. O_EXCL lets the creation fail if another process was
    // faster, instead of quietly opening that one with an unexpected count.
    aaTakeName(
        path, [&] { return (sem = sem_open(full, 0)) != SEM_FAILED; },
        [&] { // the creator's umask may have taken the group's rights
            return (sem = sem_open(full, O_CREAT | O_EXCL, mode, value)) != SEM_FAILED &&
                   chmod(path, mode) == 0;
        });
    return sem;
}

void AaSemCreateNamedC(SAaSem** out, const char* name, u32 value)
{
    if (out == nullptr || !nameFits(name))
        aaSemFatal(aaCodeSemInvalid, "NULL pointer, invalid parameter or too long name", FILE_NAME, __LINE__);
    *out = nullptr;
    auto* sem = static_cast<SAaSem*>(calloc(1, sizeof(SAaSem)));
    // The name is copied, so the caller's string may go away. If the first allocation failed,
    // strdup() is not reached.
    if (sem == nullptr || (sem->name = strdup(name)) == nullptr) {
        free(sem);
        aaSemFatal(aaCodeSemNotCreated, "Memory allocation failed", FILE_NAME, __LINE__);
    }
    char full[251];
    systemName(full, name);
    sem->sem = openSystemSemaphore(full, value);
    if (sem->sem == SEM_FAILED) {
        // Called before the memory is freed, while errno still belongs to sem_open().
        explainOpenFailure(errno, full);
        free(sem->name);
        free(sem);
        aaSemFatal(aaCodeSemNotCreated, "System call failure: sem_open()", FILE_NAME, __LINE__);
    }
    *out = sem;
    aaSemEvent(EAaSemEvent_Create, sem, sem->name);
}

void AaSemDestroy(SAaSem* sem)
{
    if (sem == nullptr || sem->sem == nullptr)
        aaSemFatal(aaCodeSemInvalid, "NULL pointer", FILE_NAME, __LINE__);
    aaSemEvent(EAaSemEvent_Destroy, sem, sem->name);
    // Wait until no thread is inside AaSemPost: the one whose post woke the caller may still be there.
    aaYieldUntil([sem] { return AaCpuAtomicRead32(&sem->postsInProgress) < 1; });
    // The name decides how the semaphore was made and so how it goes. A named one is only closed
    // here and lives on for other processes; a private one is destroyed, and its memory, allocated
    // separately, is freed.
    if (sem->name != nullptr) {
        if (sem_close(sem->sem) != 0)
            AaSemCheckErrno(errno);
        free(sem->name);
    } else {
        if (sem_destroy(sem->sem) != 0)
            AaSemCheckErrno(errno);
        free(sem->sem);
    }
    free(sem);
}

void AaSemUnlink(const char* name)
{
    if (!nameFits(name))
        aaSemFatal(aaCodeSemInvalid, "NULL pointer or name too long", FILE_NAME, __LINE__);
    aaSemEvent(EAaSemEvent_Unlink, nullptr, name);
    char full[251];
    systemName(full, name);
    // A name that does not exist is no error: AaSemCheckErrno returns 0 for ENOENT, and the result
    // is ignored.
    if (sem_unlink(full) != 0 && errno != EISDIR) // another user's folder: AaSemCreateNamedC moves it away
        AaSemCheckErrno(errno);
}

void AaSemWait(SAaSem* sem)
{
    if (sem == nullptr || sem->sem == nullptr)
        aaSemFatal(aaCodeSemInvalid, "Pointer to Sem is NULL pointer", FILE_NAME, __LINE__);
    aaSemEvent(EAaSemEvent_Wait, sem, sem->name);
    // A signal handler can interrupt the wait. This gives EINTR, thus 2, and the wait starts
    // again; the caller returns only with a post taken.
    while (sem_wait(sem->sem) != 0)
        if (AaSemCheckErrno(errno) != 2)
            aaSemFatal(aaCodeSemInvalid, "System call failed unexpectedly", FILE_NAME, __LINE__);
}

void AaSemPost(SAaSem* sem)
{
    if (sem == nullptr)
        aaSemFatal(aaCodeSemInvalid, "NULL pointer", FILE_NAME, __LINE__);
    // Unlike a missing handle, a handle without a semaphore is reported as non-fatal, and the post
    // is dropped.
    if (sem->sem == nullptr) {
        AaErrorExceptionRaise(EAaErrorFatality_NonFatal, aaCodeSemInvalid, nullptr, 0,
                              "Semaphore ptr sem is NULL", FILE_NAME, __LINE__);
        return;
    }
    aaSemEvent(EAaSemEvent_Post, sem, sem->name);
    // Counted up before the post and down after it. The woken thread may destroy the semaphore at
    // once, and AaSemDestroy waits for this counter to fall below 1. Without it, the decrement
    // below could touch freed memory. So nothing may use sem after the decrement.
    AaCpuAtomicInc32(&sem->postsInProgress);
    if (sem_post(sem->sem) != 0)
        AaSemCheckErrno(errno);
    AaCpuAtomicDec32(&sem->postsInProgress);
}

// The same as AaSemWait; the calling thread's priority plays no part here.
void AaSemWaitPri(SAaSem* sem)
{
    AaSemWait(sem);
}

void AaSemPostPri(SAaSem* sem)
{
    AaSemPost(sem);
}

u32 AaSemGetValue(SAaSem* sem, i32* value)
{
    if (sem == nullptr || sem->sem == nullptr || value == nullptr)
        aaSemFatal(aaCodeSemInvalid, "NULL pointer", FILE_NAME, __LINE__);
    // Returns 0 on success; the count itself goes to value.
    return sem_getvalue(sem->sem, value) == 0 ? 0 : AaSemCheckErrno(errno);
}

// Does nothing: semaphores still open stay open until AaSemDestroy or the end of the process.
void AaSemEeUninit(void) {}
