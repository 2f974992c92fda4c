// Between the process's allocation calls and the tracer: the table through which the heap functions jump, and
// the flag that the mapping functions look at. Both are filled by the loader, before any code runs.
#pragma once
#include "AaBase.h"
#include <atomic>
#include <cstddef>

// Else the interposers would reach the table through the loader's, one load more.
#pragma GCC visibility push(hidden)
namespace aaallocationtrace {

class AllocationTracer;

enum class Status : u32 { Starting = 1, Stopped = 2, Disabled = 3, Disabling = 4, Dumping = 5, Enabled = 6 };
extern std::atomic<Status> statusFlag;

// Without noexcept in these types an interposer would need a frame and a call in place of a jump.
extern std::atomic<void* (*)(size_t) noexcept> qox_malloc;
extern std::atomic<void* (*)(size_t, size_t) noexcept> qox_calloc;
extern std::atomic<void* (*)(void*, size_t) noexcept> qox_realloc;
extern std::atomic<void (*)(void*) noexcept> qox_free;

void mmapTrace(void* address, size_t length) noexcept;
void removeMmapTrace(void* address) noexcept;

// Sets the flag to Enabled: all threads record into the tracer.
void startRecording(AllocationTracer& tracer);
// Sets another status and returns when no thread is inside the tracer any more.
void stopRecording(Status status);

// Around fork: the child finds the pools locked by threads that it does not have, so it never records.
void hooksBeforeFork();
void hooksInParent();
void hooksInChild();

} // namespace aaallocationtrace
#pragma GCC visibility pop
