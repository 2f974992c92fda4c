// Fetches memory early that another processor has used last. Waiting for it later would take longer than
// everything else that is done for a message.
#pragma once
#include "Layout.h"
#include <algorithm>

namespace AaRtos {

inline void fetchToWrite(const void* address)
{
#ifdef __x86_64__ // here, the built-in function would fetch only for reading
    asm volatile("prefetchw %0" ::"m"(*static_cast<const u8*>(address)));
#else
    __builtin_prefetch(address, 1);
#endif
}

template <class Fetch>
[[gnu::always_inline]] inline void eachLine(const Message* message, u64 size, Fetch fetch)
{
    constexpr u64 cacheLine = 64, most = 1280; // the processor continues by itself
    for (u64 at = 0; at < std::min(size + overhead, most); at += cacheLine)
        fetch(reinterpret_cast<const u8*>(message) + at);
}

} // namespace AaRtos
