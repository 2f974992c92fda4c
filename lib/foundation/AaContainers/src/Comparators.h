// "Less than" for the keys of ordered maps.
#pragma once
#include "AaAssert.h"

#include <cstring>

// Both arguments point to a T, which is read and compared by value, so equal keys at different
// addresses give 0 either way round.
template <class T>
u32 aaGpuLess(const void* value1, const void* value2)
{
    AA_ASSERT(value1 != GLO_NULL && value2 != GLO_NULL);
    return *static_cast<const T*>(value1) < *static_cast<const T*>(value2);
}

inline u32 aaGpuLessString(const void* key1, const void* key2)
{
    AA_ASSERT(key1 != GLO_NULL && key2 != GLO_NULL);
    return strcmp(static_cast<const char*>(key1), static_cast<const char*>(key2)) < 0;
}

// Compares the pointers themselves without reading through them, so a null key is not accepted.
inline u32 aaGpuLessAddress(const void* value1, const void* value2)
{
    AA_ASSERT(value1 != GLO_NULL && value2 != GLO_NULL);
    return reinterpret_cast<uintptr_t>(value1) < reinterpret_cast<uintptr_t>(value2);
}
