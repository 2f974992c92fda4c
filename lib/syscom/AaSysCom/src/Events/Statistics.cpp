// Statistics events, and SysCom's own counters of them.
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaStatistics.h"
#include "AaSysComInternal.h"
#include "AaSysTime.h"
#include "AaTagNames.h"
#include "AaYieldUntil.h"
#include "Print.h"
#include <algorithm>

namespace {

// Passes statistics events to as many as four listeners, one of which adds them to this library's
// own counters. An event goes from AaSysComHandleStatisticsEvent() through the listener table to
// AaSysComStatisticListener(), which increases the counter with the event's number. Enabling
// allocates the counters before it registers that listener, and disabling undoes this in an order
// that lets running calls finish before the counters are freed. The gateway's statistics are
// separate and are switched by a message.
constexpr AaLightPrint statisticsPrint{aaRadKey("AaSysComStats")};
constexpr u32 statisticsSwitch = aaRadKey("AaSysComStatistics");
constexpr u32 gwStatisticsSwitch = aaRadKey("AaSysComGwStatistics");
constexpr u16 gwStatisticsMsg = 0x1B9E;

constexpr u32 maxListeners = 4;
// The first aaSysComStatisticListeners slots are in use, without gaps.
constinit std::atomic<TAaSysComStatisticListener> listeners[maxListeners];

// The position is the event number, so the order must match the statistic constants.
constexpr const char* counterNames[AaSysComStatistic_NbrOf] = {
    "qox.aasyscom.msg.rx.total",         "qox.aasyscom.msg.rx.discarded",
    "qox.aasyscom.msg.rx.external",      "qox.aasyscom.msg.tx.total",
    "qox.aasyscom.msg.tx.discarded",     "qox.aasyscom.msg.tx.external",
    "qox.aasyscom.msg.internal",         "qox.aasyscom.msg.endianswaps",
    "qox.aasyscom.msg.endianswapbytes",  "qox.aasyscom.api.receiveinfinite",
    "qox.aasyscom.api.receivetimeout",   "qox.aasyscom.api.receive",
    "qox.aasyscom.api.receiveselective", "qox.aasyscom.msg.handledechos"};
AaGpuCount* counters[AaSysComStatistic_NbrOf];
constinit std::atomic<bool> isCounting{false};
constinit std::atomic<u32> countingThreads{0}; // the counters are freed when it is 0

void AaSysComStatisticListener(u32 event, u32 value)
{
    // Must come before the test of isCounting. Disabling clears the flag and then waits for this
    // count, so a thread either sees the cleared flag or is waited for.
    ++countingThreads;
    // Adds one per unit: a value of 3 gives three increases, and 0 gives none.
    if (isCounting && event < AaSysComStatistic_NbrOf)
        while (value-- > 0)
            AaGpuCountIncrease(counters[event]);
    --countingThreads;
}

u32 AaSysComStatsEnableThread(void*)
{
    // Eight tries with 250 ms after each give the configuration about two seconds to set the
    // switch.
    for (u32 i = 0; i < 8; ++i) {
        if (AaConfigRadGetValue(statisticsSwitch) == 1) {
            AaSysComCountStatisticsEnable();
            return 0;
        }
        AaSysTimeSleep(250, EAaSysTimeScale_Milliseconds);
    }
    statisticsPrint.in(__func__).dbg("AaSysCom statistics were not enabled.");
    return 0;
}

void switchGwStatistics(u32 on)
{
    const u32 gateway = aaSysComAddress(AASYSCOM_GW_CPID, AASYSCOM_NODE_LOCAL);
    void* message = AaSysComMsgCreate(gwStatisticsMsg, sizeof on, gateway);
    if (!message) {
        statisticsPrint.wrn("Could not create message for GW statistics request message.");
        return;
    }
    aaStore(aaMsg::payload(message), on);
    AaSysComMsgSendS(&message, AASYSCOM_ADDRESS_NONE);
}

} // namespace

u32 AaSysComEventListenerStatisticSet(TAaSysComStatisticListener listener)
{
    const u32 count = aaSysComStatisticListeners;
    if (!listener || count >= maxListeners || std::count(listeners, listeners + count, listener))
        return 0;
    // The slot is filled before the count grows, so a reader of the new count finds a listener in
    // it.
    listeners[count] = listener;
    ++aaSysComStatisticListeners;
    return 0;
}

u32 AaSysComEventListenerStatisticRemove(TAaSysComStatisticListener listener)
{
    const u32 count = aaSysComStatisticListeners;
    const auto end = listeners + count;
    const auto found = std::find(listeners, end, listener);
    if (!listener || found == end)
        return 0;
    // The last listener fills the gap: removing A from A, B, C leaves C, B. The old last slot
    // keeps its pointer, so an event call that has already read the count of 3 still finds a
    // function there.
    found->store(end[-1]);
    --aaSysComStatisticListeners;
    return 1;
}

void AaSysComHandleStatisticsEvent(u32 event, u32 value)
{
    if (event >= AaSysComStatistic_NbrOf)
        return;
    const u32 count = aaSysComStatisticListeners;
    for (u32 i = 0; i < count; ++i)
        listeners[i].load()(event, value);
}

void AaSysComCountStatisticsEnable()
{
    if (isCounting) {
        statisticsPrint.in(__func__).dbg("AaSysCom statistics already enabled.");
        return;
    }
    // The counters must exist before isCounting is set, because the listener uses them as soon as
    // it sees the flag.
    std::transform(std::begin(counterNames), std::end(counterNames), counters, AaGpuCountAlloc);
    isCounting = true;
    AaSysComEventListenerStatisticSet(AaSysComStatisticListener);
    statisticsPrint.inf("Enabled AaSysCom statistics, %d counters available.", int(AaSysComStatistic_NbrOf));
}

void AaSysComStatsDisable()
{
    constexpr const char* function = "AaSysComCountStatisticsDisable";
    if (!isCounting) {
        statisticsPrint.in(function).dbg("AaSysCom statistics had already disabled.");
        return;
    }
    // Cleared first, so that calls arriving from now on leave the counters alone.
    isCounting = false;
    if (!AaSysComEventListenerStatisticRemove(AaSysComStatisticListener))
        statisticsPrint.err("%s: Failed to remove statistic listener.", function);
    // Removal does not stop a listener call already under way, so freeing waits until none is
    // inside.
    aaYieldUntil([] { return countingThreads == 0; });
    std::for_each(std::begin(counters), std::end(counters), AaGpuCountFree);
    statisticsPrint.inf("%s: Disabled AaSysCom statistics.", function);
}

void AaSysComStatsEnable()
{
    if (AaConfigRadGetValue(statisticsSwitch))
        return AaSysComCountStatisticsEnable();
    u32 configurationIsReady = 0;
    AaConfigTagGetU32(aaTagStartupConfigReady, &configurationIsReady);
    TAaProEuId euId;
    // The thread is needed only while the startup configuration is unfinished. Once it is ready,
    // an unset switch means that counting stays off.
    if (!configurationIsReady && AaProEuCreateAndStart(&euId, "AaSysComStatsEnableThread",
                                                       AaSysComStatsEnableThread, 1024, 29, nullptr, 0))
        statisticsPrint.wrn("Failed to start AaSysComStatsEnable thread. Stats will not be enabled.");
}

void AaSysComGwStatsEnable()
{
    if (AaConfigRadGetValue(gwStatisticsSwitch))
        switchGwStatistics(1);
    else
        statisticsPrint.wrn("ERadQox_AaSysComGwStatistics not set. Stats will not be enabled.");
}

void AaSysComGwStatsDisable()
{
    // Sent whatever the switch says, unlike the request to enable.
    switchGwStatistics(0);
}
