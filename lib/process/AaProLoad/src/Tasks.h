// The threads and processes of the node, as listed in reports.
#pragma once
#include "AaProcFile.h"
#include "CpuTicks.h"
#include <string>
#include <unordered_map>
#include <vector>

namespace CpuLoad {

struct TaskId {
    i32 tid;
    char threadName[20];
    i32 tgid;
    char processName[20];
    i32 num_threads;
};

struct TaskCpu {
    TaskId id;
    i32 policy;
    i64 nice;
    u32 rt_priority;
    u64 utime, stime; // clock ticks

    // Whether the thread runs only when others leave processor time.
    bool isBackground() const { return policy == 0 && nice > 0; }
};
using TaskCpuMap = std::unordered_map<i32, TaskCpu>;

TaskCpu taskOf(const AaTaskStat& stat);
// Reads all threads of the node.
bool readTasks(TaskCpuMap& tasks);

std::string toText(const TaskId& id);
// Returns a line for a thread with its user and system time during an interval.
std::string toText(const TaskCpu& task, u64 user, u64 system);

} // namespace CpuLoad

namespace Mem {

// The memory of one process, in kilobytes.
struct TaskMem {
    CpuLoad::TaskId id;
    u64 vmPeak, vmSize, rssPeak, rss, pss, uss, shared, heap, stack;
};
std::vector<TaskMem> readProcesses();
std::string toText(const TaskMem& task);

} // namespace Mem
