/* Start and stop of an application of the node, for its main function. The daemon must be up.

   The library leaves these ids to applications: messages 0x3000 to 0x3FFF, CPIDs 0x700 to 0x1700, log
   domains 1 to 32 but 11 and 12, R&D domains 0 to 104 but 1, 35 and 63. */
#ifndef QOX_APPLICATION_H
#define QOX_APPLICATION_H

#ifndef _DEFAULT_SOURCE
#define _DEFAULT_SOURCE /* with -std=c11 the system's headers would hold back their POSIX part */
#endif

#include "AaConfig.h"
#include "AaShm.h"
#include "AaStartup.h"
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

/* Started with closed standard descriptors, a process would print into the next files that it opens. */
static inline void qoxOpenStandardDescriptors(void)
{
    int file;
    do
        file = open("/dev/null", O_RDWR);
    while (file >= 0 && file <= STDERR_FILENO);
    close(file);
}

/* qoxd holds a record lock on this file for life. It holds qoxd's process group, and behind it 1 once
   applications can start. */
static inline void qoxDaemonLockPath(char* path, size_t size)
{
    snprintf(path, size, "/dev/shm/qoxd-%u-%s.lock", AaGpuHelpersSharedObjectGetUid(),
             AaGpuHelpersSharedObjectGetCeName());
}

/* The shared memory of a node outlasts its daemon, and an application would start on it. While the daemon
   starts, this waits. */
static inline bool qoxDaemonHasEnded(void)
{
    char path[256];
    qoxDaemonLockPath(path, sizeof path);
    const int file = open(path, O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK);
    if (file < 0)
        return false;
    bool ended;
    struct stat info;
    if (fstat(file, &info) != 0 || (info.st_uid != 0 && info.st_uid != geteuid())) { /* not a daemon's */
        close(file);
        return false;
    }
    for (;;) {
        struct flock lock;
        u32 isUp = 0;
        memset(&lock, 0, sizeof lock);
        lock.l_type = F_RDLCK;
        ended = fcntl(file, F_GETLK, &lock) == 0 && lock.l_type == F_UNLCK;
        if (ended || (pread(file, &isUp, sizeof isUp, sizeof(pid_t)) == sizeof isUp && isUp))
            break;
        usleep(10000);
    }
    close(file);
    return ended;
}

static inline void qoxApplicationStart(void)
{
    qoxOpenStandardDescriptors();
    if (qoxDaemonHasEnded()) {
        fprintf(stderr, "the daemon of node %s has ended; start qoxd first, or use qoxrun\n",
                AaGpuHelpersSharedObjectGetCeName());
        exit(1);
    }
    AaConfigEarlyStartup();
    QoxEarlyConfiguration();
    QoxEePreConfiguration();
    AaStartupEeStartup();
    QoxEePostConfiguration();
}

/* Runs the functions registered with AaStartupAtEeShutdown and stops the services; then main may return. A
   SIGTERM does the same and ends the process. */
static inline void qoxApplicationStop(void)
{
    AaStartupEeShutdown();
    QoxEeShutdown();
}

#endif
