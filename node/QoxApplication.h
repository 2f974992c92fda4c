/* Starts and stops the services of an application: call these functions in main. The node's daemon must run,
   or be up within two seconds.

   These ids are for applications: messages 0x3000 to 0x3FFF, CPIDs 0x700 to 0x1700, log domains 1 to 32
   except 11 and 12, R&D domains 0 to 104 except 1, 35 and 63.

   A second instance of a program takes the first one's fixed CPIDs, and the log says "CpId ... was stolen
   from". When the second one ends, the first one still gets nothing. If the former owner has ended, the line
   is harmless. */
#ifndef QOX_APPLICATION_H
#define QOX_APPLICATION_H

#ifndef _DEFAULT_SOURCE
#define _DEFAULT_SOURCE /* with -std=c11, the system's headers would hide POSIX functions */
#endif

#include "AaConfig.h"
#include "AaShm.h"
#include "AaStartup.h"
#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

/* Opens closed standard descriptors. Otherwise the next opened files would get the process's output. */
static inline void qoxOpenStandardDescriptors(void)
{
    int file;
    do
        file = open("/dev/null", O_RDWR);
    while (file >= 0 && file <= STDERR_FILENO);
    close(file);
}

/* qoxd has a record lock on this file until it ends. The file contains qoxd's process group, and then 1 as
   soon as applications can start. */
static inline void qoxDaemonLockPath(char* path, size_t size)
{
    snprintf(path, size, "/dev/shm/qoxd-%u-%s.lock", AaGpuHelpersSharedObjectGetUid(),
             AaGpuHelpersSharedObjectGetCeName());
}

/* Whether the daemon has ended. Its shared memory stays, but an application must not start on it. Waits while
   a daemon starts, and up to two seconds for one that is started at the same time. */
static inline bool qoxDaemonHasEnded(void)
{
    char path[256];
    int tries = 200;
    bool isNew = false; /* the daemon has just taken the lock: the 1 may be from the previous one */
    qoxDaemonLockPath(path, sizeof path);
    for (;; usleep(10000)) {
        struct stat info;
        struct flock lock;
        u32 isUp = 0;
        const int file = open(path, O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK);
        if (file < 0) {
            if (errno != ENOENT || --tries < 0)
                return false; /* the library reports the reason */
            continue;
        }
        if (fstat(file, &info) != 0 || (info.st_uid != 0 && info.st_uid != geteuid())) { /* not a daemon's */
            close(file);
            return false;
        }
        memset(&lock, 0, sizeof lock);
        lock.l_type = F_RDLCK;
        if (fcntl(file, F_GETLK, &lock) != 0)
            lock.l_type = F_WRLCK;
        if (pread(file, &isUp, sizeof isUp, sizeof(pid_t)) != sizeof isUp)
            isUp = 0;
        close(file);
        if (lock.l_type == F_UNLCK && --tries < 0)
            return true;
        if (lock.l_type != F_UNLCK && isUp && !isNew)
            return false;
        isNew = lock.l_type == F_UNLCK;
    }
}

/* Call this once in a process. A second call ends the process, even after a stop. */
static inline void qoxApplicationStart(void)
{
    char self[16];
    qoxOpenStandardDescriptors();
    if (qoxDaemonHasEnded()) {
        fprintf(stderr, "the daemon of node %s has ended; start qoxd first, or use qoxrun\n",
                AaGpuHelpersSharedObjectGetCeName());
        exit(1);
    }
    snprintf(self, sizeof self, "%d", (int)getpid());
    setenv("QOX_APPLICATION", self, 1); /* a daemon that this process starts does not end it */
    AaConfigEarlyStartup();
    QoxEarlyConfiguration();
    QoxEePreConfiguration();
    AaStartupEeStartup();
    QoxEePostConfiguration();
}

/* Runs the functions registered with AaStartupAtEeShutdown and stops the services; then main may return.
   SIGTERM does the same and ends the process. After this call, SIGTERM ends the process three seconds later,
   and SIGINT at once. In a forked child, this call does nothing, because the services belong to the parent,
   and signals have their usual effect.

   Threads that have a message queue end in their next call of the library. After a second, those that cannot be
   joined are cancelled, and the others a second after this call. C++ unwinds them, but C threads keep the
   mutexes that they hold. So a C program first ends threads that send while they hold a mutex, and ends the
   others right after this call. */
static inline void qoxApplicationStop(void)
{
    AaStartupEeShutdown();
    QoxEeShutdown();
}

#endif
