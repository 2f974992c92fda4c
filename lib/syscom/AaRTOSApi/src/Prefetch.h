// Begins to fetch what another processor had last. Waiting for it later would take longer than all the rest
// of a message's way.
#pragma once
#include "Layout.h"
#include <algorithm>

namespace AaRtos {

inline void fetchToWrite(const void* address)
{
#ifdef __x86_64__ // where the general form fetches to read only
    asm volatile("prefetchw %0" ::"m"(*static_cast<const u8*>(address)));
#else
    __builtin_prefetch(address, 1);
#endif
}

template <class Fetch>
[[gnu::always_inline]] inline void eachLine(const Message* message, u64 size, Fetch fetch)
{
    constexpr u64 cacheLine = 64, most = 1280; // the processor goes on by itself
    for (u64 at = 0; at < std::min(size + overhead, most); at += cacheLine)
        fetch(reinterpret_cast<const u8*>(message) + at);
}

} // namespace AaRtos
