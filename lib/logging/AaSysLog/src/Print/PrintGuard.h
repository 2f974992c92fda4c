// A print made while the same thread is inside a print is dropped, or kept down to the limit's depth.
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
