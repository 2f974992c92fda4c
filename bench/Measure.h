// Measures how long functions run.
#pragma once
#include <algorithm>
#include <chrono>

template <class Run>
double seconds(Run&& run)
{
    const auto start = std::chrono::steady_clock::now();
    run();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Nanoseconds for each call of step, which gets its number. The best of several rounds, because other work on
// the machine disturbs some of them.
template <class Step>
double nanoseconds(int rounds, int steps, Step&& step)
{
    double best = 1e9;
    for (int round = 0; round < rounds; ++round)
        best = std::min(best, seconds([&] {
                            for (int i = 0; i < steps; ++i)
                                step(i);
                        }));
    return best / steps * 1e9;
}
