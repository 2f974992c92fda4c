#include "Watchdog.h"
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaNodeStatus.h"
#include "AaPEXO.h"
#include "AaProPrint.h"
#include "AaSysTime.h"
#include "AaTagNames.h"

namespace {
constexpr u32 pingPeriodMs = 2000;
constexpr u32 radCoreDump = aaRadKey("AaErrorCoreDump");
constexpr u32 radCoreDumpTimer = aaRadKey("AaErrorCoreDumpTimer");

u64 nowMs()
{
    return AaSysTime64ScaleToLogicalTime(AaTicks64Get(), EAaSysTimeScale_Milliseconds);
}

void waitForTicks()
{
    static constexpr char step[] = "AaProSupervisionWatchdogFeeder";
    for (int tries = 0; tries < 60; ++tries) {
        if (AaTickResolutionGet())
            return;
        print.dbg("%s: Waiting for AaSysTime to set tick resolution. Actual: %u", step,
                  AaTickResolutionGet());
        const timespec half{0, 500000000};
        nanosleep(&half, nullptr);
    }
    print.err("%s: Tick resolution not set after %d seconds. Actual resolution: %u", step, 30,
              AaTickResolutionGet());
}

void setParameters()
{
    static constexpr char step[] = "AaProSupervisionWatchdogSetParameters";
    u32 period = 10;
    if (AaConfigRadGetValue(radCoreDump)) {
        period = AaConfigRadGetValue(radCoreDumpTimer);
        print.inf("%s: setting watchdog period from ERadQoxMcu_AaErrorCoreDumpTimer. wdperiod = %us.", step,
                  period);
    }
    u32 enabled = 0;
    AaConfigTagGetU32(aaTagWatchdogEnabled, &enabled);
    aaNodeStatusWatchdogSet(enabled == 1);
    if (enabled != 1) {
        print.inf("%s: skipping watchdog set period. AAPRO_TAG_WD_ENABLED = false", step);
        return;
    }
    print.inf("%s: setting watchdog period to %us - AaConfigTagIsSet(AAPRO_TAG_WD_ENABLED) && GLO_TRUE == "
              "supervisionInfoShared->watchDogSupported.",
              step, period);
    const EAaPEXORet result = AaPEXO_watchdog_setPeriod(period);
    if (result == EAaPEXORet_NotSupported)
        print.inf("%s: AaPEXO_watchdog_setPeriod not supported on this board. ", step);
    else if (result)
        print.err("%s: AaPEXO_watchdog_setPeriod returned the error %d", step, result);
}

// Pings the watchdog. Returns how many milliseconds this took.
u64 ping()
{
    static constexpr char step[] = "AaProSupervisionWatchdogFeeder";
    const u64 start = nowMs();
    const EAaPEXORet result = AaPEXO_watchdog_ping();
    const u64 duration = nowMs() - start;
    if (result == EAaPEXORet_Ok && duration <= pingPeriodMs) {
        print.dbg("%s: WatchDogTimer(): Call to pexo_watchdog_ping() duration:  %llu ms wdret=%d.", step,
                  static_cast<unsigned long long>(duration), result);
        return duration;
    }
    print.inf("%s: WatchDogTimer(): Pinging watchdog wdret=%d, pexo_watchdog_ping duration:  %llu ms. This "
              "should be "
              "investigated by VYR",
              step, result, static_cast<unsigned long long>(duration));
    if (result == EAaPEXORet_Failure) {
        print.wrn("%s: WatchDogTimer(): pexo_watchdog_ping() return code is %i", step,
                  i32(AaPEXOGetLastError()));
    } else if (result == EAaPEXORet_NotSupported) {
        aaNodeStatusWatchdogSet(false);
        print.inf("%s: Watchdog is not supported on this board", step);
    }
    return duration;
}

u32 feed(void*)
{
    waitForTicks();
    setParameters();
    u64 last = nowMs(), duration = 0, pause = 0;
    while (aaNodeStatusWatchdogOn()) {
        const u64 since = nowMs() - last;
        last += since;
        const EAaSysLogSeverityLevel severity = since < pingPeriodMs + 101 ? Dbg : Inf;
        print(severity,
              "%s: Last watchdog ping sent: pingTimeRel = %llu miliseconds ago, AaTickResolutionGet() = %u, "
              "LAST pexo_watchdog_ping duration = %llu.  Calling pexo_watchdog_ping after: waitTime = %llu",
              "AaProSupervisionWatchdogFeeder", static_cast<unsigned long long>(since), AaTickResolutionGet(),
              static_cast<unsigned long long>(duration), static_cast<unsigned long long>(pause));
        duration = ping();
        pause = duration < pingPeriodMs ? pingPeriodMs - duration : 0;
        if (pause && aaNodeStatusWatchdogOn())
            AaSysTimeSleep(u32(pause), EAaSysTimeScale_Milliseconds);
    }
    return 0;
}
} // namespace

void startWatchdogFeeder()
{
    TAaProEuId eu;
    const u32 result = AaProEuCreateAndStartWithPolicy(
        &eu, "AaProWdFeeder", feed, 1024, EAaProEuSchedulingPolicy_Background, 0, -20, nullptr, 0, 0);
    if (result)
        print.err("%s: Watchdog thread not started! retval = %d", "AaProSupervisionWatchdogInit", result);
    else
        print.inf("%s: WatchdogFeeder thread started", "AaProSupervisionWatchdogInit");
}
