// What does a debug line cost while its flag is off?
#include "AaSysComLightLogger.h"
#include <chrono>
#include <cstdio>

template <class Line>
static void measure(const char* name, Line line)
{
    constexpr int rounds = 20000000;
    auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < rounds; ++i)
        line(i);
    std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
    std::printf("%-28s %5.2f ns\n", name, time.count() / rounds);
}

int main()
{
    LightLoggerEarlyRegister();
    measure("LightLogger",
            [](int i) { Helpers::Common::LightLogger::printDebug(0x1007D, "f", "%d %s", i, "text"); });
    measure("LightLoggerLogDebug",
            [](int i) { LightLoggerLogDebug(0x3F004E, "f", nullptr, "%d %s", i, "text"); });
    measure("AaSysLogPrintE",
            [](int i) { AaSysLogPrintE(EAaSysLogSeverityLevel_Dbg, 0x1007D, "%d %s", i, "text"); });
}
