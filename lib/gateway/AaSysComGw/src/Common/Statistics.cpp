#include "Statistics.h"
#include "AaStatistics.h"
#include "AaGuards.h"
#include "Print.h"

namespace AaSysComGw {

namespace {

// The durations of supervision requests have no names.
constexpr const char* durationNames[size_t(EAaSysComGwDur::NbrOf)] = {
    "qox.aasyscom.gw.msg.output",
    "qox.aasyscom.gw.msg.input",
    "qox.aasyscom.gw.api.registration",
    "qox.aasyscom.gw.api.deregistration",
    "qox.aasyscom.gw.api.defRegistration",
    "qox.aasyscom.gw.msg.handling",
    "qox.aasyscom.gw.msg.deliveryErrorHandling",
    "qox.aasyscom.gw.api.deregAll",
    "qox.aasyscom.gw.api.routeInfo"};

constexpr const char* counterNames[size_t(EAaSysComGwCount::NbrOf)] = {
    "qox.aasyscom.gw.msg.noRoute",         "qox.aasyscom.gw.msg.deliveryFailed",
    "qox.aasyscom.gw.msg.receivedInvalid", "qox.aasyscom.gw.msg.sentUDP",
    "qox.aasyscom.gw.msg.receivedUDP",     "qox.aasyscom.gw.msg.sentUDPCP",
    "qox.aasyscom.gw.msg.receivedUDPCP",   "qox.aasyscom.gw.msg.output",
    "qox.aasyscom.gw.msg.input",           "qox.aasyscom.gw.api.registrations",
    "qox.aasyscom.gw.api.deregistrations", "qox.aasyscom.gw.api.defRegistrations",
    "qox.aasyscom.gw.api.deregAlls",       "qox.aasyscom.gw.api.routeInfos",
    "qox.aasyscom.gw.msg.sentSCTP",        "qox.aasyscom.gw.msg.receivedSCTP"};

} // namespace

void CNMapGwStatistics::enable()
{
    if (isEnabled()) {
        print.in(__func__).dbg("GW statistics already enabled.");
        return;
    }
    const AaMutexLock lock(mutex_);
    for (size_t i = 0; i < counters_.size(); ++i)
        counters_[i] = AaGpuCountAlloc(counterNames[i]);
    print.inf("Enabled AaSysComGw statistics, %d counters available.", int(counters_.size()));
    for (size_t i = 0; i < durations_.size(); ++i)
        durations_[i] = {AaGpuDurAlloc(durationNames[i])};
    print.inf("Enabled AaSysComGw duration statistics, %d counters available.", int(durations_.size()));
    enabled_ = true;
}

void CNMapGwStatistics::disable()
{
    if (!enabled_.exchange(false)) {
        print.in(__func__).dbg("GW statistics already disabled.");
        return;
    }
    const AaMutexLock lock(mutex_);
    for (AaGpuCount*& counter : counters_)
        AaGpuCountFree(std::exchange(counter, nullptr));
    print.in(__func__).dbg("Disabled %d AaSysComGw counters.", int(counters_.size()));
    for (Duration& duration : durations_)
        AaGpuDurFree(std::exchange(duration, {}).handle);
    print.in(__func__).dbg("Disabled %d AaSysComGw duration counters.", int(durations_.size()));
}

void CNMapGwStatistics::count(EAaSysComGwCount counter)
{
    const AaMutexLock lock(mutex_);
    if (AaGpuCount* handle = counters_[size_t(counter)])
        AaGpuCountIncrease(handle);
}

bool CNMapGwStatistics::perfMeasureStart(EAaSysComGwDur which)
{
    const AaMutexLock lock(mutex_);
    Duration& duration = durations_[size_t(which)];
    if (!duration.handle || std::exchange(duration.runs, true))
        return false;
    AaGpuDurStart(duration.handle);
    return true;
}

void CNMapGwStatistics::perfMeasureStop(EAaSysComGwDur which)
{
    const AaMutexLock lock(mutex_);
    if (Duration& duration = durations_[size_t(which)]; std::exchange(duration.runs, false))
        AaGpuDurStop(duration.handle);
}

bool CNMapGwStatistics::isReadable(const char* function) const
{
    if (!isEnabled())
        AaSysLogPrint(Err, "%s(): Statistics not enabled", function);
    return isEnabled();
}

u32 CNMapGwStatistics::getByName(const char* name) const
{
    if (!isReadable(__func__))
        return 0;
    AaGpuCount* copy = AaGpuCountGetCopy(name);
    if (!copy) {
        AaSysLogPrint(Err, "%s: AaGpuCountGetCopy(%s) failed!", __func__, name);
        return 0;
    }
    const u32 value = u32(AaGpuCountGetValue(copy));
    AaGpuCountCopyFree(copy);
    return value;
}

AaSysComGwStatsMeasurements CNMapGwStatistics::getMeasurmentsByName(const char* name) const
{
    if (!isReadable(__func__))
        return {};
    AaGpuDur* copy = AaGpuDurGetCopy(name);
    if (!copy) {
        AaSysLogPrint(Err, "%s: AaGpuCountGetCopy(%s) failed!", __func__, name);
        return {};
    }
    const AaSysComGwStatsMeasurements values{AaGpuDurGetLastMicros(copy), AaGpuDurGetMinMicros(copy),
                                             AaGpuDurGetMaxMicros(copy), AaGpuDurGetAvgMicros(copy)};
    AaGpuDurCopyFree(copy);
    return values;
}

void CNMapGwStatistics::resetByName(const char* name) const
{
    if (isReadable(__func__) && AaGpuDurResetByName(name) != 0)
        AaSysLogPrint(Err, "%s: AaGpuDurResetByName(%s) failed!", __func__, name);
}

} // namespace AaSysComGw
