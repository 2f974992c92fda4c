// Prints how long the receive calls take, for chosen message ids.
#include "AaConfigRad.h"
#include "AaSysComInternal.h"
#include "AaSysComStart.h"
#include "AaSysTime.h"
#include "IPC.h"
#include "Print.h"

namespace {

// Prints how long receive calls take, for messages whose ids pass a configured filter. The init
// function reads the main switch and the filter, then registers changed(), so later changes of the
// settings follow the same path. apply() turns timing on by publishing a table of three functions,
// the first of which supplies the start ticks that the two print functions expect. They share one
// filter.
constexpr u32 timingSwitch = aaRadKey("PrintAaSysComMsgReceiveProcessingTime");
constexpr u32 filterUsed = aaRadKey("AaTraceSwConfUsed");
constexpr u32 firstId = aaRadKey("AaTraceSwConfId1"); // and the next three
constexpr u32 firstRange =
    aaRadKey("AaTraceSwConfRange1"); // 1: ids 1 and 2 are a range; the next one is for ids 3 and 4

struct Range {
    std::atomic<u32> lowest{0};
    std::atomic<u32> highest{0};
    // Zero marks an unused range, so a range cannot begin at id 0.
    bool isSet() const { return lowest != 0; }
    bool holds(u32 id) const { return isSet() && lowest <= id && id <= highest; }
};
struct Filter {
    std::atomic<bool> isIgnored{false};
    std::atomic<u32> ids[4]{};
    Range ranges[2];

    bool passes(u32 id) const
    {
        // The second range counts only if the first pair is a range too.
        if (isIgnored || ranges[0].holds(id) || (ranges[0].isSet() && ranges[1].holds(id)))
            return true;
        for (const auto& single : ids) {
            // The list ends at the first zero: with ids 5, 0, 7, 0 only 5 passes. If the first
            // pair is a range, ids[0] is 0 and the search ends at once.
            if (!single)
                return false;
            if (single == id)
                return true;
        }
        return false;
    }
    void read()
    {
        for (u32 pair = 0; pair < 2; ++pair) {
            // Relies on consecutive key numbers: pair 1 reads firstId + 2, firstId + 3 and
            // firstRange + 1.
            const u32 first = AaConfigRadGetValue(firstId + 2 * pair);
            const u32 second = AaConfigRadGetValue(firstId + 2 * pair + 1);
            const bool isRange = AaConfigRadGetValue(firstRange + pair) == 1;
            // A pair is stored either as single ids or as a range, and the other form is zeroed so
            // that old values stop matching.
            ids[2 * pair] = isRange ? 0 : first;
            ids[2 * pair + 1] = isRange ? 0 : second;
            ranges[pair].lowest = isRange ? first : 0;
            ranges[pair].highest = isRange ? second : 0;
        }
        if (!ids[0] && !ranges[0].isSet() && AaConfigRadGetValue(filterUsed))
            print.wrn("%s: Invalid filter values", "GetFilterValuesFromRadParams");
    }
};
constinit Filter filter;

unsigned long long microseconds(u64 ticks)
{
    return AaSysTime64ScaleToLogicalTime(ticks, EAaSysTimeScale_Microseconds);
}

void PrintIPCMessageReceivedProcessingTime(u64 start, const void* message, const char* function)
{
    // Without a message there is no id to filter by, so nothing is printed.
    if (message && filter.passes(aaMsg::id(message)))
        print.inf("%s: Got message from IPC, it took %llu us, msgId: %#x, queuing time: %llu us", function,
                  microseconds(AaTicks64Get() - start), aaMsg::id(message),
                  microseconds(IPC_msgQueueingTimeGet(message)));
}

void PrintSysComMsgReceiveProcessingTime(u64 start, const void* message, const char* function)
{
    if (message && filter.passes(aaMsg::id(message)))
        print.inf("%s: Function exit, it took %llu us", function, microseconds(AaTicks64Get() - start));
}

constexpr AaSysComReceiveTiming timing{AaTicks64Get, PrintIPCMessageReceivedProcessingTime,
                                       PrintSysComMsgReceiveProcessingTime};

void apply(u32 value)
{
    constexpr const char* function = "AaSysComMsgRcvProcessingTimeInit";
    // Set before the table is published, so that timing starts in the right mode.
    filter.isIgnored = value == 2;
    aaSysComReceiveTiming = value == 1 || value == 2 ? &timing : nullptr;
    if (value == 1)
        print.in(function).inf("PrintAaSysComMsgReceiveProcessingTime flag enabled, filters in use");
    else if (value == 2)
        print.in(function).inf("PrintAaSysComMsgReceiveProcessingTime flag enabled, filters not in use");
    else
        print.in(function).dbg("PrintAaSysComMsgReceiveProcessingTime flag disabled");
}

void changed(u32 key, u32 value)
{
    if (key == timingSwitch)
        apply(value);
    // Runs for the main switch as well, which is how the first call from the init function loads
    // the filter.
    filter.read();
}

} // namespace

void AaSysComMsgRcvProcessingTimeInit()
{
    changed(timingSwitch, AaConfigRadGetValue(timingSwitch));
    AaConfigRadFlagRegister(timingSwitch, changed);
    // Covers the ids and both range switches only because their key numbers lie between these two
    // ends.
    for (u32 key = filterUsed; key <= firstRange + 1; ++key)
        AaConfigRadFlagRegister(key, changed);
}
