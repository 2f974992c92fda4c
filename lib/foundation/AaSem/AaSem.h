/* Semaphores of one process or of the node, a read-write lock and a recursive mutex. Wrong use is reported
   through the error service, usually as a fatal report, so callers need not check results. */
#ifndef AA_SEM_H
#define AA_SEM_H

#include "AaBase.h"
#include <semaphore.h>

typedef struct SAaSem {
    sem_t* sem;
    char* name; /* the short name; NULL if the semaphore belongs to one process */
    i32 postsInProgress;
} SAaSem;

AA_API void AaSemCreateC(SAaSem** out, u32 value);
/* Creates or opens the node's semaphore of this name (at most 63 characters). An existing one keeps its
   count. */
AA_API void AaSemCreateNamedC(SAaSem** out, const char* name, u32 value);
/* Does not clear the caller's handle. A named semaphore exists until it is unlinked. */
AA_API void AaSemDestroy(SAaSem* sem);
AA_API void AaSemUnlink(const char* name);
AA_API void AaSemWait(SAaSem* sem);
AA_API void AaSemPost(SAaSem* sem);
AA_API void AaSemWaitPri(SAaSem* sem);
AA_API void AaSemPostPri(SAaSem* sem);
AA_API u32 AaSemGetValue(SAaSem* sem, i32* value);
AA_API void AaSemEeUninit(void);

/* One listener per event, for all semaphores of this process. Install it at start-up. */
typedef enum EAaSemEvent {
    EAaSemEvent_Wait = 0,
    EAaSemEvent_Create = 1,
    EAaSemEvent_Destroy = 2,
    EAaSemEvent_Post = 3,
    EAaSemEvent_Unlink = 4,
    EAaSemEvent_NbrOf = 5
} EAaSemEvent;
typedef struct SAaSemEventInfo {
    SAaSem* sem; /* NULL for unlink */
    const char* name;
} SAaSemEventInfo;
typedef void (*TAaSemEventListener)(u32 event, const SAaSemEventInfo* info);
/* Returns the previous listener. */
AA_API TAaSemEventListener AaSemEventListenerSet(u32 event, TAaSemEventListener listener);

/* Read-write lock for the threads of one process. Waiting writers come before new readers. */
typedef struct SAaSemRwLock {
    SAaSem* guard;
    SAaSem* writerWait;
    SAaSem* readerWait;
    i32 activeReaders;
    i32 waitingReaders;
    i32 waitingWriters;
    i32 writerEu; /* 0: none */
} SAaSemRwLock;
AA_API void AaSemRwLockCreate(SAaSemRwLock** out);
AA_API void AaSemRwLockDestroy(SAaSemRwLock** lock);
AA_API void AaSemRwLockReadLock(SAaSemRwLock* lock);
AA_API void AaSemRwLockReadUnlock(SAaSemRwLock* lock);
AA_API void AaSemRwLockWriteLock(SAaSemRwLock* lock);
AA_API void AaSemRwLockWriteUnlock(SAaSemRwLock* lock);

/* Recursive mutex for the threads of one process. An EU owns it. */
typedef struct SAaSemReMutex {
    SAaSem* sem;
    i32 ownerEu; /* -1: none */
    i32 count;
} SAaSemReMutex;
AA_API void AaSemReMutexCreate(SAaSemReMutex** out);
AA_API void AaSemReMutexDestroy(SAaSemReMutex** mutex);
AA_API u32 AaSemReMutexLock(SAaSemReMutex* mutex);   /* 1 if locked */
AA_API u32 AaSemReMutexUnlock(SAaSemReMutex* mutex); /* how many locks remain */
AA_API void AaSemReMutexGetValue(SAaSemReMutex* mutex, i32* value);

#endif
