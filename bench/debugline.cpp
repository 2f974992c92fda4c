// What does a debug line cost while its flag is off?
#include "AaSysComLightLogger.h"
#include "Measure.h"
#include <cstdio>

// Times three ways to log a debug line, each as the best of 3 rounds of 10 million calls. The loop
// number is among the arguments, so passing them is part of the result.
template <class Line>
static void measure(const char* name, Line line)
{
    std::printf("%-28s %5.2f ns\n", name, nanoseconds(3, 10'000'000, line));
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
