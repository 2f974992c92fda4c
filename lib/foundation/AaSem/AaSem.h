/* Semaphores of one process or of all processes of the node, a read-write lock and a recursive mutex.
   Misuse is reported through the error service, mostly as a fatal report, so nobody checks results. */
#ifndef AA_SEM_H
#define AA_SEM_H

#include "AaBase.h"
#include <semaphore.h>

typedef struct SAaSem {
    sem_t* sem;
    char* name; /* the short name; NULL for a semaphore of this process only */
    i32 postsInProgress;
} SAaSem;

AA_API void AaSemCreateC(SAaSem** out, u32 value);
/* Creates or opens the node's semaphore of this name (at most 63 characters); an existing one keeps its
 * count. */
AA_API void AaSemCreateNamedC(SAaSem** out, const char* name, u32 value);
/* The caller's handle is not cleared. A named semaphore lives on until it is unlinked. */
AA_API void AaSemDestroy(SAaSem* sem);
AA_API void AaSemUnlink(const char* name);
AA_API void AaSemWait(SAaSem* sem);
AA_API void AaSemPost(SAaSem* sem);
AA_API void AaSemWaitPri(SAaSem* sem);
AA_API void AaSemPostPri(SAaSem* sem);
AA_API u32 AaSemGetValue(SAaSem* sem, i32* value);
AA_API void AaSemEeUninit(void);

/* One listener per event of every semaphore of this process, to be installed at start-up. */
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
/* The previous listener. */
AA_API TAaSemEventListener AaSemEventListenerSet(u32 event, TAaSemEventListener listener);

/* Read-write lock of one process; a waiting writer goes before new readers. */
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

/* Recursive mutex of one process, owned by an EU. */
typedef struct SAaSemReMutex {
    SAaSem* sem;
    i32 ownerEu; /* -1: none */
    i32 count;
} SAaSemReMutex;
AA_API void AaSemReMutexCreate(SAaSemReMutex** out);
AA_API void AaSemReMutexDestroy(SAaSemReMutex** mutex);
AA_API u32 AaSemReMutexLock(SAaSemReMutex* mutex);   /* 1 when held */
AA_API u32 AaSemReMutexUnlock(SAaSemReMutex* mutex); /* how often it is still held */
AA_API void AaSemReMutexGetValue(SAaSemReMutex* mutex, i32* value);

#endif
