// The gateway's counters and durations, which can be read by name. Any thread may count and measure; while
// the statistics are off, this costs one load.
#pragma once
#include "AaSysComGwMessages.h"
#include <array>
#include <atomic>
#include <mutex>

struct AaGpuCount;
struct AaGpuDur;

namespace AaSysComGw {

enum class EAaSysComGwDur {
    Output,
    Input,
    Registration,
    Deregistration,
    DefRegistration,
    Handling,
    DeliveryErrorHandling,
    DeregAll,
    RouteInfo,
    RouteSupervision,
    DefRouteSupervision,
    NbrOf
};

enum class EAaSysComGwCount {
    NoRoute,
    DeliveryFailed,
    ReceivedInvalid,
    SentUdp,
    ReceivedUdp,
    SentUdpcp,
    ReceivedUdpcp,
    Output,
    Input,
    Registrations,
    Deregistrations,
    DefRegistrations,
    DeregAlls,
    RouteInfos,
    SentSctp,
    ReceivedSctp,
    RouteSupervisions,
    DefRouteSupervisions,
    NbrOf
};

class CNMapGwStatistics {
public:
    static CNMapGwStatistics& instance();

    // For the gateway EU, which switches and reads the statistics.
    void enable();
    void disable();
    u32 getByName(const char* name) const;
    AaSysComGwStatsMeasurements getMeasurmentsByName(const char* name) const;
    void resetByName(const char* name) const; // of a duration

    void increment(EAaSysComGwCount counter)
    {
        if (isEnabled()) [[unlikely]]
            count(counter);
    }

    // Measures a scope. If several threads are in the same duration at once, only the first one is measured.
    class Measured {
    public:
        explicit Measured(EAaSysComGwDur duration)
            : duration_(duration), runs_(instance().isEnabled() && instance().perfMeasureStart(duration))
        {
        }
        ~Measured()
        {
            if (runs_) [[unlikely]]
                instance().perfMeasureStop(duration_);
        }
        Measured(const Measured&) = delete;
        Measured& operator=(const Measured&) = delete;

    private:
        const EAaSysComGwDur duration_;
        const bool runs_;
    };

private:
    struct Duration {
        AaGpuDur* handle = nullptr;
        bool runs = false;
    };

    bool isEnabled() const { return enabled_.load(std::memory_order_relaxed); }
    bool isReadable(const char* function) const;
    void count(EAaSysComGwCount counter);
    bool perfMeasureStart(EAaSysComGwDur duration);
    void perfMeasureStop(EAaSysComGwDur duration);

    std::atomic<bool> enabled_{false};
    std::mutex mutex_; // protects the handles while they are used
    std::array<AaGpuCount*, size_t(EAaSysComGwCount::NbrOf)> counters_{};
    std::array<Duration, size_t(EAaSysComGwDur::NbrOf)> durations_{};
};

inline CNMapGwStatistics& CNMapGwStatistics::instance()
{
    static constinit CNMapGwStatistics statistics;
    return statistics;
}

} // namespace AaSysComGw
