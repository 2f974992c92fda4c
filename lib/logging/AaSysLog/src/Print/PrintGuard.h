// Drops a print that is made inside another print of the same thread, if they are nested deeper than the
// limit.
#pragma once
#include "AaBase.h"

class PrintGuard {
public:
    explicit PrintGuard(u32 limit = 1) : limit_(limit) { ++depth; }
    ~PrintGuard() { --depth; }
    PrintGuard(const PrintGuard&) = delete;
    PrintGuard& operator=(const PrintGuard&) = delete;
    bool isPrintAllowed() const { return depth <= limit_; }

private:
    static constinit thread_local u32 depth;
    u32 limit_;
};
