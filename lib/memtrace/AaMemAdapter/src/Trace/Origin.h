// Who did something to a block, when and where. All of this may run inside malloc, under any lock of the C
// library: it takes no lock and no memory.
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
    std::array<u64, mostFrames> frames{}; // up to the first 0
};

// Reads depth and skip count from their R&D parameters; the result is the depth.
u32 initBacktrace();
// Leaves out the four innermost frames, its own among them, and as many more as is configured.
Origin captureOrigin();

// "[<address>]<-" for as many frames as fit.
void makeBacktraceString(std::span<char> text, const Origin& origin);
// Logs the callers with their names, a line for each, as a crash report does.
void printCallers(const char* what, const Origin& origin);
// "<day>.<month> <hour>:<minute>:<second>"
std::array<char, 32> timeText(u32 time, i32 zoneMinutes);

// While one exists, what the thread allocates is not traced.
class Untraced {
public:
    Untraced() { ++depth_; }
    ~Untraced() { --depth_; }
    Untraced(const Untraced&) = delete;
    static bool holds() { return depth_ != 0; }

private:
    static inline constinit thread_local u32 depth_ = 0;
};

// Stands behind a call whose caller must keep its frame, so that the skipped frames are always the same.
inline void keepFrame()
{
    asm volatile("");
}

} // namespace aamemadapter
