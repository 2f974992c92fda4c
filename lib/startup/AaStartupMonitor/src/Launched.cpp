/*
 * Walks through all tasks and keeps those of our process group whose chain of parents leads to
 * this process, with name and start time.
 */
#include "Launched.h"
#include "AaGuards.h"
#include "AaProcFile.h"
#include <unistd.h>

namespace {
pid_t parentOf(pid_t pid)
{
    AaTaskStat stat;
    return aaReadTaskStat(u32(pid), 0, stat) ? stat.parent : 0;
}

bool descendsFromUs(pid_t pid)
{
    // Starts with the parent, so the daemon is not its own descendant. An unreadable parent gives
    // 0 and ends the walk.
    do
        pid = parentOf(pid);
    while (pid > 1 && pid != getpid());
    return pid == getpid();
}
} // namespace

EEMonitor::Ees aaStartupLaunchedProcesses()
{
    EEMonitor::Ees found;
    for (const pid_t pid : aaListTasks()) {
        if (getpgid(pid) != getpgrp() || !descendsFromUs(pid))
            continue;
        char name[sizeof EE_InfoEvent::eeName];
        aaReadThreadName(u32(pid), name, sizeof name);
        if (const u64 startTime = aaThreadStartTime(u32(pid)))
            found.emplace(pid, EEMonitor::Ee{name, startTime});
    }
    return found;
}
