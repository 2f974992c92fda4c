// Reads the kernel's small text files in /proc.
#pragma once
#include "AaBase.h"
#include <sys/types.h>
#include <vector>

// Reads at most size - 1 bytes and adds a terminator. Returns the text's length. If the file cannot be opened
// or read, returns -1 with the reason in errno, and the text is empty.
ssize_t aaReadProcFile(const char* path, char* text, size_t size);

template <size_t N>
ssize_t aaReadProcFile(const char* path, char (&text)[N])
{
    return aaReadProcFile(path, text, N);
}

// The number in the line that begins with the label, or 0.
u64 aaProcNumber(const char* text, const char* label);

// The ids of the node's processes, or of the threads of one process.
std::vector<i32> aaListTasks(i32 pid = 0);

// The state of a thread or process. Values that the kernel does not give are 0.
struct AaTaskStat {
    i32 id;
    char name[64]; // may contain any character
    char state;
    i32 parent;
    u32 flags;
    u64 utime, stime; // clock ticks
    i64 nice;
    u32 threads;
    u64 start; // clock ticks since boot
    u32 realtimePriority, policy;
};
// tid 0 stands for the process. Returns false, with the reason in errno, if it is gone or cannot be read.
bool aaReadTaskStat(u32 pid, u32 tid, AaTaskStat& stat);
bool aaParseTaskStat(const char* line, AaTaskStat& stat);

// Whether the kernel is writing a core dump of this thread's process. The process's threads no longer run,
// but exist until the core is complete, which may take a minute.
bool aaIsCoreWritten(u32 tid);

// The name of a thread, or of a process's first thread; empty if it does not exist.
void aaReadThreadName(u32 id, char* name, size_t size);
