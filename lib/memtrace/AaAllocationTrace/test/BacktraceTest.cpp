/*
 * Checks that aaBacktrace() finds the same return addresses as backtrace() of the C library. The
 * same comparison runs on different stacks: in a new thread, a qsort callback, an exception
 * handler, a signal handler, and below frames of variable, large or specially aligned size.
 */
#include "AaBacktrace.h"
#include <alloca.h>
#include <csignal>
#include <gtest/gtest.h>
#include <regex>
#include <thread>

namespace {

int quickOnes;

// Compares only from the caller on: the calls in here differ, and a sanitizer adds a frame.
[[gnu::noinline]] void compare()
{
    // If the caller is not among the frames, the result is empty, which the size check below
    // rejects for the expected trace.
    const auto fromCaller = [caller = __builtin_return_address(0)](void** frames, int count) {
        return std::vector(std::find(frames, frames + count, caller), frames + count);
    };
    void* frames[200];
    const std::vector expected = fromCaller(frames, backtrace(frames, std::size(frames)));
    ASSERT_GT(expected.size(), 1u);
    for (int round = 0; round < 2; ++round) // the first round finds the rules, the second uses the kept ones
        EXPECT_EQ(expected, fromCaller(frames, aaBacktrace(frames, std::size(frames))));
    quickOnes += aaQuickBacktrace(frames, std::size(frames)) > 0;
    EXPECT_EQ(2, aaBacktrace(frames, 2));
}

template <size_t alignment, size_t size>
[[gnu::noinline]] void below(size_t variableSize)
{
    alignas(alignment) char fixed[size];
    void* variable = alloca(variableSize);
    // A size of 5000 recurses with 500, 50, 5 and 0 before it compares, so frames of five sizes
    // lie on the stack.
    variableSize > 1 ? below<alignment, size>(variableSize / 10) : compare();
    // Keeps the compiler from dropping the buffers or turning the call above into a tail call.
    asm volatile("" : : "r"(fixed), "r"(variable) : "memory");
}

TEST(Backtrace, IsThatOfTheCLibrary)
{
    compare();
    std::thread(compare).join();
    int numbers[] = {3, 1, 2, 5, 4};
    qsort(numbers, std::size(numbers), sizeof(int), [](const void*, const void*) { return compare(), 0; });
    try {
        // The unclosed parenthesis makes the library throw.
        std::regex("(");
    } catch (const std::regex_error&) {
        compare();
    }
    for (const size_t size : {1, 5000, 70})
        below<8, 8>(size);
#ifdef __x86_64__
    EXPECT_GE(quickOnes, 3);
#endif
    below<256, 8>(100);
    below<8, 600'000>(1);
    const auto before = signal(SIGUSR1, [](int) { compare(); });
    raise(SIGUSR1);
    signal(SIGUSR1, before);
}

} // namespace
