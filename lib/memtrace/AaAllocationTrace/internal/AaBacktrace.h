// Backtraces for code that takes one at every allocation. They allocate no memory and take no lock, once the
// C library's backtrace() has run for the first time.
#pragma once
#include <execinfo.h>

// Like backtrace(), but many times faster. Returns -1 if this machine or a frame of the stack doesn't support
// it.
int aaQuickBacktrace(void** frames, int room);

// Inline, so that it adds no frame to the backtrace.
[[gnu::always_inline]] inline int aaBacktrace(void** frames, int room)
{
    const int count = aaQuickBacktrace(frames, room);
    return count >= 0 ? count : backtrace(frames, room);
}
