// The kernel's small text files in /proc.
#pragma once
#include "AaBase.h"
#include <sys/types.h>

// At most size - 1 bytes and a terminator. Returns the text's length; -1 when the file cannot be opened or
// read (errno tells), and then the text is empty.
ssize_t aaReadProcFile(const char* path, char* text, size_t size);

template <size_t N>
ssize_t aaReadProcFile(const char* path, char (&text)[N])
{
    return aaReadProcFile(path, text, N);
}

// A thread, or a process. What the kernel does not tell is 0.
struct AaTaskStat {
    i32 id;
    char name[64]; // may hold anything
    char state;
    i32 parent;
    u32 flags;
    u64 utime, stime; // clock ticks
    i64 nice;
    u32 threads;
    u64 start; // clock ticks since boot
    u32 realtimePriority, policy;
};
// tid 0 stands for the process. False when it is gone or cannot be read; errno tells.
bool aaReadTaskStat(u32 pid, u32 tid, AaTaskStat& stat);
bool aaParseTaskStat(const char* line, AaTaskStat& stat);

// Whether the kernel writes the core of a thread's process. Its threads no longer run their program, but stay
// until the core is whole, which may take a minute.
bool aaIsCoreWritten(u32 tid);

// The name of a thread, or of a process by its first thread; empty when there is none.
void aaReadThreadName(u32 id, char* name, size_t size);
