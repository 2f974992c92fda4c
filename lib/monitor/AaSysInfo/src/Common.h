// Used by all parts of the service: prints, stopwatches, time stamps and waiting.
#pragma once
#include "AaClock.h"
#include "AaFeaturePrint.h"
#include "AaFormat.h"
#include <atomic>
#include <string>
#include <utility>

namespace aaSysInfo {

constexpr AaFeaturePrint print{aaRadKey("AaSysInfo")};
constexpr AaFeaturePrint overloadPrint{aaRadKey("AaSysInfoOverload")};

using ull = unsigned long long; // what "%llu" takes
constexpr u64 kiB = 1024;

class Stopwatch {
public:
    void restart() { start_ = aaNow(); }
    u64 nanoseconds() const { return aaNow() - start_; }
    u64 milliseconds() const { return nanoseconds() / aaMillisecond; }
    u64 seconds() const { return nanoseconds() / aaSecond; }

private:
    u64 start_ = aaNow();
};

// a - b, or 0 if that would be negative.
constexpr u64 excess(u64 a, u64 b)
{
    return a > b ? a - b : 0;
}

namespace TimeFormat {
std::string getTime(bool withMicroseconds); // UTC, as in rows; empty when the clock cannot be read
std::string getCompactTime();               // as in file names
} // namespace TimeFormat

// These wait for a change of a word, which may be in shared memory. Unlike a condition variable, the word
// still works after a waiting process was killed.
constexpr u64 never = ~u64(0);
// Returns false if the word still has the value at the deadline, a time of aaNow().
bool awaitChange(const std::atomic<u32>& word, u32 value, u64 deadline = never);
void wakeWaiters(std::atomic<u32>& word);

} // namespace aaSysInfo
