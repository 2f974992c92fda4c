// Node-wide shared-memory objects of SysCom.
#pragma once
#include "AaShm.h"
#include "AaSysComInternal.h"
#include <cstring>
#include <unistd.h>

// Creates an object anew; what a former node left under the name is removed. False when it cannot be created.
inline bool sysComCreateObject(const char* name, size_t size)
{
    CleanUpShm(name);
    const i32 descriptor = CreateShmObj(name, size);
    if (descriptor < 0)
        return false;
    close(descriptor);
    return true;
}

// Maps an object into pointer unless this process has it already.
template <class T>
bool sysComMapObject(std::atomic<T*>& pointer, const char* name, size_t size)
{
    if (pointer.load(std::memory_order_acquire))
        return true;
    pointer.store(static_cast<T*>(OpenAndMapShmObj(name, size)), std::memory_order_release);
    return pointer.load(std::memory_order_relaxed) != nullptr;
}
