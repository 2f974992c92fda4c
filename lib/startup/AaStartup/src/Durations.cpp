#include "AaSysTime.h"
#include "Startup.h"
#include <mutex>

namespace {
constexpr u32 phaseCount = 3;
constinit u64 phases[phaseCount] = {};
constinit std::mutex lock;
} // namespace

void AaStartupPrintStartupTime(u64 ticks, u32 phase)
{
    if (phase >= phaseCount) {
        print.err("%s: Unknown function for startup time measurement received; Value is not valid: %i ",
                  __func__, i32(phase));
        return;
    }
    u64 known[phaseCount];
    {
        std::lock_guard<std::mutex> held(lock);
        phases[phase] = ticks;
        for (u32 i = 0; i < phaseCount; ++i)
            known[i] = phases[i];
    }
    const u32 ticksPerMicrosecond = AaTickResolutionGet() / 1000000;
    if (!known[0] || !known[1] || !known[2] || !ticksPerMicrosecond)
        return;
    auto us = [&](u32 i) { return i32(known[i] / ticksPerMicrosecond); };
    switch (AaStartupGetStartupMode()) {
    case EAaStartupMode_Ce:
        print.inf("%s: QOX startup time CE: AaConfigCeEarlyStartup:%d us; AaStartupCeServiceStart:%d us; "
                  "PostStartup:%d us;",
                  __func__, us(0), us(1), us(2));
        break;
    case EAaStartupMode_Ee:
        print.inf(
            "%s: QOX startup time EE: AaConfigEarlyStartup:%d us; EeServiceStart:%d us; PostStartup:%d us;",
            __func__, us(0), us(1), us(2));
        break;
    case EAaStartupMode_NotSet:
        print.err("%s: QOX startup time can not determine the startup mode. Maybe not initialized.",
                  __func__);
        break;
    default:
        print.err("%s: QOX startup time can not determine the startup mode. Value is not valid: %i", __func__,
                  AaStartupGetStartupMode());
    }
}
