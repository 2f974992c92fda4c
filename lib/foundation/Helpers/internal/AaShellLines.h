// Where a shell command prints: line by line to the shell, or to the log under the service's feature.
#pragma once
#include "AaFeaturePrint.h"
#include <atomic>

class AaShellLines {
public:
    // size is that of a line with its NUL; what is longer is cut.
    constexpr explicit AaShellLines(AaFeaturePrint log, bool toLog = false, u32 size = 256)
        : log_(log), size_(size), toLog_(toLog)
    {
    }
    void operator()(const char* format, ...) const AA_PRINTF(2, 3);
    void timestamp() const;

    bool toLog() const { return toLog_; }
    void toggle() { toLog_ = !toLog_; }

private:
    AaFeaturePrint log_;
    u32 size_; // at most 256
    std::atomic<bool> toLog_;
};
