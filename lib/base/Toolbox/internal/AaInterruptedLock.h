// Remembers the shared mutex that a thread was locking or unlocking when a signal handler interrupted it. The
// kernel finds this mutex through one word of the thread, which each lock in the handler clears. A handler
// that ends the process must put the word back; otherwise the mutex stays locked forever. Both calls are
// async-signal-safe.
#pragma once
#include <linux/futex.h>

class AaInterruptedLock {
public:
    void note();
    void putBack() const; // may be called by any thread

private:
    robust_list_head* thread_ = nullptr;
    robust_list* mutex_ = nullptr;
};
