// Connects the process's allocation calls to the tracer: a table through which the heap functions jump, and a
// flag that the mapping functions check. The loader sets both before any code runs.
#pragma once
#include "AaBase.h"
#include <atomic>
#include <cstddef>

// These symbols are hidden. Otherwise, the functions would reach the table through the loader's table, with
// one more load.
#pragma GCC visibility push(hidden)
namespace aaallocationtrace {

class AllocationTracer;

enum EAaAllocationTraceFlag : u32 {
    EAaAllocationTraceFlag_Starting = 1,
    EAaAllocationTraceFlag_Stopped = 2,
    EAaAllocationTraceFlag_Disabled = 3,
    EAaAllocationTraceFlag_Disabling = 4,
    EAaAllocationTraceFlag_Dumping = 5,
    EAaAllocationTraceFlag_Enabled = 6
};
extern std::atomic<EAaAllocationTraceFlag> statusFlag;

// Without noexcept in these types, each function would need a frame and a call instead of a jump.
extern std::atomic<void* (*)(size_t) noexcept> qox_malloc;
extern std::atomic<void* (*)(size_t, size_t) noexcept> qox_calloc;
extern std::atomic<void* (*)(void*, size_t) noexcept> qox_realloc;
extern std::atomic<void (*)(void*) noexcept> qox_free;

void mmapTrace(void* address, size_t length) noexcept;
void removeMmapTrace(void* address) noexcept;

// Sets the status to Enabled. All threads then record into the tracer.
void startRecording(AllocationTracer& tracer);
// Sets the status and waits until no thread uses the tracer any more.
void stopRecording(EAaAllocationTraceFlag status);

// Call these around a fork. The child never records: threads that it doesn't have may hold the pools' locks.
void hooksBeforeFork();
void hooksInParent();
void hooksInChild();

} // namespace aaallocationtrace
#pragma GCC visibility pop
