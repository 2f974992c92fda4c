// Which EU allocated or freed a block, when and where. All functions may run inside malloc, with any lock of
// the C library held: they take no lock and allocate no memory.
#pragma once
#include "AaBase.h"
#include <array>
#include <span>

namespace aamemadapter {

constexpr u32 mostFrames = 32;

struct EuInfo {
    u32 id = 0;
    std::array<char, 20> name{};
    bool operator==(const EuInfo&) const = default;
};

struct Origin {
    EuInfo eu;
    u32 time = 0;                         // seconds since 1970
    std::array<u64, mostFrames> frames{}; // ends with the first 0
};

// Reads the depth and the number of skipped frames from their R&D parameters. Returns the depth.
u32 AaMemAdapter_TracePool_InitBacktrace();
// Skips the four innermost frames, including its own, and as many more as configured.
Origin captureOrigin();

// Writes "[<address>]<-" for each frame that fits.
void AaMemAdapter_Helpers_MakeBacktraceString(std::span<char> text, const Origin& origin);
// Logs the callers with their names, one line each, like a crash report.
void printCallers(const char* what, const Origin& origin);
// Returns "<day>.<month> <hour>:<minute>:<second>".
std::array<char, 32> timeText(u32 time, i32 zoneMinutes);

// While it exists, the thread's allocations are not traced.
class Untraced {
public:
    Untraced() { ++depth_; }
    ~Untraced() { --depth_; }
    Untraced(const Untraced&) = delete;
    static bool holds() { return depth_ != 0; }

private:
    static inline constinit thread_local u32 depth_ = 0;
};

// Put it after a call to keep the caller's frame, so that the number of skipped frames is always the same.
inline void keepFrame()
{
    asm volatile("");
}

} // namespace aamemadapter
