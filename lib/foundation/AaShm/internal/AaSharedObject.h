// Objects in memory shared by the node's processes. The daemon creates them; every process maps them.
#pragma once
#include "AaShm.h"
#include <atomic>
#include <unistd.h>

// Creates an object. Removes an old one of this name first. Returns false on failure.
inline bool aaCreateSharedObject(const char* name, size_t size)
{
    CleanUpShm(name);
    const i32 descriptor = CreateShmObj(name, size);
    return descriptor >= 0 && close(descriptor) == 0;
}

// Creates an object whose memory is allocated only when it is used. Returns a descriptor that the caller
// owns, or -1. If shared memory is full, a store would end the process; so the object's owner must allocate
// each range before it writes there.
i32 aaCreateSparseShmObj(const char* name, size_t size);

// Returns the id of a user, this one or another, whose node has our node's name and contains this object.
// Returns -1 if there is none. (All other functions only find this user's objects.)
i64 aaShmObjUser(const char* name);

// Like posix_fallocate for the first size bytes, but with signals blocked, because some kernels give up with
// EINTR.
int aaAllocateFile(int descriptor, off_t size);

// Maps a whole object. If the object has another size, another version of the library has created it, with
// another layout. Then the process prints that the node must be restarted, and ends.
void* aaMapWholeShmObj(const char* name, size_t size);

// Maps an object and sets pointer, unless it is set already. Returns false on failure.
template <class T>
bool aaMapSharedObject(T*& pointer, const char* name, size_t size = sizeof(T))
{
    if (!pointer)
        pointer = static_cast<T*>(aaMapWholeShmObj(name, size));
    return pointer != nullptr;
}
template <class T>
bool aaMapSharedObject(std::atomic<T*>& pointer, const char* name, size_t size = sizeof(T))
{
    if (!pointer.load(std::memory_order_acquire))
        pointer.store(static_cast<T*>(aaMapWholeShmObj(name, size)), std::memory_order_release);
    return pointer.load(std::memory_order_relaxed) != nullptr;
}
