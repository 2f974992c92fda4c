// Backtraces for code that takes one at every allocation. No memory is allocated and no lock is taken, once
// the C library's backtrace() has run for the first time.
#pragma once
#include <execinfo.h>

// The same as backtrace(), many times faster; -1 where this machine or a frame of this stack does not allow
// it.
int aaQuickBacktrace(void** frames, int room);

// Inline, so that it costs the backtrace no frame.
[[gnu::always_inline]] inline int aaBacktrace(void** frames, int room)
{
    const int count = aaQuickBacktrace(frames, room);
    return count >= 0 ? count : backtrace(frames, room);
}
