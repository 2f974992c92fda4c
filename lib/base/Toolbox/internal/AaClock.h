// The kernel's clocks in nanoseconds, and as the timespec that system calls take.
#pragma once
#include "AaBase.h"
#include <ctime>

constexpr u64 aaSecond = 1'000'000'000;
constexpr u64 aaMillisecond = 1'000'000;

constexpr u64 aaNanoseconds(const timespec& time)
{
    return u64(time.tv_sec) * aaSecond + u64(time.tv_nsec);
}
inline u64 aaNow(clockid_t clock = CLOCK_MONOTONIC)
{
    timespec now;
    clock_gettime(clock, &now);
    return aaNanoseconds(now);
}
constexpr timespec aaTimespec(u64 nanoseconds)
{
    return {time_t(nanoseconds / aaSecond), long(nanoseconds % aaSecond)};
}
// The time at which a wait that begins now must give up.
inline timespec aaDeadline(u32 milliseconds, clockid_t clock = CLOCK_MONOTONIC)
{
    return aaTimespec(aaNow(clock) + milliseconds * aaMillisecond);
}
