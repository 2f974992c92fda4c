/*
 * Watches the CPU load of the node for one request and tells the requester when the load crosses
 * the level. start() sets two timers and takes a first sample; snapshot() takes the next one, and
 * calculateAndCheckLoad() turns the difference into loads and hands the one of the requested type
 * to checkLevel(). That method switches between the two busy states, and each switch sends an
 * indication and may write to the log. The loads, shares and task list are kept in members,
 * because indicate() and log() read them afterwards, so the calculation has to come first.
 */
#include "CpuLoadSupervision.h"
#include "AaProcFile.h"
#include "AaSysTime.h"
#include "CpuMemoryLogLine.h"
#include <algorithm>

namespace {
constexpr u32 logPeriod = 60; // seconds
constexpr size_t listedTasks = 10;

// Rounds half up: 94.5 gives 95. A difference slightly below 0, as float arithmetic can leave,
// becomes 0.
i32 rounded(double value)
{
    return i32(value + 0.5);
}
} // namespace

void CpuLoadSupervision::start()
{
    print.dbg("%s: New state (m_id=%d, m_state=BUSY_NOOVERLOAD)", __PRETTY_FUNCTION__, m_id);
    m_state = Supervision::BUSY_NOOVERLOAD;
    m_lastSnapshotTime = AaTicks64Get();
    m_timerId = startSupervisionTimer(AAPRO_CE_CPULOAD_SUPERVISION_TIMER_MSG, m_id, m_request.interval);
    m_logTimerId = startSupervisionTimer(AAPRO_CE_CPULOAD_SUPERVISION_LOGTIMER_MSG, m_id, logPeriod);
    // The first snapshot needs this baseline to subtract from.
    read(m_previous);
}

void CpuLoadSupervision::stop()
{
    print.dbg("%s: New state (m_id=%d, m_state=IDLE)", __PRETTY_FUNCTION__, m_id);
    m_state = Supervision::IDLE;
    AaSysTimerDelete(m_timerId);
    AaSysTimerDelete(m_logTimerId);
}

void CpuLoadSupervision::snapshot()
{
    print.dbg("%s: enter (m_id=%d, m_state=%d)", __PRETTY_FUNCTION__, m_id, m_state);
    u64 now = m_lastSnapshotTime; // a skipped message must not delay the next snapshot
    const u64 elapsed = AaSysTime64SinceGet(&now, EAaSysTimeScale_Milliseconds);
    // interval is in seconds and elapsed in milliseconds, so this is half an interval: with
    // interval 10, a message that comes less than 5000 ms after the last snapshot is dropped. Late
    // timer messages can arrive close together, and a very short period would give a poor
    // measurement. The cast keeps the product from overflowing 32 bits.
    if (elapsed < u64(m_request.interval) * 500) {
        print.inf("%s: skipping snapshot, time since last snapshot %llu ms", __PRETTY_FUNCTION__,
                  static_cast<unsigned long long>(elapsed));
        return;
    }
    m_lastSnapshotTime = now;
    // Overwrites the older sample, which the swap at the end of the last snapshot left here.
    read(m_current);
    calculateAndCheckLoad();
    // The newest sample is the next baseline. The old one's memory is used again.
    std::swap(m_previous, m_current);
    print.dbg("%s: exit (m_id=%d, m_state=%d)", __PRETTY_FUNCTION__, m_id, m_state);
}

void CpuLoadSupervision::read(Sample& sample)
{
    // The node's totals are in the first line of /proc/stat, so the buffer need not hold the whole
    // file. It is used again for /proc/loadavg.
    char text[4160];
    if (aaReadProcFile("/proc/stat", text) <= 0)
        print.err("%s: Out of data.", __PRETTY_FUNCTION__);
    else if (parseCpuTicks(text, sample.ticks) < 8)
        print.err("%s: Not enough data.", __PRETTY_FUNCTION__);
    if (aaReadProcFile("/proc/loadavg", text) <= 0)
        print.err("%s: Out of data.", __PRETTY_FUNCTION__);
    else if (sscanf(text, "%f %f %f", &m_loadAverage[0], &m_loadAverage[1], &m_loadAverage[2]) < 3)
        print.err("%s: Not enough data.", __PRETTY_FUNCTION__);
    // The interrupt load comes from the node's counters alone, so the costly walk through all
    // threads is saved. The task maps then stay empty.
    if (m_request.type == EAaProMeasurementType_Irq)
        print.dbg("AaPro : skipping processing of /proc/<pid>/stat");
    else
        CpuLoad::readTasks(sample.tasks);
}

// Returns the part of the system time that was used by threads other than background threads.
float CpuLoadSupervision::normalSystemShare(float systemShare)
{
    // The node's counters give system time as one sum, so it is divided in the ratio of the
    // threads' own system ticks. With a system share of 20 %, 30 normal ticks and 10 background
    // ticks, the result is 15 %.
    u64 normal = 0, background = 0;
    m_taskCpuLoad.clear();
    m_taskCpuLoad.reserve(m_current.tasks.size());
    for (const auto& [tid, task] : m_current.tasks) {
        const auto before = m_previous.tasks.find(tid);
        // A thread that started after the last sample has nothing to compare with and is left out.
        // One that has ended is not in the current sample either, so the division is an estimate.
        if (before == m_previous.tasks.end())
            continue;
        const TaskLoad load{task, ticksSince(task.utime, before->second.utime),
                            ticksSince(task.stime, before->second.stime)};
        (task.isBackground() ? background : normal) += load.system;
        m_taskCpuLoad.push_back(load);
    }
    // Without system ticks in either group there is no ratio, and a division by zero would follow;
    // half is assumed instead. This is also the case for the interrupt type, which reads no tasks.
    return normal + background ? systemShare * float(normal) / float(normal + background)
                               : systemShare * 0.5f;
}

void CpuLoadSupervision::calculateAndCheckLoad()
{
    const CpuTicks delta = m_current.ticks - m_previous.ticks;
    // At least 1, so that two equal samples give shares of 0 and not a division by zero.
    const float total = float(std::max<u64>(delta.total(), 1));
    auto share = [total](u64 ticks) { return float(ticks) * 100 / total; };
    m_shares = {share(delta.user), share(delta.nice),    share(delta.system),
                share(delta.irq),  share(delta.softirq), share(delta.iowait)};
    const Shares& s = m_shares;
    const float irq = s.irq + s.softirq;
    // Background load is what remains of all: nice time, the other part of the system time and
    // iowait. With user 30, nice 10, system 20 of which 15 is normal, irq and softirq together 3
    // and iowait 4, normal is 48, all is 67 and background is 19.
    const float normal = s.user + normalSystemShare(s.system) + irq;
    const float all = s.user + s.nice + s.system + irq + s.iowait;
    m_currentNormalCpuLoad = rounded(normal);
    m_currentBackgroundLoad = rounded(all - normal);
    m_currentIrqCpuLoad = rounded(irq);

    // Only a supervision of the normal type adds to the shared log line. The total is the sum of
    // the two rounded parts, so the printed figures agree.
    if (m_request.type == EAaProMeasurementType_Normal)
        CpuMemoryLogLine::instance().add(CpuLogData{u32(m_currentNormalCpuLoad + m_currentBackgroundLoad),
                                                    u32(m_currentNormalCpuLoad), u32(m_currentIrqCpuLoad),
                                                    localTimeOrZero()});
    // The load is compared before rounding: 90.4 exceeds a level of 90, although the indication
    // then shows 90.
    checkLevel(m_request.type == EAaProMeasurementType_Normal ? normal
               : m_request.type == EAaProMeasurementType_Irq  ? irq
                                                              : all);
}

// Between the two limits the state stays as it is, so a load that swings around the level does not
// cause a stream of indications. With level 80, an overload begins above 80 and ends below 76.
void CpuLoadSupervision::checkLevel(float load)
{
    if (m_state == Supervision::BUSY_NOOVERLOAD && load > float(m_request.level)) {
        m_state = Supervision::BUSY_OVERLOAD;
        indicate(EAaProOverloadStatus_Overload);
        // Must follow the change of state, because log() prints nothing unless m_state is
        // BUSY_OVERLOAD.
        log();
        print.dbg("%s: New state (m_id=%d, m_state=BUSY_OVERLOAD)", __PRETTY_FUNCTION__, m_id);
    } else if (m_state == Supervision::BUSY_OVERLOAD && m_request.level * 0.95 > load) {
        // Must come before the change of state for the same reason. The argument makes the line
        // show the new status while m_state still holds the old one.
        log(Supervision::BUSY_NOOVERLOAD);
        m_state = Supervision::BUSY_NOOVERLOAD;
        indicate(EAaProOverloadStatus_NoOverload);
        print.dbg("%s: New state (m_id=%d, m_state=BUSY_NOOVERLOAD)", __PRETTY_FUNCTION__, m_id);
    }
}

// Carries all three rounded loads, whichever type is supervised.
void CpuLoadSupervision::indicate(EAaProOverloadStatus status) const
{
    const SAaProCeCpuloadSupervisionIndMsg indication{m_id,
                                                      status,
                                                      m_request.type,
                                                      u32(m_currentNormalCpuLoad),
                                                      u32(m_currentBackgroundLoad),
                                                      u32(m_currentIrqCpuLoad)};
    sendFromService(AAPRO_CE_CPULOAD_SUPERVISION_IND_MSG, &indication, sizeof indication, m_request.sicAddr,
                    "CpuLoadSupervision::sendIndication");
}

void CpuLoadSupervision::log(Supervision::State state) const
{
    // Indexed by the request's type, so the order must match EAaProMeasurementType. The index is
    // limited to 2: a larger type is shown as total, just as calculateAndCheckLoad() treats it.
    static constexpr const char* types[] = {"EAaProMeasurementType_Normal", "EAaProMeasurementType_Irq",
                                            "EAaProMeasurementType_Total"};
    print.dbg("%s: (m_id=%d, m_state=%d)", __PRETTY_FUNCTION__, m_id, m_state);
    // m_state decides whether to print, while the parameter state only chooses the status text.
    if (!m_request.logging || m_state != Supervision::BUSY_OVERLOAD)
        return;
    const Shares& s = m_shares;
    AaSysLogPrint(Inf,
                  "CPU load status (measurementId=%d, status=%s, measurementType=%s, overloadLevel=%d, "
                  "currentNormalCpuLoad=%d, currentBackgroundLoad=%d, currentIrqCpuLoad=%d, loadavg_1=%f, "
                  "loadavg_5=%f, "
                  "loadavg_15=%f)",
                  m_id, state == Supervision::BUSY_OVERLOAD ? "OVERLOAD" : "NO_OVERLOAD",
                  types[std::min(m_request.type, 2u)], m_request.level, m_currentNormalCpuLoad,
                  m_currentBackgroundLoad, m_currentIrqCpuLoad, double(m_loadAverage[0]),
                  double(m_loadAverage[1]), double(m_loadAverage[2]));
    AaSysLogPrint(
        Inf, "CPU load status : Raw /proc/stat (user=%d, nice=%d, system=%d, irq=%d, softirq=%d, iowait=%d)",
        rounded(s.user), rounded(s.nice), rounded(s.system), rounded(s.irq), rounded(s.softirq),
        rounded(s.iowait));
    if (m_request.type != EAaProMeasurementType_Irq)
        logTasks();
}

void CpuLoadSupervision::logTasks() const
{
    // Not larger than the number of threads, so that the partial sort fills every entry. It works
    // on a copy and leaves the order of m_taskCpuLoad alone.
    std::vector<TaskLoad> busiest(std::min(listedTasks, m_taskCpuLoad.size()));
    std::partial_sort_copy(
        m_taskCpuLoad.begin(), m_taskCpuLoad.end(), busiest.begin(), busiest.end(),
        [](const TaskLoad& a, const TaskLoad& b) { return a.user + a.system > b.user + b.system; });
    AaSysLogPrint(Inf, "CPU consuming tasks - begin:");
    AaSysLogPrint(Inf, "System info (total_num_threads=%d)", int(m_taskCpuLoad.size()));
    // Threads that used no time are left out, so a quiet node lists fewer than ten.
    for (const TaskLoad& load : busiest)
        if (load.user || load.system)
            AaSysLogPrint(Inf, "%s", CpuLoad::toText(load.task, load.user, load.system).c_str());
    AaSysLogPrint(Inf, "CPU consuming tasks - end.");
}
