// The runtime tracer. It validates all traced blocks and then waits for a period.
#include "AaSysTime.h"
#include "AaTagValues.h"
#include "Eu/Eu.h"
#include "Eu/Eus.h"
#include "Trace/Walks.h"

namespace aamemadapter {
namespace {

constexpr char enableTag[] = "qox.service.aamemadapter.rttrace.enable";
constexpr char periodTag[] = "qox.service.aamemadapter.rttrace.tmo";
constexpr u32 enableKey = aaRadKey("AaMemAdapterRtTrace");
constexpr u32 defaultPeriod = 5;

// Written by the tracer's EU and read by callers of AaMemAdapter_RtTrace_IsEnabled(), hence
// atomic.
constinit std::atomic<bool> isOn{false};
constinit std::mutex timeLock; // guards the next one; take no other lock while you hold it
SAaTimeOptimized timestampOfLastValidation;

void noteValidation()
{
    SAaTimeOptimized now{};
    AaLocalTimeGetWithUseconds(&now);
    // Taken after the time has been fetched, so that it is held only for the copy.
    const AaMutexLock lock(timeLock);
    timestampOfLastValidation = now;
}

// Messages only set hasChanged_, and look() does the work: it subscribes, reads the settings and
// validates.
class Tracer final : public Eu {
public:
    constexpr Tracer() : Eu(identity) {}

private:
    static constexpr Identity identity{"AaMemAdapter_Tracer", 16, "AaMemAdapter_RtTracer_Eu",
                                       "Runtime Tracer", AAMEMADAPTER_TIMEOUT_IND_MSG};

    std::vector<AaServer::Row> begin() override
    {
        print.inf("%s: Runtime Tracer started (tmo: %u sec)", identity.function, period_);
        // Gives the timestamp a value before the first validation. Until then, the printed time is
        // that of the start.
        noteValidation();
        const auto onChange = [this](const char* what) {
            return [this, what](AaMessage&) {
                debug(what);
                hasChanged_ = true;
            };
        };
        return {{AAMEMADAPTER_TIMEOUT_IND_MSG, 0, onChange("timeout")},
                {AACONFIG_RAD_CHANGE_NOTIF_MSG, 0, onChange("RAD tag changed")}};
    }

    // Waits a full period after each validation, not between their starts. With a period of 5, a
    // validation that runs from second 5 to second 7 is followed by the next at second 12.
    // Switching off drops the deadline, so switching on again starts with a full wait. A new
    // period doesn't move a deadline that is already set.
    Clock::time_point look() override
    {
        if (!std::exchange(isSubscribed_, true))
            registerTagListeners();
        if (std::exchange(hasChanged_, false))
            readConfigs();
        if (isOn && Clock::now() >= next_) {
            Sink sink = logSink();
            AaMemAdapter_TracePool_Validate(sink, [] { return runtimeTracer().isStopping(); });
            noteValidation();
            next_ = never;
        }
        return next_ = !isOn ? never : next_ == never ? after(period_) : next_;
    }

    void end() override
    {
        // Unsubscribes only if look() got as far as subscribing, and lets a restarted EU subscribe
        // again. It needs address(), which run() clears later.
        if (std::exchange(isSubscribed_, false))
            AaConfigRadUnSubscribeNotifs(enableKey, address());
    }

    void registerTagListeners()
    {
        // The tick from wake() reaches the "timeout" handler, which sets hasChanged_, so the
        // settings are read again.
        AaConfigTagRegister(enableTag, [](const char*, const void*, u32) { runtimeTracer().wake(); });
        print.inf("Runtime trace - listener for RT tracing config tag subscribed");
        AaConfigRadSubscribeNotifs(enableKey, address());
        print.inf("Runtime trace - RT tracing RAD tag subscribed for update message");
    }

    void readConfigs()
    {
        print.inf("Runtime trace - derive effective value for enabling runtime tracing");
        const u32 parameter = AaConfigRadGetValue(enableKey);
        // The parameter decides only if it is 0 or 1. With any other value the config tag decides,
        // and a missing tag means off.
        const bool byParameter = parameter <= 1;
        const bool wanted = (byParameter ? parameter : aaTagU32(enableTag).value_or(0)) != 0;
        if (isOn.exchange(wanted) != wanted)
            print.inf("Runtime trace - %s tag switched runtime tracing to %s", byParameter ? "RAD" : "config",
                      wanted ? "ENABLED" : "DISABLED");
        if (!wanted)
            return;
        const u32 periodParameter = AaConfigRadGetValue(aaRadKey("AaMemAdapterPoolTraceTmo"));
        const u32 period = periodParameter ? periodParameter : aaTagU32(periodTag).value_or(period_);
        // A nonzero parameter wins over the tag, and a missing tag keeps the current period. With
        // parameter 0, a tag of 10 gives 10 and a tag of 0 gives the default of 5.
        period_ = period ? period : defaultPeriod;
        print.dbg("Runtime trace configuration:");
        print.dbg("%s = %u", enableTag, wanted);
        print.dbg("%s = %u", periodTag, period_);
    }

    // hasChanged_ starts as true so that the first look() reads the settings without waiting for a
    // message.
    bool isSubscribed_ = false, hasChanged_ = true;
    u32 period_ = defaultPeriod;
    Clock::time_point next_ = never;
};

constinit Tracer instance;

} // namespace

Eu& runtimeTracer()
{
    return instance;
}

void AaMemAdapter_RtTrace_PrintTimestampOfLastValidationCycle()
{
    SAaTimeOptimized time;
    {
        // Copies under the lock and prints after releasing it, as no other lock may be taken while
        // this one is held.
        const AaMutexLock lock(timeLock);
        time = timestampOfLastValidation;
    }
    print.inf("Last validation performed at <%02u.%02u %02u:%02u:%02u.%06u>", time.month, time.day, time.hour,
              time.minute, time.second, time.microsecond);
}

} // namespace aamemadapter

u32 AaMemAdapter_RtTrace_IsEnabled(void)
{
    return aamemadapter::isOn;
}
