// Prints 3000 lines a second and measures how long each print takes. Used by logs.py.
#include "../node/QoxApplication.h"
#include "AaSysLog.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

int main()
{
    using Clock = std::chrono::steady_clock;
    constexpr u32 feature = 0x23000A;
    qoxApplicationStart();
    std::vector<long> took(9000);
    for (size_t n = 0; n < took.size(); ++n) {
        const auto start = Clock::now();
        AaSysLogPrintE(EAaSysLogSeverityLevel_Inf, feature, "cell %zu has %zu users", n % 12, n);
        took[n] = (Clock::now() - start).count();
        // Spins out the rest of a 333 us slot counted from the start of the print, so the print's
        // own time is part of the pace. After a print longer than the slot, the next follows at
        // once.
        while (Clock::now() < start + std::chrono::microseconds(333)) {
        }
    }
    std::ranges::sort(took);
    // Of the 9000 sorted times, these are the ones at index 4500 and 8910.
    printf("median %ld ns, 99 %% %ld ns\n", took[took.size() / 2], took[took.size() * 99 / 100]);
    qoxApplicationStop();
}
