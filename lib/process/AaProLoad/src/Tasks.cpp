/*
 * Collects the node's tasks from /proc for the overload reports. The CpuLoad part delivers one
 * entry per thread with its processor times, the Mem part one entry per process with its memory
 * sizes. Both fill the same kind of task id, so both are printed through the same toText(). Tasks
 * may end between being listed and being read, and such tasks are left out without an error.
 */
#include "Tasks.h"
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <unistd.h>

namespace {
constexpr size_t textSize = 4160;
constexpr size_t nameLength = 17;

// Cuts the name to 17 characters, which leaves room for the terminator in the 20 bytes. A name of
// 15 characters in brackets just fits.
void copyName(char (&target)[20], const char* name, size_t length)
{
    length = std::min(length, nameLength);
    memcpy(target, name, length);
    target[length] = 0;
}

// Longer results are cut to 511 characters.
std::string format(const char* pattern, auto... values)
{
    char text[512];
    snprintf(text, sizeof text, pattern, values...);
    return text;
}
} // namespace

namespace CpuLoad {

TaskCpu taskOf(const AaTaskStat& stat)
{
    TaskCpu task{{stat.id, {}, 0, {}, i32(stat.threads)},
                 i32(stat.policy),
                 stat.nice,
                 stat.realtimePriority,
                 stat.utime,
                 stat.stime};
    const std::string name = format("(%s)", stat.name);
    copyName(task.id.threadName, name.c_str(), name.size());
    return task;
}

bool readTasks(TaskCpuMap& tasks)
{
    tasks.clear();
    for (const i32 pid : aaListTasks()) {
        AaTaskStat stat;
        if (!aaReadTaskStat(u32(pid), 0, stat))
            continue;
        // Copied before the loop, because stat is overwritten there with the values of the
        // threads.
        const TaskCpu process = taskOf(stat);
        for (const i32 tid : aaListTasks(pid)) {
            if (!aaReadTaskStat(u32(pid), u32(tid), stat))
                continue;
            TaskCpu task = taskOf(stat);
            // taskOf() knows just the thread itself, so its process is filled in here. The main
            // thread gets its entry in the same way, as one of the threads listed for the process.
            task.id.tgid = process.id.tid;
            memcpy(task.id.processName, process.id.threadName, sizeof task.id.processName);
            tasks[task.id.tid] = task;
        }
    }
    return !tasks.empty();
}

std::string toText(const TaskId& id)
{
    return format("tid=%d,threadName=%s,tgid=%d,processName=%s,num_threads=%d", id.tid, id.threadName,
                  id.tgid, id.processName, id.num_threads);
}

std::string toText(const TaskCpu& task, u64 user, u64 system)
{
    const std::string policy = task.policy == 0
                                   ? format("policy=SCHED_OTHER,nice=%ld,rt_priority=N/A", task.nice)
                                   : format("policy=%s,nice=N/A,rt_priority=%u",
                                            task.policy == 1 ? "SCHED_FIFO" : "SCHED_RR", task.rt_priority);
    return "taskId={" + toText(task.id) + "},type=" + (task.isBackground() ? "BACKGR," : "NORMAL,") + policy +
           format(",user=%lu,system=%lu", user, system);
}

} // namespace CpuLoad

namespace Mem {

namespace {
// Adds up the proportional sizes of all mappings, and of the heap alone.
void readMappings(const char* folder, TaskMem& task)
{
    char path[96], line[512];
    snprintf(path, sizeof path, "%s/smaps", folder);
    FILE* file = fopen(path, "re");
    // The sizes stay 0 then, and the process is still listed with its other values.
    if (!file)
        return;
    // A mapping's header line comes before its sizes, so the first Pss after "[heap]" belongs to
    // the heap. heapKnown keeps later mappings out of it. The lines Pss 120, [heap], Pss 300, Pss
    // 40 give pss = 460 and heap = 300.
    bool inHeap = false, heapKnown = false;
    while (fgets(line, sizeof line, file)) {
        // The colon matters, because smaps also has longer names such as Pss_Anon.
        if (strncmp(line, "Pss:", 4) == 0) {
            const u64 size = strtoull(line + 4, nullptr, 10);
            task.pss += size;
            if (inHeap && !heapKnown) {
                task.heap = size;
                heapKnown = true;
            }
        } else if (strstr(line, "[heap]")) {
            inHeap = true;
        }
    }
    fclose(file);
}

bool readProcess(const char* folder, u64 pageKb, TaskMem& task)
{
    char path[96], text[textSize];
    // readMappings() adds to pss, and the caller's object is uninitialised, so everything must
    // start at zero.
    task = {};
    snprintf(path, sizeof path, "%s/status", folder);
    if (aaReadProcFile(path, text) <= 0)
        return false;
    if (const char* name = strstr(text, "Name:\t"))
        copyName(task.id.threadName, name + 6, strcspn(name + 6, " \n"));
    task.id.tid = i32(aaProcNumber(text, "Pid:"));
    task.id.tgid = task.id.tid;
    memcpy(task.id.processName, task.id.threadName, sizeof task.id.processName);
    task.id.num_threads = i32(aaProcNumber(text, "Threads:"));
    task.vmPeak = aaProcNumber(text, "VmPeak:");
    task.vmSize = aaProcNumber(text, "VmSize:");
    task.rssPeak = aaProcNumber(text, "VmHWM:");
    task.rss = aaProcNumber(text, "VmRSS:");
    task.stack = aaProcNumber(text, "VmStk:");
    snprintf(path, sizeof path, "%s/statm", folder);
    // The third number is the shared part, in pages. The two skipped ones don't count in sscanf's
    // result, so 1 means success.
    if (aaReadProcFile(path, text) <= 0 || sscanf(text, "%*u %*u %lu", &task.shared) != 1)
        return false;
    // With pages of 4 kB, 250 pages become 1000 kB.
    task.shared *= pageKb;
    readMappings(folder, task);
    // The two sizes come from files read one after the other, so shared may be the larger one. The
    // result is then 0 instead of a wrapped number.
    task.uss = task.rss > task.shared ? task.rss - task.shared : 0;
    return true;
}
} // namespace

std::vector<TaskMem> readProcesses()
{
    const u64 pageKb = u64(sysconf(_SC_PAGESIZE)) / 1024;
    std::vector<TaskMem> processes;
    for (const i32 pid : aaListTasks()) {
        char folder[40];
        TaskMem task;
        snprintf(folder, sizeof folder, "/proc/%d", pid);
        // Reuses task for the next process, which works because readProcess() clears it first.
        if (readProcess(folder, pageKb, task))
            processes.push_back(task);
    }
    return processes;
}

std::string toText(const TaskMem& t)
{
    return "taskId={" + CpuLoad::toText(t.id) + "},type=PROCESS" +
           format(",vmPeak=%lu,vmSize=%lu,rssPeak=%lu,rss=%lu,pss=%lu,uss=%lu,heap=%lu,stack=%lu", t.vmPeak,
                  t.vmSize, t.rssPeak, t.rss, t.pss, t.uss, t.heap, t.stack);
}

} // namespace Mem
