// The shared mutex that a signal handler's thread was just taking or giving back. The kernel knows of it by
// one word of the thread, and every lock that the handler takes clears that word. A handler that ends the
// process puts it back first, else the mutex belongs to a dead thread for good. Both calls are
// async-signal-safe.
#pragma once
#include <linux/futex.h>

class AaInterruptedLock {
public:
    void note();
    void putBack() const; // by any thread

private:
    robust_list_head* thread_ = nullptr;
    robust_list* mutex_ = nullptr;
};
