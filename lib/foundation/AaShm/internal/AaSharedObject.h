// Objects in memory shared by the node's processes: the daemon creates them, every process maps them.
#pragma once
#include "AaShm.h"
#include <atomic>
#include <unistd.h>

// Creates an object anew; what a former node left under the name is removed. False when it cannot be created.
inline bool aaCreateSharedObject(const char* name, size_t size)
{
    CleanUpShm(name);
    const i32 descriptor = CreateShmObj(name, size);
    return descriptor >= 0 && close(descriptor) == 0;
}

// An object whose memory comes with its first use: the caller's descriptor, or -1. When shared memory is full
// a store into it ends the process, so its owner gets the memory behind a range before he writes there.
i32 aaCreateSparseShmObj(const char* name, size_t size);

// The user whose node of this name has the object, or -1. Each user's processes see their own node only.
i64 aaShmObjUser(const char* name);

// posix_fallocate for a file's first bytes. Signals wait meanwhile: some kernels would give up with EINTR.
int aaAllocateFile(int descriptor, off_t size);

// Maps an object into pointer unless this process has it already. False when it cannot be mapped.
template <class T>
bool aaMapSharedObject(T*& pointer, const char* name, size_t size = sizeof(T))
{
    if (!pointer)
        pointer = static_cast<T*>(OpenAndMapShmObj(name, size));
    return pointer != nullptr;
}
template <class T>
bool aaMapSharedObject(std::atomic<T*>& pointer, const char* name, size_t size = sizeof(T))
{
    if (!pointer.load(std::memory_order_acquire))
        pointer.store(static_cast<T*>(OpenAndMapShmObj(name, size)), std::memory_order_release);
    return pointer.load(std::memory_order_relaxed) != nullptr;
}
