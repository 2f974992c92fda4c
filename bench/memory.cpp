// What does a pooled block cost, compared with malloc and free?
#include "AaMem.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>

template <class F>
static double nanoseconds(F&& step)
{
    using Clock = std::chrono::steady_clock;
    constexpr int Steps = 2000000;
    double best = 1e9;
    for (int run = 0; run < 7; ++run) {
        const auto begin = Clock::now();
        for (int i = 0; i < Steps; ++i)
            step();
        best = std::min(best, std::chrono::duration<double, std::nano>(Clock::now() - begin).count() / Steps);
    }
    return best;
}

template <class T>
static void use(T* p)
{
    asm volatile("" : : "r"(p) : "memory");
}

int main()
{
    AaMemCeInit();
    AaMemEeInit();
    const double plain = nanoseconds([] {
        void* p = malloc(256);
        use(p);
        free(p);
    });
    std::printf("malloc + free                 %6.1f ns\n", plain);
    const char* names[] = {"pool 0, the process heap", "pool 1, shared by the node",
                           "pool 2, shared by the node"};
    for (u32 pool = 0; pool < 3; ++pool) {
        const double pooled = nanoseconds([pool] {
            void* p = AaMemAlloc(pool, 256);
            use(p);
            AaMemUnRef(&p);
        });
        std::printf("%-28s  %6.1f ns  %.2f times\n", names[pool], pooled, pooled / plain);
    }
    AaMemEeUninit();
    AaMemCeUninit();
}
