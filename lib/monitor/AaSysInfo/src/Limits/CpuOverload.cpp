/*
 * Compares each CPU sample with the limits of the quota and reports when an overload begins or
 * ends. monitorUsage checks the whole node first and then each set of cores, with separate states
 * for total and normal load. OverloadStatus::check decides whether a state changes, and only a
 * change leads to indicate, which writes a report to the log and then publishes the message.
 * Samples must come one at a time and in order, because the states count those in a row.
 */
#include "Limits/CpuOverload.h"
#include "Sampling/Review.h"

namespace aaSysInfo {
namespace {

constexpr u32 totalLoad = EAaSysInfoCPUMeasurementType_Total,
              normalLoad = EAaSysInfoCPUMeasurementType_Normal;

void printCpuOverload(const SAaSysInfoCpuOverloadIndMsg& change, const std::string& cores,
                      const CpuLoad& load)
{
    constexpr u32 top = 10, measuringMilliseconds = 500;
    const bool begins = change.overloadStatus == overloadBegin;
    const u32 severity = begins ? Err : Inf;
    overloadPrint(
        severity,
        "CPU overload %s measurementId=%u measurementType=%s currentLoad=%u%% definedThreshold=%u%%%s",
        begins ? "START" : "END", change.measurementId,
        change.measurementType == totalLoad ? "total" : "normal", change.currentLoad, change.definedThreshold,
        cores.c_str());
    for (u32 number = 0; const CpuUsageData& core : load.usage)
        overloadPrint(
            severity,
            "CPU%u total usage=%.1f%% (user=%.1f%% system=%.1f%% nice=%.1f%% iowait=%.1f%% irq=%.1f%% "
            "softirq=%.1f%%)",
            number++, 100.0 - core.idle, core.user, core.system, core.nice, core.iowait, core.irq,
            core.softirq);
    // The threads are measured here, after the overload was judged, so their figures need not add
    // up to currentLoad. This happens at the end of an overload as well as at its start.
    ReviewList threads;
    measureCpu(threads, true, measuringMilliseconds);
    overloadPrint(severity, "START CPU usage report for top %u threads", top);
    // There may be fewer than ten threads. They are printed in the order in which measureCpu
    // leaves them.
    for (u32 i = 0; i < std::min<size_t>(top, threads.size()); ++i) {
        const ReviewInfo& thread = threads[i];
        overloadPrint(severity,
                      "top threads CPU usage report [%u/%u] process=%s thread=%s tid=%u total=%.1f%% "
                      "(userMode=%.1f%% kernelMode=%.1f%%) CPU affinity=0x%X policy=%s",
                      i + 1, top, thread.processName.c_str(), thread.threadName.c_str(), thread.tid,
                      thread.cpu.cpuUsage, thread.cpu.userCpuUsage, thread.cpu.systemCpuUsage,
                      thread.getCoreAffinity(), thread.getSchedulingPolicies());
    }
    overloadPrint(severity, "END CPU usage report");
}

u32 whole(double percent)
{
    // Cuts off the fraction, so 79.9 becomes 79. The clamp comes first because converting a
    // negative or too large double to u32 is undefined.
    return u32(std::clamp<double>(percent, 0, UINT32_MAX));
}

} // namespace

std::optional<SAaSysInfoCpuOverloadIndMsg>
CpuOverloadMsgHandler::OverloadStatus::check(u32 type, float load, float limit, u32 samples)
{
    const bool above = load > limit;
    // Counts the samples in a row that contradict the present state; one that agrees sets the
    // count back to 0. With a limit of 80 and samples 3, the loads 85, 90, 70, 85, 86, 87 count 1,
    // 2, 0, 1, 2, 3, so the overload begins at the last. It ends after three in a row at 80 or
    // below.
    samplesAgainst_ = above == inOverload_ ? 0 : samplesAgainst_ + 1;
    // A quota of 0 samples acts like 1. Otherwise a count of 0 would pass, and each sample would
    // report a change.
    if (samplesAgainst_ < std::max(samples, 1u))
        return {};
    samplesAgainst_ = 0;
    inOverload_ = above;
    // Begin and end of one overload carry the same id; the increment after the end gives the next
    // overload a new one.
    return {{above ? measurementId_ : measurementId_++, above ? overloadBegin : overloadEnd, type,
             whole(load), whole(limit)}};
}

// coreSets_ gets one state for each cluster, at the same index. Its size is read from quota_,
// which therefore has to be declared before it.
CpuOverloadMsgHandler::CpuOverloadMsgHandler(const SystemQuota& quota, Publisher publish)
    : quota_(quota.cpu), publish_(std::move(publish)), coreSets_(quota_.clusters.size())
{
    overloadPrint.inf("%s: system maxUsedTotalCpu=%.1lf[%%] samples=%u", __func__, quota_.maxUsedTotalCpu,
                      quota_.samples);
    overloadPrint.inf("%s: system maxUsedNormalCpu=%.1lf[%%] samples=%u", __func__, quota_.maxUsedNormalCpu,
                      quota_.samples);
    for (u32 id = 0; id < quota_.clusters.size(); ++id) {
        const CpuClusterConfig& set = quota_.clusters[id];
        overloadPrint.inf("%s: cpuClusterConfigVector[id=%u] maxTotal=%0.1f%% maxNormal=%0.1f%% samples=%u",
                          __func__, id, set.maxTotal, set.maxNormal, set.samples);
        for (u32 position = 0; const u32 core : set.cores)
            overloadPrint.inf("%s: cpuClusterConfigVector[id=%u] cpuVector[%u]=%u", __func__, id, position++,
                              core);
    }
}

void CpuOverloadMsgHandler::monitorUsage(const CpuLoad& load)
{
    if (const auto change = node_.total.check(totalLoad, load.total, quota_.maxUsedTotalCpu, quota_.samples))
        indicate(*change, load);
    if (const auto change =
            node_.normal.check(normalLoad, load.normal, quota_.maxUsedNormalCpu, quota_.samples))
        indicate(*change, load);
    for (u32 index = 0; index < quota_.clusters.size(); ++index) {
        // monitorCoreSet uses these numbers as indexes without a check, so all cores of the set
        // are tested before it is called.
        for (const u32 core : quota_.clusters[index].cores)
            if (core >= load.usage.size())
                return print.err("%s: OUT invalid coreId=%d cpuData.size()=%zu", "monitorCoreSetCpuUsage",
                                 core, load.usage.size());
        monitorCoreSet(index, load);
    }
}

void CpuOverloadMsgHandler::monitorCoreSet(u32 index, const CpuLoad& load)
{
    const CpuClusterConfig& set = quota_.clusters[index];
    // An empty set would lead to a division by zero below.
    if (set.cores.empty())
        return;
    u64 busy = 0, busyNormal = 0;
    for (const u32 core : set.cores) {
        // Each core is cut to a whole percent, and so is the average: idle values of 10.5 and 40.2
        // give 89 + 59 = 148, and 148 / 2 = 74. A limit of 74 is then not exceeded.
        busy += whole(100.0 - load.usage[core].idle);
        busyNormal += whole(100.0 - load.usage[core].idle - load.usage[core].nice);
    }
    const auto check = [&](OverloadStatus& status, u32 type, u64 sum, float limit) {
        // A limit of 0 or less turns off this check for the set.
        if (limit > 0)
            if (const auto change = status.check(type, float(sum / set.cores.size()), limit, set.samples))
                indicate(*change, load, index);
    };
    check(coreSets_[index].total, totalLoad, busy, set.maxTotal);
    check(coreSets_[index].normal, normalLoad, busyNormal, set.maxNormal);
}

void CpuOverloadMsgHandler::indicate(const SAaSysInfoCpuOverloadIndMsg& message, const CpuLoad& load) const
{
    printCpuOverload(message, "", load);
    publish_(AASYSINFO_CPU_OVERLOAD_IND_MSG, &message, sizeof message);
}

void CpuOverloadMsgHandler::indicate(const SAaSysInfoCpuOverloadIndMsg& change, const CpuLoad& load,
                                     u32 coreSetIndex) const
{
    const std::vector<u32>& cores = quota_.clusters[coreSetIndex].cores;
    // The count is that of the whole set, even if the array in the message holds fewer cores.
    SAaSysInfoCpuCoreSetOverloadIndMsg message{
        change.measurementId,    change.overloadStatus, change.measurementType, change.currentLoad,
        change.definedThreshold, coreSetIndex,          u32(cores.size())};
    std::string text = " cpuCores=";
    // Stops at the end of the message's array. The text for the log lists the same cores, such as
    // " cpuCores=2;3;".
    for (size_t i = 0; i < std::min(cores.size(), std::size(message.cores)); ++i) {
        message.cores[i] = cores[i];
        text += std::to_string(cores[i]) + ';';
    }
    printCpuOverload(change, text, load);
    publish_(AASYSINFO_CPU_CORE_SET_OVERLOAD_IND_MSG, &message, sizeof message);
}

} // namespace aaSysInfo
