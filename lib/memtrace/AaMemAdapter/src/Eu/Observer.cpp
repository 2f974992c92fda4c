// The runtime observer. It prints the pools' figures and checks how full the pools are, each with its own
// period.
#include "AaFormat.h"
#include "AaPro.h"
#include "AaReport.h"
#include "AaTagValues.h"
#include "Eu/Eu.h"
#include "Pools.h"
#include "Trace/Tracing.h"

namespace aamemadapter {
namespace {

constexpr char statisticsTag[] = "qox.service.aamemadapter.rtobs.stats.tmo";
constexpr char limitTag[] = "qox.service.aamemadapter.rtobs.limit.tmo";
constexpr char thresholdTag[] = "qox.service.aamemadapter.rtobs.limit.threshold";
// Used when the threshold tag is missing or outside 1 to 100.
constexpr u32 defaultThreshold = 80;
constexpr u32 leastKindWithLimit = 2;

// Queries one pool and prints its figures twice, as one line and as a list. With size 1000, 300
// free and a mark of 800, it prints used 700 and min 200, the least free space known so far.
void dumpPoolStatistics(i32 poolId)
{
    SAaMemAdapterPoolStatus status;
    size_t count;
    if (const u32 result = AaMemAdapterOnePoolQuery(poolId, &status, &count))
        return print.inf("Problems with AaMemAdapterOnePoolQuery() %d", result);
    const u32 size = status.maximumSize, used = size - status.totalFree;
    u32 highWaterMark;
    {
        // The lock covers only the update of the mark and is released before the printing.
        const LockedState locked;
        u64& mark = locked->pools[poolId].highWaterMark;
        // The mark never falls. If the pool reports no peak, the current use stands in for it, so
        // the mark is then only as exact as the moments at which this runs.
        highWaterMark = u32(mark = std::max<u64>(mark, status.peakUsed ? status.peakUsed : used));
    }
    print.inf("AaMem pool: count %zu, size %u, min %u, req %u, used %u, free %u, largest free %u, buff %u",
              count, size, size - highWaterMark, status.requested, used, status.totalFree, status.biggestFree,
              status.allocations);
    print.inf("Runtime pool statistics for EE 0x%X (%i), Pool #%i statuses as bytes:", AaProEeCurrent(),
              AaProEeCurrent(), poolId);
    print.inf("    * Theoretical max size:   %u", size);
    print.inf("    * Current size:           %u (may be extended dynamically by OS)", status.totalSize);
    print.inf("    * Total requested:        %u", status.requested);
    print.inf("    * Total used:             %u", used);
    print.inf("    * Overhead:               %u", used - status.requested);
    print.inf("    * Theoretical total free: %u", status.totalFree);
    print.inf("    * Current largest free:   %u", status.biggestFree);
    print.inf("    * Allocation number:      %u", status.allocations);
}

void dumpStatistics()
{
    for (const i32 poolId : attachedPools()) {
        SAaMemPoolInfo info;
        AaMemPoolInfoGet(u32(poolId), &info);
        if (info.kind != 0)
            dumpPoolStatistics(poolId);
    }
}

void checkLimits(u32 threshold)
{
    for (const i32 poolId : attachedPools()) {
        SAaMemPoolInfo info;
        AaMemPoolInfoGet(u32(poolId), &info);
        // Compares without dividing: with a maximum of 1000 and a threshold of 80, a usage of 800
        // is reported and 799 isn't. A maximum of 0 has to be skipped, since an empty pool would
        // otherwise meet the condition. The doubles keep the products from overflowing an integer
        // type.
        if (info.kind >= leastKindWithLimit && info.maximumSize != 0 &&
            double(info.maximumSize) * threshold <= double(info.used) * 100)
            aaReport(aaCodeMemPoolLimit,
                     aaFormat("Pool %i almost full (size: %zu, usage: %zu, threshold: %u%%)", poolId,
                              info.maximumSize, info.used, threshold)
                         .c_str());
    }
}

// Returns whether the value has changed.
bool take(u32& setting, u32 value, const char* tag)
{
    if (std::exchange(setting, value) == value)
        return false;
    print.dbg("Runtime Observer configuration changed:");
    print.dbg("%s = %u", tag, value);
    return true;
}

// A repeating deadline whose length comes from a tag. Zero seconds, or a missing tag, switches it
// off by setting next to never.
struct Period {
    const char* tag;
    u32 seconds = 0;
    Clock::time_point next = never;

    // Reads the tag anew and also moves the deadline, so call it once per round. If the value
    // changes from 0 to 60, it returns false and sets next to 60 seconds from now. The first call
    // after that time returns true and starts another 60 seconds, counted from that call and not
    // from the old deadline.
    bool isDue()
    {
        const bool hasChanged = take(seconds, aaTagU32(tag).value_or(0), tag);
        // A changed value is never due at once. It restarts the wait with the new length.
        const bool isDue = !hasChanged && Clock::now() >= next;
        if (hasChanged || isDue)
            next = seconds ? after(seconds) : never;
        return isDue;
    }
};

// Its fields need no lock, because look() and the message handlers run one after the other on the
// observer's own EU. Tag listeners only call wake() and leave the fields alone.
class Observer final : public Eu {
public:
    constexpr Observer() : Eu(identity) {}

private:
    static constexpr Identity identity{"AaMemAdapter_RtObs", 4, "AaMemAdapter_RtObs_Eu", "Runtime Observer",
                                       AAMEMADAPTER_TIMEOUT_IND_MSG};

    std::vector<AaServer::Row> begin() override
    {
        print.inf("%s: Runtime Observer started", identity.function);
        return {{AAMEMADAPTER_TIMEOUT_IND_MSG, 0, [this](AaMessage& message) { onTimeout(message); }}};
    }

    Clock::time_point look() override
    {
        // Done here and not in begin(), because begin() may run before the configuration is
        // complete.
        if (!std::exchange(isInitialised_, true))
            syncConfigs();
        const u32 percent = aaTagU32(thresholdTag).value_or(0);
        take(threshold_, percent >= 1 && percent <= 100 ? percent : defaultThreshold, thresholdTag);
        if (statistics_.isDue())
            dumpStatistics();
        if (fillLevel_.isDue())
            checkLimits(threshold_);
        // The earlier deadline wins. If both periods are off, this is never and the EU sleeps
        // until a message comes.
        return std::min(statistics_.next, fillLevel_.next);
    }

    // Copies R&D parameters to their tags at the start. After that, only the tags count.
    static void syncConfigs()
    {
        for (const auto& [tag, key] :
             {std::pair<const char*, u32>{statisticsTag, aaRadKey("AaMemAdapterPoolStatsTmo")},
              {limitTag, aaRadKey("AaMemAdapterPoolLimitTmo")},
              {thresholdTag, aaRadKey("AaMemAdapterPoolLimitThold")}}) {
            // A parameter of 30 overwrites the tag. A parameter of 0 leaves a tag that is set as
            // it is, but gives an unset one the value 0.
            if (const u32 parameter = AaConfigRadGetValue(key); parameter || !AaConfigTagIsSet(tag))
                AaConfigTagSetU32(tag, parameter);
            // Registered after the tag is written, so the copy above doesn't trigger this
            // listener. The new value isn't passed on; the next look() reads it from the tag.
            AaConfigTagRegister(tag, [](const char*, const void*, u32) { runtimeObserver().wake(); });
        }
    }

    // A Statistics or FillLevel message does its work at once, even if that period is switched
    // off, and leaves the deadlines as they are. Look needs no action, since the loop calls look()
    // after the message anyway.
    void onTimeout(const AaMessage& message)
    {
        debug("timeout");
        const auto type = message.as<Timeout>();
        if (message.size() < sizeof type)
            aaReport(aaCodeMemAdapter,
                     "Runtime Observer - no pointer to AAMEMADAPTER_TIMEOUT_IND_MSG payload");
        else if (type == Timeout::Statistics)
            dumpStatistics();
        else if (type == Timeout::FillLevel)
            checkLimits(threshold_);
        else if (type != Timeout::Look)
            AaErrorExceptionRaise(EAaErrorFatality_NonFatal, aaCodeMemAdapter, &type, sizeof type,
                                  "Runtime Observer - got unknown timeout type", __FILE_NAME__, __LINE__);
    }

    // Stays true after a stop, so a restarted observer doesn't copy the parameters again.
    bool isInitialised_ = false;
    Period statistics_{statisticsTag}, fillLevel_{limitTag};
    u32 threshold_ = defaultThreshold;
};

constinit Observer instance;

} // namespace

Eu& runtimeObserver()
{
    return instance;
}

} // namespace aamemadapter
